import type { FileSystem } from '@/core/files'
import { encodePath } from '@/core/files/addresses'
import { readFileData, readFormats } from '@/core/files/reading'
import { safeDecodeURIComponent } from '@/core/text/decoding'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'

/** Stands for the package's folder in addresses; the script of the pages knows it, too. */
const home = 'https://package.invalid/'

/** Whatever the page says of its encoding: that was true of its file. */
export const pageType = 'text/html;charset=utf-8'

const fileAttributes = ['src', 'poster', 'data', 'background']

/**
 * Puts a downloaded page together with its images, styles, scripts and inner frames into one document.
 * A browser lets no page without rights load files of the application, however they are addressed.
 */
export class PackagePage {
  constructor(
    private readonly files: FileSystem,
    private readonly folder: string,
    /** Address of the script that the page gets. */
    private readonly script: string,
  ) {}

  /** The page's markup. The path starts at the package's folder. */
  read(path: string): Promise<string> {
    return this.#read([path])
  }

  /** A trail leads from the page over what it contains to the file that is being read. */
  async #read(trail: string[]): Promise<string> {
    const path = trail.at(-1)!
    const file = await (await this.files.getFile(`${this.folder}/${path}`)).file()
    const text = decodePage(await file.arrayBuffer())
    const page = new DOMParser().parseFromString(text, 'text/html')
    const elements = [...page.querySelectorAll('*')]
    await Promise.all(elements.map((element) => this.#complete(element, trail)))
    const script = page.createElement('script')
    script.src = this.script
    script.dataset.place = path
    page.head.prepend(script)
    const doctype = page.compatMode === 'CSS1Compat' ? '<!doctype html>' : ''
    return doctype + page.documentElement.outerHTML
  }

  async #complete(element: Element, trail: string[]): Promise<void> {
    // The browser would prefer other sizes of an image to the one that is put in.
    if (element.hasAttribute('src')) element.removeAttribute('srcset')
    for (const name of element.localName === 'link' ? ['href'] : fileAttributes) {
      const address = element.getAttribute(name)
      const data = address && (await this.#load(address, trail))
      if (data) element.setAttribute(name, data)
    }
    const style = element.getAttribute('style')
    if (style) element.setAttribute('style', await this.#completeCSS(style, trail))
    if (element.localName === 'style') {
      element.textContent = await this.#completeCSS(element.textContent, trail)
    }
  }

  /** An address that holds the file's contents; none for what the package does not have. */
  async #load(address: string, trail: string[]): Promise<string | undefined> {
    const from = home + encodePath(trail.at(-1)!)
    const url = URL.canParse(address, from) ? new URL(address, from) : undefined
    if (!url?.href.startsWith(home)) return undefined
    const path = safeDecodeURIComponent(url.pathname.slice(1))
    if (trail.includes(path)) return undefined
    try {
      const file = await (await this.files.getFile(`${this.folder}/${path}`)).file()
      const data = await this.#completeFile(file, [...trail, path])
      return await readFileData(data, readFormats.dataUrl)
    } catch {
      return undefined
    }
  }

  async #completeFile(file: File, trail: string[]): Promise<Blob> {
    const { type } = file
    if (type === 'text/html') return new Blob([await this.#read(trail)], { type: pageType })
    if (type !== 'text/css') return file
    return new Blob([await this.#completeCSS(await file.text(), trail)], { type })
  }

  async #completeCSS(css: string, trail: string[]): Promise<string> {
    const addresses = [...new Set(extractUrlsFromCSS(css))]
    const loaded = await Promise.all(addresses.map((address) => this.#load(address, trail)))
    return replaceUrlsInCSS(css, (address) => loaded[addresses.indexOf(address)] ?? address)
  }
}

/** Older pages are not in UTF-8; most of them name their encoding. */
function decodePage(bytes: ArrayBuffer): string {
  const western = new TextDecoder('windows-1252').decode(bytes)
  const named = western.match(/<meta[^>]+charset\s*=\s*["']?([\w-]+)/i)?.[1]
  for (const encoding of ['utf-8', named]) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes)
    } catch {
      // The bytes are not in this encoding, or nobody knows it.
    }
  }
  return western
}
