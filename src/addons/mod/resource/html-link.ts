import type { Directive } from 'vue'
import { isHtmlFile } from './display'

const attribute = 'qxa-mod-resource-html-link'

/** Marks a link that leads to another page of the same resource. */
export function markHtmlLink(link: HTMLAnchorElement, path: string) {
  if (!isHtmlFile(path)) return
  link.setAttribute(attribute, '1')
  link.dataset.href = path
}

/**
 * For the element around the markup of `getResourceHtml`: turns a click on a marked link into the
 * bubbling event "qxaModResourceHtmlLinkClicked", whose `detail` is the page's path.
 */
export const vQxaModResourceHtmlLink: Directive<HTMLElement> = {
  mounted: (element) => element.addEventListener('click', takeClick, { capture: true }),
}

function takeClick(event: Event) {
  const link = (event.target as Element).closest<HTMLElement>(`[${attribute}]`)
  if (!link?.dataset.href) return
  event.preventDefault()
  event.stopImmediatePropagation()
  const init = { bubbles: true, detail: link.dataset.href }
  link.dispatchEvent(new CustomEvent('qxaModResourceHtmlLinkClicked', init))
}
