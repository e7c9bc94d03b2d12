import type { Directive } from 'vue'

/** Turns off the browser's parsing and validation of an input, but keeps the keyboard of its type. */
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
