import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { removeRiskyValues } from '@/core/text/sanitise'
import { replaceUrlsInCSS } from '@/core/util/html'
import { parseInertly } from '@/core/util/inert'
import { isPluginFileUrl } from '@/core/util/urls'
import { held } from '../external-content'

/** The MIME type of the editor's unchanged HTML. Other programs and the browser may change `text/html`. */
const editedHtmlType = 'text/x-edited-html'
/** The HTML that an editor exported last. Other pages can use its type, so only this text is trusted. */
let exported: string | undefined

const fileAttributes = ['src', 'poster', 'background', 'style']
const url = /(?:https?|file|filesystem|blob):[^\s"<>]+/gi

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
 * Cleans HTML that was copied outside an editor. From the application's own screens, it has local URLs and
 * tokens in it, possibly in any attribute or style sheet.
 */
function cleanPasted(qx: Services, html: string): string {
  const original = parseInertly(html)
  // Leaves out forms: until the sanitiser has run, their fields could hide their methods (DOM clobbering).
  for (const element of original.querySelectorAll(':not(form)')) {
    for (const name of fileAttributes) {
      const address = element.getAttribute(held(name))
      if (address !== null) element.setAttribute(name, address)
      element.removeAttribute(held(name))
    }
  }
  const content = qx.$qxText.sanitise(original.innerHTML)
  removeRiskyValues(content)
  for (const element of content.querySelectorAll('*')) {
    if (element.matches('style, template') || isLocal(element.getAttribute('src') ?? ''))
      element.remove()
    for (const attribute of element.attributes) {
      const cleaned = cleanValue(attribute)
      if (cleaned !== attribute.value) attribute.value = cleaned
    }
    if (element.getAttribute('href') === '') element.removeAttribute('href')
  }
  return content.innerHTML
}

function cleanValue({ name, value }: Attr): string {
  // A URL that is the whole value may contain spaces, quotes and brackets. In other text they end the URL.
  if (value.search(url) === 0) return cleanAddress(value)
  const text = name === 'style' ? replaceUrlsInCSS(value, cleanAddress) : value
  return text.replace(url, cleanAddress)
}

function cleanAddress(address: string): string {
  return isLocal(address) ? '' : withoutToken(address)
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
