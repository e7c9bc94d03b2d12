import { decodeValue } from '../sync/offline'
import type { ContentItem, Field } from '../wire'
import type { Content, EditValue, FieldProps, Inputs, SearchParameter } from './types'

/* What the built-in field types share. */

export const mustSupplyValue = 'qxa.mod_data.errormustsupplyvalue'

export function inputName({ id }: Pick<Field, 'id'>, suffix?: string): string {
  return suffix ? `f_${id}_${suffix}` : `f_${id}`
}

export function textOf(inputs: Inputs | undefined, name: string): string {
  const input = inputs?.[name]
  return typeof input === 'string' ? input : ''
}

export function checkedOf(inputs: Inputs | undefined, name: string): string[] {
  const boxes = Object.entries(inputs?.[name] ?? {})
  return boxes.flatMap(([value, isChecked]) => (isChecked === true ? value : []))
}

export function searchByText(field: Field, inputs: Inputs): SearchParameter[] | false {
  const value = textOf(inputs, inputName(field))
  return !!value && [{ name: inputName(field), value }]
}

/**
 * The values to send. An empty value is sent only if it replaces one of the site or of a waiting edit: the
 * site keeps what an edit does not mention.
 */
export function toSend(values: EditValue[], original?: Content): EditValue[] | false {
  const wasFilled = original?.content || original?.content1 || original?.isWaiting
  const sent = wasFilled ? values : values.filter(({ value, files }) => isFilled(files ?? value))
  return sent.length > 0 && sent
}

export function hasValue(items: ContentItem[] | undefined, subfield = ''): boolean {
  return !!items?.some((item) => item.subfield === subfield && isFilled(decodeValue(item)))
}

/** A `getFieldsNotifications` for a type whose required fields need all these subfields. */
export function requires(...subfields: string[]) {
  return (field: Field, items?: ContentItem[]) =>
    !!field.required && !subfields.every((subfield) => hasValue(items, subfield)) && mustSupplyValue
}

function isFilled(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0
  return typeof value === 'string' ? !!value.trim() : !!value
}

/** The attributes of a field's main control. A template's own label finds it by "[[name#id]]". */
export function controlOf({ field, mode, error }: FieldProps, suffix?: string) {
  const named = { name: inputName(field, suffix), 'aria-label': field.name }
  if (mode !== 'edit') return named
  const state = { 'aria-required': !!field.required, 'aria-invalid': !!error }
  return { ...named, ...state, id: `field_${field.id}` }
}

/** The text that a field's main control starts with. */
export function startText({ field, mode, value, inputs }: FieldProps): string {
  return mode === 'search' ? textOf(inputs, inputName(field)) : (value?.content ?? '')
}

export function isShown({ mode }: FieldProps): boolean {
  return mode === 'list' || mode === 'show'
}
