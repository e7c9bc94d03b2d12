/*
 * Adds or removes a label's asterisk in one function that serves both hooks, so the mark follows
 * the bound value and later updates do not double it.
 */
import type { Directive, DirectiveBinding } from 'vue'
import { servicesOf } from './services'

const markClass = 'qx-input-required-asterisk'

/** Appends a "required" asterisk to a label, with a text for screen readers. */
export const vQxMarkRequired: Directive<HTMLElement, unknown> = { mounted: mark, updated: mark }

function mark(label: HTMLElement, binding: DirectiveBinding<unknown>) {
  const present = label.querySelector(`.${markClass}`)
  // Compares as text, so the number 0 and the string "false" both mean no, as does a directive
  // without a value.
  const isWanted = !['', 'false', '0', 'null', 'undefined'].includes(String(binding.value))
  if (!isWanted) present?.remove()
  if (!isWanted || present) return
  const text = servicesOf(binding).$qxLang.instant('qx.core.required')
  const asterisk = document.createElement('span')
  asterisk.className = markClass
  asterisk.title = text
  asterisk.role = 'img'
  asterisk.ariaLabel = text
  asterisk.textContent = '*'
  label.append(' ', asterisk)
}
