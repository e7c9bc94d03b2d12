import { inputName, requires, searchByText, textOf, toSend } from './inputs'
import type { FieldHandler } from './types'

/** For every type whose value is one text: text, number, url, menu and radiobutton. */
export const textHandler: FieldHandler = {
  getFieldSearchData: searchByText,
  getFieldEditData: (field, inputs, original) =>
    toSend([{ fieldid: field.id, value: textOf(inputs, inputName(field)) }], original),
  hasFieldDataChanged: (field, inputs, original) =>
    textOf(inputs, inputName(field)) !== (original?.content ?? ''),
  getFieldsNotifications: requires(''),
  overrideData: (original, values) => ({ ...original, content: String(values[''] ?? '') }),
}
