import { defineAsyncComponent } from 'vue'
import type { FieldModel } from '@/core/components/user/fields'
import { cleanTags } from '@/core/text/markup'
import { FieldType } from './field'

export class TextType extends FieldType {
  readonly type = 'text'
  readonly component = defineAsyncComponent(() => import('./ui/TextField.vue'))

  /** The text, which is always sent, also for a field that the form did not ask for. */
  protected toValue(model: FieldModel, name: string) {
    return cleanTags(model[name])
  }
}
