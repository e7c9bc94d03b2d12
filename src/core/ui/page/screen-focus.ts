import { onUnmounted } from 'vue'
import { useView } from '@/kernel/navigation/view'

/**
 * Focus management for keyboard and screen reader users: a new screen focuses its title, and going
 * back restores the previous focus. A screen that focuses a field of its own keeps that focus. When
 * the focused element goes, such as a form that was sent or a row's download button, the first button of
 * its row, its nearest focusable ancestor or else the title takes over.
 */
export function useScreenFocus(findPage: () => HTMLElement | undefined) {
  const { visit, isOnTop, onEntered, onLeaving } = useView()
  /** The element in this page that had the focus last, and those that stand in for it. */
  let lastFocused: EventTarget[] = []

  onLeaving(() => {
    if (!findPage()?.contains(document.activeElement)) lastFocused = []
  })
  // Ionic's components are focusable only after they have rendered.
  onEntered(() => void requestAnimationFrame(restoreFocus))

  const onFocusout = (event: FocusEvent) => {
    const path = event.composedPath()
    const page = findPage()
    // In a narrow window, a detail screen stands inside the page of its list, and covers the list.
    const isCovered = !visit.beside && (event.target as Element).closest('.ion-page') !== page
    if (page && path.includes(page) && !isCovered) {
      const ancestors = path.slice(1, path.indexOf(page)) as Element[]
      const standIns = ancestors.flatMap((each) => {
        // An IonItem with a `tabindex` of -1 would hide its content from the Tab key, so take its button.
        if (each.matches?.('ion-item')) return each.querySelector('button') ?? []
        return each.matches?.('[tabindex]') ? each : []
      })
      lastFocused = [path[0], ...standIns]
    }
    if (event.relatedTarget) return
    // Waits, as Chromium fires `focusout` before it removes the element, and a dialog can outlast its form.
    requestAnimationFrame(() => {
      if (document.activeElement !== document.body || !isOnTop()) return
      const hasClickedBeside = isInPlace(path)
      if (hasClickedBeside) lastFocused = []
      else restoreFocus()
    })
  }
  document.addEventListener('focusout', onFocusout)
  onUnmounted(() => document.removeEventListener('focusout', onFocusout))

  function restoreFocus() {
    const page = findPage()
    const focusedPage = document.activeElement?.closest<HTMLElement>('.ion-page') ?? null
    const hasFocus = focusedPage === page || (visit.beside && page?.contains(focusedPage))
    // Opening an item in the detail pane leaves the focus in the list.
    if (hasFocus || visit.outer) return
    const title = page?.querySelector('h1.qx-title')
    for (const target of [...lastFocused, title]) {
      if (target instanceof HTMLElement) target.focus({ preventScroll: true })
      if (page?.contains(document.activeElement)) return
    }
  }
}

/** Whether an element can still have the focus, and was not moved. `path` is that of its last event. */
function isInPlace(path: EventTarget[]): boolean {
  const element = path[0] as Element
  const isMoved = path.some((each) => each instanceof Node && !each.isConnected)
  return !isMoved && element.checkVisibility() && !element.matches(':disabled')
}
