import type { Directive } from 'vue'

const keepFocus = (event: Event) => event.preventDefault()

/**
 * Keeps the on-screen keyboard open when a button beside a field is tapped, which then leaves the focus in the
 * field. The value is the button's selector; with the `in-button` modifier the directive goes on the button and
 * selects the field.
 */
export const vQxKeepKeyboard: Directive<HTMLElement, string | undefined, 'in-button'> = {
  mounted(element, { value, modifiers }) {
    const partner = value && [...document.querySelectorAll<HTMLElement>(value)].at(-1)
    if (!partner) return
    const button = modifiers['in-button'] ? element : partner
    button.addEventListener('mousedown', keepFocus)
  },
}
