import { parseInertly, serialise } from '@/core/util/inert'
import type { Control, Field } from './types'

/** Parses HTML inertly, lets `edit` change it, and serialises it again. */
export function editHtml(html: string, edit: (root: HTMLElement) => void): string {
  const root = parseInertly(html)
  edit(root)
  return serialise(root)
}

export function toField({ name, value }: HTMLInputElement): Field {
  return { name, value }
}

export function toControl({ id, name, value, disabled }: HTMLInputElement): Control {
  return { id, name, value, disabled }
}

/** The first hidden input whose name contains `part`. */
export function findHiddenInput(root: Element, part: string): HTMLInputElement | null {
  return root.querySelector(`input[type=hidden][name*=${part}]`)
}

/** Replaces links by their content. Inside a control, a link would take the taps. */
export function unwrapLinks(root: Element, selector = 'a') {
  for (const link of root.querySelectorAll(selector)) link.replaceWith(...link.childNodes)
}
