import { ignore } from '@/kernel/log'
import type { FileSystem } from '@/core/files'
import { encodePath } from '@/core/files/addresses'
import { readFileData, readFormats } from '@/core/files/reading'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'

/** A stand-in base URL for the package; `frame-script.js` uses the same. */
const home = 'https://package.invalid/'

/** Overrides the page's own charset declaration, which described the original file. */
export const pageType = 'text/html;charset=utf-8'

const fileAttributes = ['src', 'poster', 'data', 'background']

/**
 * Inlines a downloaded page's images, styles, scripts and frames as data: URLs. A sandboxed page has
 * an opaque origin and can load neither filesystem: nor blob: URLs of the application.
 */
export class PackagePage {
  /** The charsets that pages declare, by path. */
  readonly #charsets = new Map<string, string | undefined>()

  constructor(
    private readonly files: FileSystem,
    private readonly folder: string,
    /** The source of `frame-script.js`. */
    private readonly script: string,
  ) {}

  /** The page's HTML. `path` is relative to the package's folder. */
  read(path: string): Promise<string> {
    return this.#read([path])
  }

  /** `trail` is the chain of files that include this one, and ends with it; it detects cycles. */
  async #read(trail: string[]): Promise<string> {
    const path = trail.at(-1)!
    const file = await (await this.files.getFile(`${this.folder}/${path}`)).file()
    const bytes = await file.arrayBuffer()
    const charset = findCharset(bytes)
    this.#charsets.set(path, charset)
    const page = new DOMParser().parseFromString(decodeText(bytes, charset), 'text/html')
    const elements = [...page.querySelectorAll('*')]
    await Promise.all(elements.map((element) => this.#inlineElement(element, trail)))
    const script = page.createElement('script')
    script.text = this.script
    script.dataset.place = path
    page.head.prepend(script)
    const doctype = page.compatMode === 'CSS1Compat' ? '<!doctype html>' : ''
    return doctype + page.documentElement.outerHTML
  }

  async #inlineElement(element: Element, trail: string[]): Promise<void> {
    // srcset would take precedence over the inlined src.
    if (element.hasAttribute('src')) element.removeAttribute('srcset')
    for (const name of element.localName === 'link' ? ['href'] : fileAttributes) {
      const address = element.getAttribute(name)
      const data = address && (await this.#load(address, trail))
      if (data) element.setAttribute(name, data)
    }
    const style = element.getAttribute('style')
    if (style) element.setAttribute('style', await this.#inlineCss(style, trail))
    if (element.localName === 'style') {
      element.textContent = await this.#inlineCss(element.textContent, trail)
    }
  }

  /** The file as a data: URL; nothing if it is not in the package. */
  async #load(address: string, trail: string[]): Promise<string | undefined> {
    const from = home + encodePath(trail.at(-1)!)
    const url = URL.canParse(address, from) ? new URL(address, from) : undefined
    if (!url?.href.startsWith(home)) return undefined
    const path = safeDecodeURIComponent(url.pathname.slice(1))
    if (trail.includes(path)) return undefined
    try {
      const file = await (await this.files.getFile(`${this.folder}/${path}`)).file()
      const data = await this.#inlineFile(file, [...trail, path])
      return await readFileData(data, readFormats.dataUrl)
    } catch (error) {
      return ignore('inline a file of a page')(error)
    }
  }

  async #inlineFile(file: File, trail: string[]): Promise<Blob> {
    const { type } = file
    if (type === 'text/html') return new Blob([await this.#read(trail)], { type: pageType })
    const isStyle = type === 'text/css'
    if (!isStyle && !type.endsWith('javascript')) return file
    // Styles and scripts are in the encoding of their page, which has become UTF-8.
    const text = decodeText(await file.arrayBuffer(), this.#charsets.get(trail.at(-2)!))
    return new Blob([isStyle ? await this.#inlineCss(text, trail) : text], { type })
  }

  async #inlineCss(css: string, trail: string[]): Promise<string> {
    const addresses = [...new Set(extractUrlsFromCSS(css))]
    const loaded = await Promise.all(addresses.map((address) => this.#load(address, trail)))
    return replaceUrlsInCSS(css, (address) => loaded[addresses.indexOf(address)] ?? address)
  }
}

function findCharset(page: ArrayBuffer): string | undefined {
  const markup = new TextDecoder('windows-1252').decode(page)
  return markup.match(/<meta[^>]+charset\s*=\s*["']?([\w-]+)/i)?.[1]
}

/** Tries UTF-8, then the declared charset, then Windows-1252. */
function decodeText(bytes: ArrayBuffer, charset: string | undefined): string {
  for (const encoding of ['utf-8', charset]) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes)
    } catch (error) {
      ignore(`decode a page as ${encoding}`)(error)
    }
  }
  return new TextDecoder('windows-1252').decode(bytes)
}
