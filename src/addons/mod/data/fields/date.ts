import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import { dayjs } from '@/core/util/dates'
import { checkedOf, inputName, requires, textOf } from './inputs'
import type { Content, FieldHandler } from './types'

/* A date is stored as midnight UTC, so it is shown and edited as a UTC date in every time zone. */

const subfields = ['year', 'month', 'day']

/** A date as the browser's date input has it, such as "2017-05-07"; empty when there is none. */
export function toIsoDate(seconds?: string | number | null): string {
  const date = new Date(Number(seconds) * 1000)
  return seconds && !Number.isNaN(date.getTime()) ? date.toISOString().slice(0, 10) : ''
}

/** The date that the editor starts with: today's, where the user is, when the entry has no content. */
export function startDate(qx: Services, original?: Content): string {
  return original ? toIsoDate(original.content) : dayjs.unix(siteTime(qx)).format('YYYY-MM-DD')
}

export const createDateHandler = (qx: Services): FieldHandler => ({
  getFieldSearchData(field, inputs) {
    const date = textOf(inputs, inputName(field))
    if (!date || !checkedOf(inputs, inputName(field, 'z')).length) return false
    const [y, m, d] = date.split('-')
    const parts = Object.entries({ y, m, d, z: 1 })
    return parts.map(([suffix, value]) => ({ name: inputName(field, suffix), value }))
  },
  getFieldEditData(field, inputs) {
    const date = textOf(inputs, inputName(field))
    const parts = date.split('-')
    return (
      !!date && subfields.map((subfield, at) => ({ fieldid: field.id, subfield, value: parts[at] }))
    )
  },
  hasFieldDataChanged: (field, inputs, original) =>
    textOf(inputs, inputName(field)) !== startDate(qx, original),
  getFieldsNotifications: requires(...subfields),
  overrideData(original, { year, month, day }) {
    const seconds = Date.UTC(Number(year), Number(month) - 1, Number(day)) / 1000
    return { ...original, content: seconds ? String(seconds) : '' }
  },
})
