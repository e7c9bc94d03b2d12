import { markRaw, type Component } from 'vue'

const attribute = 'data-qx-part'

export interface PlacedComponent {
  element: HTMLElement
  component: Component
  props: Record<string, unknown>
}

type Part = Omit<PlacedComponent, 'element'> | ((event: MouseEvent) => void)

/**
 * What a screen itself puts into a text of a site: components, and reactions to taps. The text names
 * them by a key that no site can know.
 */
export class TextParts {
  readonly #key = crypto.getRandomValues(new Uint32Array(4)).join('-')
  readonly #parts = new Map<string, Part>()

  constructor() {
    markRaw(this)
  }

  /** The markup in whose place a component is to stand. `props` may be reactive. */
  component(component: Component, props: Record<string, unknown> = {}): string {
    // Without quotes it does no harm where a text has it inside an attribute.
    return `<span ${attribute}=${this.#add({ component, props })}></span>`
  }

  /** Marks an element of a text that is still to be shown: its taps go to the listener alone. */
  onClick(element: Element, listener: (event: MouseEvent) => void) {
    element.setAttribute(attribute, this.#add(listener))
  }

  /** Attaches the reactions to a text, and answers where its components belong. */
  hydrate(text: Element): PlacedComponent[] {
    const components: PlacedComponent[] = []
    for (const element of text.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
      const part = this.#parts.get(element.getAttribute(attribute) ?? '')
      if (typeof part === 'function') listen(element, part)
      else if (part) components.push({ element, ...part })
    }
    return components
  }

  #add(part: Part): string {
    const name = `${this.#key}-${this.#parts.size}`
    this.#parts.set(name, part)
    return name
  }
}

function listen(element: HTMLElement, listener: (event: MouseEvent) => void) {
  element.addEventListener('click', (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    listener(event)
  })
}
