/*
 * Sends the chosen option of a menu as it is; an empty choice counts as nothing to send.
 */
import { defineAsyncComponent } from 'vue'
import type { FieldModel } from '@/core/components/user/fields'
import { FieldType } from './field'

export class MenuType extends FieldType {
  readonly type = 'menu'
  readonly component = defineAsyncComponent(() => import('./ui/MenuField.vue'))

  protected toValue(model: FieldModel, name: string) {
    return model[name] || undefined
  }
}
