import type { Field } from '../wire'
import { checkedOf, inputName, requires, textOf, toSend } from './inputs'
import type { FieldHandler, Inputs } from './types'

const separator = '##'

export function splitChoices(content?: string | null): string[] {
  return content ? content.split(separator) : []
}

/** A field's options, and those of `chosen` that the teacher has taken away since. */
export function optionsOf({ param1 }: Field, chosen: string[]): string[] {
  return [...new Set([...(param1 ?? '').split(/\r?\n/), ...chosen])].filter(Boolean)
}

/** What is chosen in a form, in the order of the options. A multimenu keeps it in a hidden input. */
export function chosenIn(field: Field, inputs?: Inputs): string[] {
  const joined = textOf(inputs, inputName(field))
  const chosen = joined ? joined.split('###') : checkedOf(inputs, inputName(field))
  return optionsOf(field, chosen).filter((option) => chosen.includes(option))
}

/** For checkbox and multimenu, whose value is any number of options. */
export const choicesHandler: FieldHandler = {
  getFieldSearchData(field, inputs) {
    const value = chosenIn(field, inputs)
    const all = inputName(field, 'allreq')
    const needsAll = checkedOf(inputs, all).length ? [{ name: all, value: true }] : []
    return value.length > 0 && [{ name: inputName(field), value }, ...needsAll]
  },
  getFieldEditData: (field, inputs, original) =>
    toSend([{ fieldid: field.id, value: chosenIn(field, inputs) }], original),
  hasFieldDataChanged: (field, inputs, original) =>
    chosenIn(field, inputs).toSorted().join(separator) !==
    splitChoices(original?.content).sort().join(separator),
  getFieldsNotifications: requires(''),
  overrideData: (original, values) => ({
    ...original,
    content: [values[''] ?? []].flat().join(separator),
  }),
}
