/*
 * Sends a checkbox as the number 1 or 0, and sends nothing while the model holds no value for it.
 */
import { defineAsyncComponent } from 'vue'
import type { FieldModel } from '@/core/components/user/fields'
import { FieldType } from './field'

export class CheckboxType extends FieldType {
  readonly type = 'checkbox'
  readonly component = defineAsyncComponent(() => import('./ui/CheckboxField.vue'))

  protected toValue(model: FieldModel, name: string) {
    return model[name] === undefined ? undefined : Number(!!model[name])
  }
}
