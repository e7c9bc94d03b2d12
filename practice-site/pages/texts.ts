import { fileUrl } from '../files/files.ts'
import { raw, type Markup } from '../html.ts'
import type { PracticeSite } from '../site.ts'
import type { StoredFile } from '../state.ts'
import { showText } from '../texts.ts'

/** Pages load files with the browser's session where the application sends a token. */
export const forBrowser = (text: string) =>
  text.replaceAll('/webservice/pluginfile.php', '/pluginfile.php')

/** A stored text for a page; multilang content is reduced to English. */
export function storedText(site: PracticeSite, stored: string | undefined, area = ''): Markup {
  const english = (stored ?? '').replace(/<span lang="(?!en")[^>]*>.*?<\/span>/g, '')
  const shown = forBrowser(showText(site, english, area))
  return raw(shown.replaceAll('href="/', `href="${site.url}/`))
}

export function browserUrl(site: PracticeSite, file: StoredFile): string {
  return forBrowser(fileUrl(site, file))
}

/** A stored HTML page, with its relative URLs resolved to its files. */
export function storedPage(site: PracticeSite, markup: string, files: StoredFile[]): Markup {
  const linked = markup.replace(/(src|href|poster)="([^":]+)"/g, (whole, attribute, address) => {
    const file = files.find(({ name }) => name === decodeURIComponent(address))
    if (file) return `${attribute}="${browserUrl(site, file)}"`
    return address.startsWith('/') ? `${attribute}="${site.url}${address}"` : whole
  })
  return raw(linked)
}
