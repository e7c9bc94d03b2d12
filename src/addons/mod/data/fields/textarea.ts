import type { Services } from '@/kernel/services'
import { isOnlineAttachment } from '@/core/files/attachments'
import { formatHtmlLines } from '@/core/text/markup'
import { replacePluginfileUrls, restorePluginfileUrls } from '@/core/text/plugin-files'
import { inputName, requires, searchByText, textOf, toSend } from './inputs'
import { textHandler } from './text'
import type { Content, FieldHandler } from './types'

const htmlFormat = 1

const embeddedFiles = (value?: Content) => value?.files?.filter(isOnlineAttachment) ?? []

/** The text with the real addresses of its files. */
export function toShownText(value?: Content): string {
  return replacePluginfileUrls(value?.content ?? '', embeddedFiles(value))
}

/** A textarea element also turns every line break into "\n". */
function toStoredText(text: string, original?: Content): string {
  return restorePluginfileUrls(text, embeddedFiles(original)).replace(/\r\n?/g, '\n')
}

const toGivenText = (original?: Content) => toStoredText(original?.content ?? '', original)

export function createTextareaHandler(qx: Services): FieldHandler {
  return {
    getFieldSearchData: searchByText,
    async getFieldEditData(field, inputs, original) {
      const { id: fieldid } = field
      const text = toStoredText(textOf(inputs, inputName(field)), original)
      if (!toSend([{ fieldid, value: text }], original)) return false
      const isHtml = !text || (await qx.$qxUtil.isRichTextEditorEnabled())
      return [
        { fieldid, value: isHtml ? text : formatHtmlLines(text, toGivenText(original)) },
        { fieldid, subfield: 'content1', value: htmlFormat },
        { fieldid, subfield: 'itemid', files: embeddedFiles(original) },
      ]
    },
    getFieldEditFiles: (_field, _inputs, original) => embeddedFiles(original),
    hasFieldDataChanged: (field, inputs, original) =>
      toStoredText(textOf(inputs, inputName(field)), original) !== toGivenText(original),
    getFieldsNotifications: requires(''),
    overrideData: textHandler.overrideData,
  }
}
