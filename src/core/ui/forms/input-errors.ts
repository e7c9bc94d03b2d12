import type { Directive } from 'vue'
import type { Language } from '@/core/language'
import { dayjs } from '@/core/util/dates'
import { servicesOf } from './services'

/** Messages by what is wrong with a field: "required", "email", "min" and so on. */
export type ErrorMessages = Record<string, string>

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

const updates = new WeakMap<Element, (messages?: ErrorMessages) => void>()

/**
 * Tells below a field what is wrong with it, once its form has been submitted. It stands on the
 * element around the field, in a form with `novalidate`; the value has messages of its own, and the
 * argument names the field when it is not the first one inside.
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
    let isSubmitted = false

    const update = () => {
      const field = findField()
      const isWrong = isSubmitted && !!field && !field.validity.valid
      element.classList.toggle('qx-input-has-errors', isWrong)
      field?.setAttribute('aria-invalid', String(isWrong))
      const text = isWrong ? errorMessage(field, language, messages) : ''
      // A message that is written again would be read out again.
      if (box.textContent !== text) box.textContent = text
    }
    updates.set(element, (changed) => {
      messages = changed
      update()
    })
    element.addEventListener('input', update)
    element.closest('form')?.addEventListener('submit', () => {
      isSubmitted = true
      update()
    })
  },
  updated: (element, { value }) => updates.get(element)?.(value),
}

/** Has what stands below a field read out with it. */
function describe(field: Field | null, texts: Iterable<Element>) {
  const ids = [...texts].map((text) => (text.id ||= `qx-about-field-${++count}`))
  field?.setAttribute('aria-describedby', ids.join(' '))
}

let count = 0

/** The first of the messages that fits: those given, then the usual ones. */
export function errorMessage(
  field: Field,
  language: Language,
  messages: ErrorMessages = {},
): string {
  // What a screen found out itself, it has already said in words.
  if (field.validity.customError) return field.validationMessage
  const wrong = errorsOf(field)
  const kind = [...Object.keys(messages), ...wrong].find((kind) => wrong.includes(kind))
  if (kind && messages[kind]) return messages[kind]
  const limit = (kind === 'min' || kind === 'max') && field.getAttribute(kind)
  if (limit) {
    return language.instant(`qx.login.invalidvalue${kind}`, {
      $a: readable(limit, field, language),
    })
  }
  return language.instant((kind && usualMessages[kind]) || 'qx.login.profileinvaliddata')
}

const usualMessages: ErrorMessages = {
  required: 'qx.core.required',
  email: 'qx.login.invalidemail',
  date: 'qx.login.invaliddate',
  datetime: 'qx.login.invaliddate',
  datetimelocal: 'qx.login.invaliddate',
  time: 'qx.login.invalidtime',
  url: 'qx.login.invalidurl',
}

/** What is wrong with a field, in the order in which it matters. */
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
