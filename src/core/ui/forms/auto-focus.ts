import type { Directive } from 'vue'
import { servicesOf } from './services'

/** Milliseconds, long enough for the transition to the new screen to end. */
const delay = 400

/** Focuses a field when its screen opens, unless the value is false. */
export const vQxAutoFocus: Directive<HTMLElement, boolean | string | undefined> = {
  mounted(element, binding) {
    if (['false', '0'].includes(String(binding.value))) return
    const { $qxUtil: util } = servicesOf(binding)
    const focusedBefore = document.activeElement
    setTimeout(() => {
      const focused = document.activeElement
      // Never steal the focus from a field the user picked: a password could end up in the wrong one.
      const hasChosen = focused !== focusedBefore && util.supportsInputKeyboard(focused)
      if (!hasChosen) util.focusElement(element)
    }, delay)
  },
}
