/*
 * Sends a text area as a JSON string of text and format, after turning plain text into HTML if the
 * rich text editor is off.
 */
import { defineAsyncComponent } from 'vue'
import type { FieldModel } from '@/core/components/user/fields'
import { formatHtmlLines } from '@/core/text/markup'
import { FieldType } from './field'

export interface FormattedText {
  text?: string
  /** 1 is HTML. */
  format?: number
}

export class TextareaType extends FieldType {
  readonly type = 'textarea'
  readonly component = defineAsyncComponent(() => import('./ui/TextareaField.vue'))

  protected async toValue(model: FieldModel, name: string) {
    // An entry with empty text passes this check and is sent, so an earlier text can be emptied.
    if (!model[name]) return undefined
    const { text = '', format }: FormattedText = model[name]
    const isHtml = !text || (await this.qx.$qxUtil.isRichTextEditorEnabled())
    return JSON.stringify({ text: isHtml ? text : formatHtmlLines(text), format: format || 1 })
  }
}
