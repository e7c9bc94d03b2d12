import { confineStyles } from '../format-text/styles'
import { holdExternalContent } from '../external-content'

/** The attribute by which the edited DOM refers to what is parked. */
export const parkedKey = 'data-qx-parked'

/** An element or comment that the editor replaces by a placeholder. */
interface ParkedNode {
  node: Element | Comment
  /** What a visible placeholder shows: sanitised, and without files. */
  preview?: Node[]
}

/** The attributes, the tag name and the raw text that an element has on the site but not in the editor. */
export interface ParkedAttributes {
  source: Element
  editedTag: string
  /** The source's attributes that are missing or different in the editor, with their values there. */
  changed: ReadonlyMap<string, string | null>
  /** Names of attributes that only the editor needs. */
  added: string[]
}

/** A paragraph or `<div>` that only the editor needs, around text that stands in none. */
interface ParkedWrapper {
  isWrapper: true
}

type Parked = ParkedNode | ParkedAttributes | ParkedWrapper

/**
 * Markup that would take effect in the editor, or that its sanitiser removes. It waits here, where nothing
 * can run or load, until the text goes back to the site. The edited DOM refers to it by a random key, so that
 * no text can forge such a reference.
 */
export class ParkedMarkup {
  readonly #key = crypto.getRandomValues(new Uint32Array(4)).join('-')
  readonly #records = new Map<string, Parked>()

  park(placeholder: Element, record: Parked) {
    const key = `${this.#key}-${this.#records.size}`
    this.#records.set(key, record)
    placeholder.setAttribute(parkedKey, key)
  }

  find(placeholder: Element): Parked | undefined {
    return this.#records.get(placeholder.getAttribute(parkedKey) ?? '')
  }

  /** Fills the placeholders. Their shadow roots hide the previews from editing commands and `innerHTML`. */
  showPreviews(area: Element) {
    for (const placeholder of area.querySelectorAll<HTMLElement>(`span[${parkedKey}]`)) {
      const record = this.find(placeholder)
      if (placeholder.shadowRoot || !record || !('preview' in record) || !record.preview) continue
      placeholder.contentEditable = 'false'
      const shown = document.createElement('span')
      // A link in the preview must not navigate.
      shown.inert = true
      shown.append(...record.preview.map((node) => document.importNode(node, true)))
      placeholder.attachShadow({ mode: 'open' }).append(shown)
    }
  }
}

/** Prepares sanitised content for a placeholder. Empty if there is nothing to see. */
export function toPreview(content: HTMLElement): Node[] {
  confineStyles(content)
  holdExternalContent(content)
  for (const frame of content.querySelectorAll('iframe')) frame.remove()
  for (const drawing of content.querySelectorAll<SVGElement>('svg[viewBox][width]:not(svg *)')) {
    Object.assign(drawing.style, { maxWidth: '100%', height: 'auto' })
  }
  const isVisible = content.textContent.trim() || content.querySelector('svg, math, img, video')
  return isVisible ? [...content.childNodes] : []
}
