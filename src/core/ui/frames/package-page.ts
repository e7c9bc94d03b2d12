import { ignore } from '@/kernel/log'
import type { FileSystem } from '@/core/files'
import { encodePath } from '@/core/files/addresses'
import { readFileData, readFormats } from '@/core/files/reading'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { extractUrlsFromCSS, replaceUrlsInCSS } from '@/core/util/html'

/** A stand-in base URL for the package; `frame-script.js` uses the same. */
const home = 'https://package.invalid/'

/** Overrides a page's own charset declaration, which described the original file. */
const inUtf8 = (type: PageType) => `${type};charset=utf-8`
export const pageType = inUtf8('text/html')

/** Types that can have links and scripts when a frame shows them. */
const pageTypes = ['text/html', 'application/xhtml+xml', 'image/svg+xml'] as const
type PageType = (typeof pageTypes)[number]
const frames = 'embed, frame, iframe, object'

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
    return this.#read([path], 'text/html')
  }

  /** `trail` is the chain of files that led to this one, which is its last. It detects cycles. */
  async #read(trail: string[], type: PageType): Promise<string> {
    const path = trail.at(-1)!
    const file = await (await this.files.getFile(`${this.folder}/${path}`)).file()
    const bytes = await file.arrayBuffer()
    const charset = findCharset(bytes)
    this.#charsets.set(path, charset)
    const page = new DOMParser().parseFromString(decodeText(bytes, charset), type)
    const elements = [...page.querySelectorAll('*')]
    await Promise.all(elements.map((element) => this.#inlineElement(element, trail)))
    const start = page.head ?? page.documentElement
    const script = page.createElementNS(start.namespaceURI, 'script')
    script.textContent = this.script
    script.setAttribute('data-place', path)
    start.prepend(script)
    if (type !== 'text/html') return new XMLSerializer().serializeToString(page)
    const doctype = page.compatMode === 'CSS1Compat' ? '<!doctype html>' : ''
    return doctype + page.documentElement.outerHTML
  }

  async #inlineElement(element: Element, trail: string[]): Promise<void> {
    // srcset would take precedence over the inlined src.
    if (element.hasAttribute('src')) element.removeAttribute('srcset')
    const isReference = element.matches('link, image')
    for (const name of isReference ? ['href', 'xlink:href'] : fileAttributes) {
      const address = element.getAttribute(name)
      const data = address && (await this.#load(address, trail, element.matches(frames)))
      if (data) element.setAttribute(name, data)
    }
    const style = element.getAttribute('style')
    if (style) element.setAttribute('style', await this.#inlineCss(style, trail))
    if (element.localName === 'style') {
      element.textContent = await this.#inlineCss(element.textContent, trail)
    }
  }

  /** The file as a data: URL; nothing if it is not in the package. */
  async #load(address: string, trail: string[], isFramed = false): Promise<string | undefined> {
    const from = home + encodePath(trail.at(-1)!)
    const url = URL.canParse(address, from) ? new URL(address, from) : undefined
    if (!url?.href.startsWith(home)) return undefined
    const path = safeDecodeURIComponent(url.pathname.slice(1))
    if (trail.includes(path)) return undefined
    try {
      const file = await (await this.files.getFile(`${this.folder}/${path}`)).file()
      const data = await this.#inlineFile(file, [...trail, path], isFramed)
      return await readFileData(data, readFormats.dataUrl)
    } catch (error) {
      return ignore('inline a file of a page')(error)
    }
  }

  async #inlineFile(file: File, trail: string[], isFramed: boolean): Promise<Blob> {
    const { type } = file
    const page = isFramed && pageTypes.find((known) => known === type)
    if (page) return new Blob([await this.#read(trail, page)], { type: inUtf8(page) })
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
