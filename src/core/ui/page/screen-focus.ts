import { onUnmounted } from 'vue'
import { useView } from '@/kernel/navigation/view'

/**
 * Focus management for keyboard and screen reader users: a new screen focuses its title, and going
 * back restores the previous focus. A screen that focuses a field of its own keeps that focus.
 */
export function useScreenFocus(findPage: () => HTMLElement | undefined) {
  const { visit, onEntered, onLeaving } = useView()
  let lastFocused: HTMLElement | undefined

  onLeaving(() => {
    lastFocused = findPage()?.contains(document.activeElement) ? findFocused() : undefined
  })
  // Ionic's components are focusable only after they have rendered.
  onEntered(() => void requestAnimationFrame(restoreFocus))

  function restoreFocus() {
    const page = findPage()
    const focusedPage = document.activeElement?.closest<HTMLElement>('.ion-page') ?? null
    const hasFocus = focusedPage === page || (visit.beside && page?.contains(focusedPage))
    // Opening an item in the detail pane leaves the focus in the list.
    if (hasFocus || visit.outer) return
    const target = lastFocused?.isConnected
      ? lastFocused
      : page?.querySelector<HTMLElement>('h1.qx-title')
    target?.focus({ preventScroll: true })
  }
}

/** Adds the class `qx-tabbing` to the document once the user has pressed Tab. */
export function useTabbingClass() {
  const onKeydown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') document.documentElement.classList.add('qx-tabbing')
  }
  addEventListener('keydown', onKeydown)
  onUnmounted(() => removeEventListener('keydown', onKeydown))
}

/** The focused element, looking into shadow roots. */
function findFocused(): HTMLElement | undefined {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element instanceof HTMLElement ? element : undefined
}
