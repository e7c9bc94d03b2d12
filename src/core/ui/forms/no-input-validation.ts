import type { Directive } from 'vue'

/**
 * Has a form take a field's text as it was typed. The field keeps the keyboard of its type, but the
 * browser no longer reads or judges what stands in it.
 */
export const vQxNoInputValidation: Directive<HTMLInputElement> = {
  mounted(field) {
    field.inputMode ||= inputModes[field.type] ?? ''
    field.type = 'text'
  },
}

const inputModes: Record<string, string> = {
  email: 'email',
  number: 'decimal',
  search: 'search',
  tel: 'tel',
  url: 'url',
}
