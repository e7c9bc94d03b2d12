import { onUnmounted } from 'vue'
import type { Services } from '@/kernel/services'

/** What the component library opens above the screens: the events that tell of it, and its way out. */
const libraryOverlays = [
  { opens: 'ionWillOpen', closed: 'ionDidClose', close: 'close' },
  ...['ActionSheet', 'Alert', 'Modal', 'Popover'].map((kind) => ({
    opens: `ion${kind}WillPresent`,
    closed: `ion${kind}DidDismiss`,
    close: 'dismiss',
  })),
]

/**
 * Leads every way back of the user through the navigation: Escape, a phone's back button, and what
 * the component library has open, which the browser's own back closes like everything else. The
 * browser itself asks before the window closes over a screen that holds the user back.
 */
export function useWayBack({ $qxNavigation: navigation, $qxSite: site }: Services) {
  const ended = new AbortController()
  const { signal } = ended
  onUnmounted(() => ended.abort())

  const open = new Map<EventTarget | null, () => void>()
  const forget = (overlay: EventTarget | null) => {
    open.get(overlay)?.()
    open.delete(overlay)
  }
  for (const { opens, closed, close } of libraryOverlays) {
    const add = ({ target }: Event) => {
      const overlay = target as HTMLElement & Record<string, () => void>
      const goBack = () => {
        if (overlay.isConnected) return overlay[close]()
        // It went with its screen, without a word.
        forget(overlay)
        void navigation.goBack()
      }
      open.set(overlay, navigation.backActions.add(goBack))
    }
    document.addEventListener(opens, add, { signal })
    document.addEventListener(closed, ({ target }) => forget(target), { signal })
  }

  const goBackByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.repeat || event.defaultPrevented) return
    // The library's overlays hear the key themselves.
    if (open.size || isTyping(event)) return
    // Else the browser has the same key close the question that a screen asks now.
    event.preventDefault()
    void navigation.goBack()
  }
  const holdWindow = (event: Event) => {
    // Once the user has signed out, the application may begin anew by itself.
    const hasWork = site.isLoggedIn() && navigation.visits.some(({ isHeld }) => isHeld)
    if (hasWork) event.preventDefault()
  }
  window.addEventListener('beforeunload', holdWindow, { signal })
  document.addEventListener('backbutton', () => void navigation.goBack(), { signal })
  window.addEventListener('keydown', goBackByKey, { signal })
}

/** In a field the key ends a suggestion or an unfinished character, not the screen. */
function isTyping(event: Event): boolean {
  const target = event.composedPath()[0]
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, select, textarea'))
  )
}
