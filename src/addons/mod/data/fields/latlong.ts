/*
 * Handles a place, whose latitude is kept in `content` and longitude in `content1`, and describes
 * it for display. The handler sends, compares and stores the two as separate texts, and accepts
 * them only together. describePlace alone turns them into numbers.
 */
import { hasValue, inputName, mustSupplyValue, searchByText, textOf, toSend } from './inputs'
import type { Content, FieldHandler } from './types'

/** The place as a text such as "12.3000°S 45.0000°E" and a link to a map; nothing without one. */
export function describePlace({ content, content1 }: Content, isAndroid: boolean) {
  // Missing or unreadable text becomes 0, so a place with one coordinate is still described.
  const [north, east] = [content, content1].map((text) => parseFloat(text ?? '') || 0)
  if (!north && !east) return undefined
  // The sign moves into the letter: -12.3 gives "12.3000°S".
  const degrees = (value: number, sides: string) =>
    `${Math.abs(value).toFixed(4)}°${sides[value < 0 ? 1 : 0]}`
  // The link has no letters, so here the signs stay: "-12.3000,45.0000".
  const pair = `${north.toFixed(4)},${east.toFixed(4)}`
  return {
    text: `${degrees(north, 'NS')} ${degrees(east, 'EW')}`,
    url: isAndroid ? `geo:${pair}` : `https://maps.apple.com/?ll=${pair}&near=${pair}`,
  }
}

/** Subfield "0" is the latitude, "1" the longitude. */
export const latlongHandler: FieldHandler = {
  getFieldSearchData: searchByText,
  getFieldEditData(field, inputs, original) {
    const valueOf = (subfield: string) => textOf(inputs, inputName(field, subfield))
    const values = ['0', '1'].map((subfield) => ({
      fieldid: field.id,
      subfield,
      value: valueOf(subfield),
    }))
    return toSend(values, original)
  },
  hasFieldDataChanged: (field, inputs, original) =>
    textOf(inputs, inputName(field, '0')) !== (original?.content ?? '') ||
    textOf(inputs, inputName(field, '1')) !== (original?.content1 ?? ''),
  getFieldsNotifications(field, items) {
    // Half a place is refused even in an optional field. Past this line both are filled or both
    // empty, so testing "0" is enough.
    if (hasValue(items, '0') !== hasValue(items, '1')) return 'qxa.mod_data.latlongboth'
    return !!field.required && !hasValue(items, '0') && mustSupplyValue
  },
  overrideData: (original, values) => ({
    ...original,
    content: String(values[0] ?? ''),
    content1: String(values[1] ?? ''),
  }),
}
