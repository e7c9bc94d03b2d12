/*
 * Handles long texts, which can embed files and be written in several formats. A stored text has
 * placeholders for its files' addresses and an edited one the real addresses; toEditedText and
 * toStoredText convert between them. Comparing and sending both work on the stored form, so a mere
 * difference in addresses or line breaks is no change.
 */
import type { Services } from '@/kernel/services'
import { isOnlineAttachment } from '@/core/files/attachments'
import { formatHtmlLines } from '@/core/text/markup'
import { replacePluginfileUrls, restorePluginfileUrls } from '@/core/text/plugin-files'
import { inputName, requires, searchByText, textOf, toSend } from './inputs'
import { textHandler } from './text'
import type { Content, FieldHandler } from './types'

const htmlFormat = 1

/**
 * Leaves out files that exist only on the device.
 */
const embeddedFiles = (value?: Content) => value?.files?.filter(isOnlineAttachment) ?? []

/** The format of a text: on the site it can also be written in Markdown, or as plain text. */
const formatOf = (value?: Content) => Number(value?.content1 || htmlFormat)
/**
 * An empty or missing `content1` counts as HTML.
 */
export const isHtml = (value?: Content) => formatOf(value) === htmlFormat

/** The text with the real addresses of its files. */
export function toEditedText(value?: Content): string {
  return replacePluginfileUrls(value?.content ?? '', embeddedFiles(value))
}

export function toShownText(value?: Content): string {
  const text = toEditedText(value)
  return isHtml(value) ? text : formatHtmlLines(text)
}

/** Normalises line breaks to "\n", as a textarea element does. */
function toStoredText(text: string, original?: Content): string {
  // Both "\r\n" and a lone "\r" become one "\n", so "a\r\nb" and "a\nb" compare as equal.
  return restorePluginfileUrls(text, embeddedFiles(original)).replace(/\r\n?/g, '\n')
}

/**
 * The original takes the same path as the typed text, or its own line breaks would look like an
 * edit.
 */
const toGivenText = (original?: Content) => toStoredText(original?.content ?? '', original)

export function createTextareaHandler(qx: Services): FieldHandler {
  return {
    getFieldSearchData: searchByText,
    async getFieldEditData(field, inputs, original) {
      const { id: fieldid } = field
      const text = toStoredText(textOf(inputs, inputName(field)), original)
      // The text alone decides whether anything is sent. The format below is always filled, and
      // would otherwise be sent for an empty field of a new entry.
      if (!toSend([{ fieldid, value: text }], original)) return false
      // Text from a plain textarea needs its lines turned into HTML, unless it is empty or in
      // another format. The editor setting is asked last, only if it matters.
      const isDone = !text || !isHtml(original) || (await qx.$qxUtil.isRichTextEditorEnabled())
      return [
        { fieldid, value: isDone ? text : formatHtmlLines(text, toGivenText(original)) },
        { fieldid, subfield: 'content1', value: formatOf(original) },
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
