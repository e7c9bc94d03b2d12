import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { toPlainNumber } from '@/core/util/numbers'
import { inputName, textOf } from './fields/inputs'
import type { Contents, EditValue, Inputs } from './fields/types'
import type { FormStore } from './templates/render'
import type { Criterion, Field } from './wire'

/* Reads the edit form and the search form back, through the handlers of their fields. */

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** Reads a form's controls. `form.elements` would miss those inside a form of the template's own. */
export function readInputs(form: Element | null | undefined, files: FormStore['files'] = {}) {
  const inputs: Inputs = Object.create(null)
  for (const control of form?.querySelectorAll<Control>('input, select, textarea') ?? []) {
    const { name, type, value } = control
    const isChecked = control.matches(':checked')
    if (!name || ['submit', 'button'].includes(type)) continue
    if (type === 'checkbox')
      inputs[name] = { ...(inputs[name] as Record<string, boolean>), [value]: isChecked }
    else if (type !== 'radio' || isChecked) {
      const commasGroup = control.matches('.qx-commas-group')
      inputs[name] = control.matches('.qx-number') ? toPlainNumber(value, commasGroup) : value
    }
  }
  for (const [id, list] of Object.entries(files)) {
    // A template may have a field's tag in an HTML comment or an attribute. The form then has no controls for
    // the field, and with its files alone, the field's text would count as emptied.
    if (!form?.querySelector(`[data-field-id="${id}"]`)) continue
    inputs[inputName({ id: Number(id) }, 'file')] = { files: [...list] }
  }
  return inputs
}

export function getSearchDataFromForm(qx: Services, inputs: Inputs, fields: Field[]): Criterion[] {
  const ofFields = fields.flatMap(
    (field) => handlerOf(qx, field)?.getFieldSearchData?.(field, inputs) || [],
  )
  const ofAuthor = ['fn', 'ln']
    .map((name) => ({ name, value: textOf(inputs, name) }))
    .filter(({ value }) => value)
  return [...ofFields, ...ofAuthor].map(({ name, value }) => ({
    name,
    value: JSON.stringify(value),
  }))
}

export async function getEditDataFromForm(
  qx: Services,
  inputs: Inputs,
  fields: Field[],
  contents: Contents,
): Promise<EditValue[]> {
  const reads = inForm(fields, inputs).map(
    async (field) =>
      (await handlerOf(qx, field)?.getFieldEditData?.(field, inputs, contents[field.id])) || [],
  )
  return (await Promise.all(reads)).flat()
}

/**
 * Whether the user has changed the form. Answers at once, as a closing window needs it, unless a field type
 * of an add-on compares asynchronously. A field whose comparison fails counts as changed.
 */
export function hasEditDataChanged(
  qx: Services,
  inputs: Inputs,
  fields: Field[],
  contents: Contents,
): boolean | Promise<boolean> {
  const fail = ignore('compare a field', () => true)
  const tests = inForm(fields, inputs).map((field) => {
    try {
      const handler = handlerOf(qx, field)
      return handler?.hasFieldDataChanged?.(field, inputs, contents[field.id]) ?? false
    } catch (error) {
      return fail(error)
    }
  })
  const slow = tests.filter((test) => typeof test === 'object')
  // An add-on in plain JavaScript may answer with any value.
  if (tests.some((test) => test && typeof test !== 'object')) return true
  if (!slow.length) return false
  const outcomes = slow.map((test) => Promise.resolve(test).catch(fail))
  return Promise.all(outcomes).then((changed) => changed.some(Boolean))
}

/** The fields that the form has. One that the template leaves out is neither changed nor emptied. */
function inForm(fields: Field[], inputs: Inputs): Field[] {
  const names = Object.keys(inputs)
  return fields.filter((field) => names.some((name) => `${name}_`.startsWith(`f_${field.id}_`)))
}

function handlerOf(qx: Services, { type }: Field) {
  return qx.$qxaModDataFieldsDelegate.getPluginHandler(type)
}
