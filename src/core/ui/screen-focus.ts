import { useView } from '@/kernel/navigation/view'

/**
 * Whoever uses the keyboard, or hears the page, begins at a screen's title and goes on where they were
 * when they come back to it. A screen that gives the focus to a field of its own keeps it there.
 */
export function useScreenFocus(findPage: () => HTMLElement | undefined) {
  const { visit, onEntered, onLeaving } = useView()
  let left: HTMLElement | undefined

  onLeaving(() => {
    left = findPage()?.contains(document.activeElement) ? findFocused() : undefined
  })
  // The components of the library take the focus once they have been drawn.
  onEntered(() => void requestAnimationFrame(enter))

  function enter() {
    const page = findPage()
    const used = document.activeElement?.closest<HTMLElement>('.ion-page') ?? null
    const isUsed = used === page || (visit.beside && page?.contains(used))
    // Who opens an item beside a list goes on in the list.
    if (isUsed || visit.outer) return
    const place = left?.isConnected ? left : page?.querySelector<HTMLElement>('ion-title')
    place?.focus({ preventScroll: true })
  }
}

/** The element that has the focus, also when it is a part of a component of the library. */
function findFocused(): HTMLElement | undefined {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element instanceof HTMLElement ? element : undefined
}
