import type { Directive } from 'vue'
import type { Language } from '@/core/language'
import { dayjs } from '@/core/util/dates'
import { servicesOf } from './services'

/** Validation messages by error kind: "required", "email", "min" and so on. */
export type ErrorMessages = Record<string, string>

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

const updates = new WeakMap<Element, (messages?: ErrorMessages) => void>()

/**
 * Shows a field's validation message below it, but only once the form was submitted while the field was
 * invalid: a password that is cleared after a refusal is not reported as missing. Goes on the field's
 * wrapper, in a form with `novalidate`. The value overrides messages; the argument names the field when it is
 * not the first one inside.
 */
export const vQxInputErrors: Directive<HTMLElement, ErrorMessages | undefined> = {
  mounted(element, binding) {
    const selector = binding.arg ? `[name="${CSS.escape(binding.arg)}"]` : 'input, select, textarea'
    const findField = () => element.querySelector<Field>(selector)
    if (!binding.arg && !findField()?.name) return
    const { $qxLang: language } = servicesOf(binding)
    const box = document.createElement('p')
    box.className = 'qx-error'
    box.role = 'alert'
    element.append(box)
    describe(findField(), element.querySelectorAll('.qx-hint, .qx-error'))
    let messages = binding.value
    let wasInvalid = false

    const update = () => {
      const field = findField()
      const isInvalid = wasInvalid && !!field && !field.validity.valid
      element.classList.toggle('qx-input-has-errors', isInvalid)
      field?.setAttribute('aria-invalid', String(isInvalid))
      const text = isInvalid ? errorMessage(field, language, messages) : ''
      // Screen readers would announce a rewritten alert again.
      if (box.textContent !== text) box.textContent = text
    }
    updates.set(element, (changed) => {
      messages = changed
      update()
    })
    element.addEventListener('input', update)
    element.closest('form')?.addEventListener('submit', () => {
      wasInvalid = !findField()?.validity.valid
      update()
    })
  },
  updated: (element, { value }) => updates.get(element)?.(value),
}

/** Links the hint and the error to the field with aria-describedby. */
function describe(field: Field | null, texts: Iterable<Element>) {
  const ids = [...texts].map((text) => (text.id ||= `qx-about-field-${++count}`))
  field?.setAttribute('aria-describedby', ids.join(' '))
}

let count = 0

/** The first matching message: the given ones first, then the defaults. */
export function errorMessage(
  field: Field,
  language: Language,
  messages: ErrorMessages = {},
): string {
  // A custom validity error brings its own message.
  if (field.validity.customError) return field.validationMessage
  const errors = errorsOf(field)
  const kind = [...Object.keys(messages), ...errors].find((kind) => errors.includes(kind))
  if (kind && messages[kind]) return messages[kind]
  const limit = (kind === 'min' || kind === 'max') && field.getAttribute(kind)
  if (limit) {
    return language.instant(`qx.login.invalidvalue${kind}`, {
      $a: readable(limit, field, language),
    })
  }
  return language.instant((kind && defaultMessageKeys[kind]) || 'qx.login.profileinvaliddata')
}

const defaultMessageKeys: ErrorMessages = {
  required: 'qx.core.required',
  email: 'qx.login.invalidemail',
  date: 'qx.login.invaliddate',
  datetime: 'qx.login.invaliddate',
  datetimelocal: 'qx.login.invaliddate',
  time: 'qx.login.invalidtime',
  url: 'qx.login.invalidurl',
}

/** The field's error kinds, most important first. */
function errorsOf({ type, validity }: Field): string[] {
  const kinds: Record<string, boolean> = {
    required: validity.valueMissing && !validity.badInput,
    [type.replace('-', '')]: validity.typeMismatch || validity.badInput,
    min: validity.rangeUnderflow,
    max: validity.rangeOverflow,
    minlength: validity.tooShort,
    maxlength: validity.tooLong,
    pattern: validity.patternMismatch,
    step: validity.stepMismatch,
  }
  return Object.keys(kinds).filter((kind) => kinds[kind])
}

function readable(limit: string, { type }: Field, language: Language): string {
  const date = dayjs(limit)
  const isDate = type.startsWith('date') && date.isValid()
  return isDate ? date.format(language.instant('qx.core.dfdaymonthyear')) : limit
}
