import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { parseInertly } from '@/core/util/inert'
import { isPluginFileUrl } from '@/core/util/urls'
import { held } from '../external-content'

/** What an editor exports beside `text/html`. It needs no cleaning, and keeps all markup. */
export const editedHtmlType = 'text/x-edited-html'

const fileAttributes = ['src', 'poster', 'background', 'style']
const url = /(?:https?|file|filesystem|blob):[^\s"'<>()]+/gi

/**
 * Cleans HTML that was copied elsewhere. From one of the application's own screens it has local URLs
 * and tokens in it, also in style sheets and in attributes that nobody has thought of.
 */
export function cleanPasted(qx: Services, html: string): string {
  const original = parseInertly(html)
  for (const element of original.querySelectorAll('*')) {
    for (const name of fileAttributes) {
      const address = element.getAttribute(held(name))
      if (address !== null) element.setAttribute(name, address)
      element.removeAttribute(held(name))
    }
  }
  const content = qx.$qxText.sanitise(original.innerHTML)
  for (const element of content.querySelectorAll('*')) {
    if (element.localName === 'style' || isLocal(element.getAttribute('src') ?? ''))
      element.remove()
    for (const attribute of element.attributes) {
      const cleaned = attribute.value.replace(url, (found) =>
        isLocal(found) ? '' : withoutToken(found),
      )
      if (cleaned !== attribute.value) attribute.value = cleaned
    }
    if (element.getAttribute('href') === '') element.removeAttribute('href')
  }
  return content.innerHTML
}

function isLocal(address: string): boolean {
  return isLocalFile(address) || address.startsWith('blob:')
}

export function withoutToken(address: string): string {
  if (!isPluginFileUrl(address) || !URL.canParse(address)) return address
  const parsed = new URL(address)
  if (!parsed.searchParams.has('token')) return address
  parsed.searchParams.delete('token')
  return parsed.href
}
