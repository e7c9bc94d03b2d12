import type { Directive } from 'vue'
import { servicesOf } from './services'

/** Milliseconds after the field's blur in which a click on the button still refocuses it. */
const gracePeriod = 200

const controllers = new WeakMap<HTMLElement, AbortController>()

/**
 * Keeps the on-screen keyboard open when a button beside a field is tapped. The value is the
 * button's selector; with the `in-button` modifier the directive goes on the button and selects the
 * field.
 */
export const vQxKeepKeyboard: Directive<HTMLElement, string | undefined, 'in-button'> = {
  mounted(element, binding) {
    const partner =
      binding.value && [...document.querySelectorAll<HTMLElement>(binding.value)].at(-1)
    if (!partner) return
    const { $qxApp: app, $qxUtil: util } = servicesOf(binding)
    const [field, button] = binding.modifiers['in-button'] ? [partner, element] : [element, partner]
    const controller = new AbortController()
    const { signal } = controller
    controllers.set(element, controller)
    let blurredAt = -Infinity

    const refocus = () => {
      field.removeEventListener('blur', refocus)
      if (app.isKeyboardVisible()) util.focusElement(field)
    }
    field.addEventListener('blur', () => (blurredAt = performance.now()), { signal })
    button.addEventListener(
      'click',
      () => {
        const hasFocus = document.activeElement === field
        if (hasFocus) field.addEventListener('blur', refocus, { signal, once: true })
        const hadFocus =
          document.activeElement === button && performance.now() - blurredAt < gracePeriod
        if (hasFocus || hadFocus) setTimeout(refocus)
      },
      { signal },
    )
  },
  unmounted: (element) => controllers.get(element)?.abort(),
}
