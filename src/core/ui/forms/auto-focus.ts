import type { Directive } from 'vue'
import { servicesOf } from './services'

/** The screen has slid in by then. */
const delay = 400

/** Focuses a field when its screen opens, unless the value says no. */
export const vQxAutoFocus: Directive<HTMLElement, boolean | string | undefined> = {
  mounted(element, binding) {
    if (['false', '0'].includes(String(binding.value))) return
    const { $qxUtil: util } = servicesOf(binding)
    setTimeout(() => util.focusElement(element), delay)
  },
}
