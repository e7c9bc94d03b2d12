import { onUnmounted } from 'vue'
import type { Navigation } from '@/kernel/navigation/navigation'

/** What the component library opens above the screens, by the events that tell of it. */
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
 * the component library has open, which the browser's own back closes like everything else.
 */
export function useWayBack(navigation: Navigation) {
  const ended = new AbortController()
  const { signal } = ended
  onUnmounted(() => ended.abort())

  const open = new Map<EventTarget | null, () => void>()
  for (const { opens, closed, close } of libraryOverlays) {
    const add = ({ target }: Event) => {
      const overlay = target as unknown as Record<string, () => void>
      open.set(
        target,
        navigation.above.add(() => overlay[close]()),
      )
    }
    const remove = ({ target }: Event) => {
      open.get(target)?.()
      open.delete(target)
    }
    document.addEventListener(opens, add, { signal })
    document.addEventListener(closed, remove, { signal })
  }

  document.addEventListener('backbutton', () => void navigation.goBack(), { signal })
  window.addEventListener(
    'keydown',
    (event) => {
      // The library's overlays hear the key themselves.
      const isMeant =
        event.key === 'Escape' && !event.repeat && !event.defaultPrevented && !open.size
      if (isMeant && !isTyping(event)) void navigation.goBack()
    },
    { signal },
  )
}

/** In a field the key ends a suggestion or an unfinished character, not the screen. */
function isTyping(event: Event): boolean {
  const target = event.composedPath()[0]
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, select, textarea'))
  )
}
