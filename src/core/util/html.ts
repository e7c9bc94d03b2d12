import { parseInertly } from './inert'
import { safeDecodeURIComponent } from './decoding'
import { isDownloadableUrl } from './urls'

/** The markup without the first element that matches, or without all of them. */
export function removeElementFromHtml(html: string, selector: string, removeAll = false): string {
  const container = parseInertly(html)
  const found = [...container.querySelectorAll(selector)]
  for (const element of removeAll ? found : found.slice(0, 1)) element.remove()
  return container.innerHTML
}

/** The attributes that name a file, with the elements on which they do; links are treated apart. */
const fileAttributes = {
  src: 'img, video, audio, source, track, iframe, embed',
  poster: 'video',
  data: 'object',
  href: 'area',
}

/**
 * Rewrites the URLs of media, embedded files and links in HTML. `paths` maps decoded URLs to their replacements;
 * `onLink` is called for each rewritten link with its key there.
 */
export function restoreSourcesInHtml(
  html: string,
  paths: Record<string, string>,
  onLink?: (link: HTMLAnchorElement, address: string) => void,
): string {
  const container = parseInertly(html)
  const replace = (element: Element, attribute: string): string | undefined => {
    const address = element.getAttribute(attribute) ?? ''
    // "?" and "#" also occur in file names. Editors append "?time=" to the URL of a changed image.
    const readings = [address, address.split(/[?#]/)[0]]
    const name = readings.find((each) => Object.hasOwn(paths, safeDecodeURIComponent(each)))
    if (name === undefined) return undefined
    const key = safeDecodeURIComponent(name)
    const fragment = address.slice(name.length).replace(/^[^#]*/, '')
    element.setAttribute(attribute, paths[key] + fragment)
    return key
  }
  for (const [attribute, elements] of Object.entries(fileAttributes)) {
    for (const element of container.querySelectorAll(elements)) replace(element, attribute)
  }
  for (const link of container.querySelectorAll('a')) {
    const address = replace(link, 'href')
    if (address !== undefined) onLink?.(link, address)
  }
  return container.innerHTML
}

/** The distinct downloadable URLs in HTML: those of links, media and embedded files. */
export function extractDownloadableFilesFromHtml(html: string): string[] {
  const elements = parseInertly(html).querySelectorAll<HTMLElement>(
    'a, area, img, audio, video, source, track, iframe, embed, object',
  )
  const addresses = [...elements].flatMap((element) => [
    ...['href', 'src', 'data'].map((name): unknown => Reflect.get(element, name)),
    element.getAttribute('poster'),
  ])
  return [...new Set(addresses)]
    .filter((address) => typeof address === 'string')
    .filter(isDownloadableUrl)
}

export function extractDownloadableFilesFromHtmlAsFakeFileObjects(
  html: string,
): { fileurl: string }[] {
  return extractDownloadableFilesFromHtml(html).map((fileurl) => ({ fileurl }))
}

/** Escapes each "<" of a style sheet that would begin a tag or comment in HTML. CSS reads the escape as "<". */
export function escapeMarkupInCSS(css: string): string {
  return css.replace(/<(?=[/\w!])/g, '\\3c ')
}

/** Matches a CSS url(), quoted or not. */
const cssAddress = /url\(\s*(?:(["'])((?:\\[^]|(?!\1)[^\\])*)\1|([^"')]*))\s*\)/gi

/** Matches a CSS escape: a hexadecimal code point, or any character, including a newline. */
export const cssEscape = /\\(?:([\da-f]{1,6})\s?|([^]))/gi

/** The URLs in a style sheet, except data: URLs. */
export function extractUrlsFromCSS(css: string): string[] {
  return [...css.matchAll(cssAddress)]
    .map(([, , quoted, bare]) => readAddress(quoted ?? bare))
    .filter(isFile)
}

/** Rewrites each URL that `extractUrlsFromCSS` finds. */
export function replaceUrlsInCSS(css: string, replace: (address: string) => string): string {
  return css.replace(cssAddress, (found, _, quoted: string | undefined, bare: string) => {
    const address = readAddress(quoted ?? bare)
    if (!isFile(address)) return found
    const written = replace(address).replace(/["\\]/g, '\\$&')
    return `url("${written}")`
  })
}

/** Unescapes a URL as the browser does, so that escapes cannot disguise its host. */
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
