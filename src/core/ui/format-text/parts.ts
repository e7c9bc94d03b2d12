import { markRaw, type Component } from 'vue'

const attribute = 'data-qx-part'

/** Attributes that are harmless whatever they say. */
const plainAttributes = ['alt', 'class', 'title']

export interface PlacedComponent {
  element: HTMLElement
  component: Component
  props: Record<string, unknown>
}

type Part = Omit<PlacedComponent, 'element'> | ((event: MouseEvent) => void)

/**
 * Components and click listeners that a screen places inside a site's text. The markup refers to
 * them by a random key, so a site cannot forge them.
 */
export class TextParts {
  readonly #key = crypto.getRandomValues(new Uint32Array(4)).join('-')
  readonly #parts = new Map<string, Part>()

  constructor() {
    markRaw(this)
  }

  /** Returns a placeholder into which the component will be mounted. `props` may be reactive. */
  component(component: Component, props: Record<string, unknown> = {}): string {
    // Unquoted, so that it cannot break out when a template puts it inside an attribute.
    return `<span ${attribute}=${this.#add({ component, props })}></span>`
  }

  /** Marks an element before the text is rendered; its clicks then go only to the listener. */
  onClick(element: Element, listener: (event: MouseEvent) => void) {
    element.setAttribute(attribute, this.#add(listener))
  }

  /**
   * Attaches the listeners to a sanitised text, and returns the components with their mount points.
   */
  hydrate(text: Element): PlacedComponent[] {
    const components: PlacedComponent[] = []
    this.#removeFromAttributes(text)
    for (const element of text.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
      const part = this.#parts.get(element.getAttribute(attribute) ?? '')
      if (typeof part === 'function') listen(element, part)
      else if (part && isPlaceholder(element)) components.push({ element, ...part })
    }
    return components
  }

  /** Removes placeholders that a template has put inside an attribute, where they can show nothing. */
  #removeFromAttributes(text: Element) {
    const placeholder = new RegExp(`<span ${attribute}=${this.#key}-\\d+></span>`, 'g')
    for (const element of text.querySelectorAll('*')) {
      for (const { name, value } of [...element.attributes]) {
        const rest = value.replace(placeholder, '')
        if (rest === value) continue
        // Removes any other attribute: what stood around the placeholder, such as "java" and "script:", now
        // forms a value that was never sanitised.
        if (plainAttributes.includes(name)) element.setAttribute(name, rest)
        else element.removeAttribute(name)
      }
    }
  }

  #add(part: Part): string {
    const name = `${this.#key}-${this.#parts.size}`
    this.#parts.set(name, part)
    return name
  }
}

/** Inside another tag, as in `<style [[field]]`, a placeholder only leaves its attribute on that tag. */
function isPlaceholder(element: Element): boolean {
  return element.localName === 'span' && element.attributes.length === 1
}

function listen(element: HTMLElement, listener: (event: MouseEvent) => void) {
  element.addEventListener('click', (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    listener(event)
  })
}
