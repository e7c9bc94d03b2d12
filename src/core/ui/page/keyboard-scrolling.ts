import { watch, type Ref } from 'vue'

const focusable =
  'a[href], button, input, select, textarea, iframe, ion-item[button], [tabindex="0"]'

/** How far a key scrolls an element, in pixels. */
const distances: Record<string, ((scroller: HTMLElement) => number) | undefined> = {
  ArrowDown: () => 40,
  ArrowUp: () => -40,
  PageDown: ({ clientHeight }) => 0.875 * clientHeight,
  PageUp: ({ clientHeight }) => -0.875 * clientHeight,
  End: ({ scrollHeight }) => scrollHeight,
  Home: ({ scrollHeight }) => -scrollHeight,
}

/**
 * Lets the keyboard scroll a page. Content that overflows but holds no control becomes a tab stop. The
 * content of a detail pane can always be focused by code, as the title above it belongs to the list's page.
 * Returns the keydown handler for the header: a screen opens with the focus on its title, which is outside
 * the scrolling element, so the browser would scroll nothing.
 */
export function useKeyboardScrolling(
  column: Readonly<Ref<HTMLElement | null>>,
  getScroller: () => Promise<HTMLElement>,
  isPane: () => boolean,
) {
  watch(column, (element, _, onCleanup) => {
    if (!element?.parentElement) return
    const viewport = element.parentElement
    if (isPane()) element.tabIndex = -1
    const observer = new ResizeObserver(() => {
      const overflows = element.offsetHeight > viewport.clientHeight
      if (overflows && !element.querySelector(focusable)) element.tabIndex = 0
      else if (isPane()) element.tabIndex = -1
      else element.removeAttribute('tabindex')
    })
    observer.observe(element)
    observer.observe(viewport)
    onCleanup(() => observer.disconnect())
  })

  return async (event: KeyboardEvent) => {
    const target = event.target as Element
    const key = event.key === ' ' && target.matches('h1.qx-title') ? 'PageDown' : event.key
    const distance = distances[key]
    if (!distance || event.altKey || target.matches('input, select, textarea')) return
    event.preventDefault()
    const scroller = await getScroller()
    scroller.scrollBy({ top: distance(scroller) })
  }
}
