import type { Directive } from 'vue'
import { servicesOf } from './services'

/** How long after the field lost the focus a tap on the button still counts as meant for it. */
const grace = 200

const ends = new WeakMap<HTMLElement, AbortController>()

/**
 * Keeps the on-screen keyboard open when a button beside a field is tapped. The value is a selector
 * of the button; with the modifier `in-button` this stands on the button and names the field.
 */
export const vQxKeepKeyboard: Directive<HTMLElement, string | undefined, 'in-button'> = {
  mounted(element, binding) {
    const partner =
      binding.value && [...document.querySelectorAll<HTMLElement>(binding.value)].at(-1)
    if (!partner) return
    const { $qxApp: app, $qxUtil: util } = servicesOf(binding)
    const [field, button] = binding.modifiers['in-button'] ? [partner, element] : [element, partner]
    const end = new AbortController()
    const { signal } = end
    ends.set(element, end)
    let leftAt = 0

    const refocus = () => {
      field.removeEventListener('blur', refocus)
      if (app.isKeyboardVisible()) util.focusElement(field)
    }
    field.addEventListener('blur', () => (leftAt = Date.now()), { signal })
    button.addEventListener(
      'click',
      () => {
        const hasFocus = document.activeElement === field
        if (hasFocus) field.addEventListener('blur', refocus, { signal, once: true })
        const hadFocus = document.activeElement === button && Date.now() - leftAt < grace
        if (hasFocus || hadFocus) setTimeout(refocus)
      },
      { signal },
    )
  },
  unmounted: (element) => ends.get(element)?.abort(),
}
