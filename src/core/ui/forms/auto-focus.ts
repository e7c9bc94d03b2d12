import type { Directive } from 'vue'
import { servicesOf } from './services'

/** The screen has slid in by then. */
const delay = 400

/** Focuses a field when its screen opens, unless the value says no. */
export const vQxAutoFocus: Directive<HTMLElement, boolean | string | undefined> = {
  mounted(element, binding) {
    if (['false', '0'].includes(String(binding.value))) return
    const { $qxUtil: util } = servicesOf(binding)
    const focusedBefore = document.activeElement
    setTimeout(() => {
      const focused = document.activeElement
      // Who is quicker goes on typing where they are: the rest of a password belongs into no other field.
      const hasChosen = focused !== focusedBefore && util.supportsInputKeyboard(focused)
      if (!hasChosen) util.focusElement(element)
    }, delay)
  },
}
