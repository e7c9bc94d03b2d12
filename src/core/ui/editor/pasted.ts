import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { parseInertly } from '@/core/util/inert'
import { isPluginFileUrl } from '@/core/util/urls'
import { held } from '../external-content'

/** What an editor exports beside `text/html`, which other programs and the browser may change. */
const editedHtmlType = 'text/x-edited-html'
/** The last export. Any page can write the type, so only this very text may keep all its markup. */
let exported: string | undefined

const fileAttributes = ['src', 'poster', 'background', 'style']
const url = /(?:https?|file|filesystem|blob):[^\s"'<>()]+/gi

export function exportHtml(transfer: DataTransfer, html: string) {
  exported = html
  transfer.setData('text/html', html)
  transfer.setData(editedHtmlType, html)
}

/** The HTML that is pasted or dropped: as an editor has exported it, or else cleaned. */
export function readPasted(qx: Services, transfer: DataTransfer): string {
  const edited = transfer.getData(editedHtmlType)
  return edited && edited === exported ? edited : cleanPasted(qx, transfer.getData('text/html'))
}

/**
 * Cleans HTML that was copied elsewhere. From one of the application's own screens it has local URLs
 * and tokens in it, also in style sheets and in attributes that nobody has thought of.
 */
function cleanPasted(qx: Services, html: string): string {
  const original = parseInertly(html)
  // Before the sanitiser has run, fields could hide the methods of a form (DOM clobbering).
  for (const element of original.querySelectorAll(':not(form)')) {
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
