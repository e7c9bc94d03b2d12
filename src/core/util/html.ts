import { parseInertly } from '@/core/text/inert'
import { safeDecodeURIComponent } from '@/core/text/decoding'
import { isDownloadableUrl } from './urls'

/** The markup without the first element that matches, or without all of them. */
export function removeElementFromHtml(html: string, selector: string, removeAll = false): string {
  const container = parseInertly(html)
  const found = [...container.querySelectorAll(selector)]
  for (const element of removeAll ? found : found.slice(0, 1)) element.remove()
  return container.innerHTML
}

/**
 * Puts other addresses in place of the files in a text. `paths` maps decoded addresses to new ones;
 * `onLink` hears of every link that was changed, with the address that it had.
 */
export function restoreSourcesInHtml(
  html: string,
  paths: Record<string, string>,
  onLink?: (link: HTMLAnchorElement, address: string) => void,
): string {
  const container = parseInertly(html)
  const replace = (element: Element, attribute: string): string | undefined => {
    const address = safeDecodeURIComponent(element.getAttribute(attribute) ?? '')
    if (!Object.hasOwn(paths, address)) return undefined
    element.setAttribute(attribute, paths[address])
    return address
  }
  for (const medium of container.querySelectorAll('img, video, audio, source, track')) {
    replace(medium, 'src')
    if (medium.localName === 'video') replace(medium, 'poster')
  }
  for (const link of container.querySelectorAll('a')) {
    const address = replace(link, 'href')
    if (address !== undefined) onLink?.(link, address)
  }
  return container.innerHTML
}

/** The files of a text that can be downloaded, each address once. */
export function extractDownloadableFilesFromHtml(html: string): string[] {
  const elements = parseInertly(html).querySelectorAll<HTMLElement>(
    'a, img, audio, video, source, track',
  )
  const addresses = [...elements].flatMap((element) => [
    element instanceof HTMLAnchorElement ? element.href : (element as HTMLMediaElement).src,
    ...(element instanceof HTMLVideoElement ? [element.getAttribute('poster') ?? ''] : []),
  ])
  return [...new Set(addresses)].filter(isDownloadableUrl)
}

export function extractDownloadableFilesFromHtmlAsFakeFileObjects(
  html: string,
): { fileurl: string }[] {
  return extractDownloadableFilesFromHtml(html).map((fileurl) => ({ fileurl }))
}

/** An address ends with its quote, or with the bracket when it has none. */
const cssAddress = /url\(\s*(?:(["'])((?:\\[^]|(?!\1)[^\\])*)\1|([^"')]*))\s*\)/gi

/** A character by its number, or one that stands for itself; a line may go on after a backslash. */
export const cssEscape = /\\(?:([\da-f]{1,6})\s?|([^]))/gi

/** The addresses in a style sheet, but for those that carry their data themselves. */
export function extractUrlsFromCSS(css: string): string[] {
  return [...css.matchAll(cssAddress)]
    .map(([, , quoted, bare]) => readAddress(quoted ?? bare))
    .filter(isFile)
}

/** Puts other addresses in place of those, each as a whole. */
export function replaceUrlsInCSS(css: string, replace: (address: string) => string): string {
  return css.replace(cssAddress, (found, _, quoted: string | undefined, bare: string) => {
    const address = readAddress(quoted ?? bare)
    if (!isFile(address)) return found
    const written = replace(address).replace(/["\\]/g, '\\$&')
    return `url("${written}")`
  })
}

/** As the browser reads it: written otherwise, an address could pass for that of another site. */
function readAddress(written: string): string {
  return written
    .replace(cssEscape, (_, code: string | undefined, character: string) =>
      code ? String.fromCharCode(parseInt(code, 16)) : character,
    )
    .replace(/[\r\n\f]/g, '')
    .trim()
}

function isFile(address: string): boolean {
  return !!address && !/^data:/i.test(address)
}
