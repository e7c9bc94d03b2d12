import { onUnmounted } from 'vue'
import type { Visit } from '@/kernel/navigation/visit'
import type { Services } from '@/kernel/services'

/**
 * Routes Escape and Android's back button through the navigation, and has the browser ask before the
 * window closes over work that is not saved.
 */
export function useBackEvents({ $qxNavigation: navigation, $qxSite: site }: Services) {
  const controller = new AbortController()
  const { signal } = controller
  onUnmounted(() => controller.abort())

  const goBackOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || isTyping(event)) return
    // Without this, the same key press would close the dialog in which a leave guard asks the user.
    event.preventDefault()
    void navigation.goBack()
  }
  const guardUnload = (event: Event) => {
    // Ignores the screens of a signed-out account: they can still be open while the application reloads.
    const isLeft = (visit: Visit) => !site.isLoggedIn() && visit.name.startsWith('site.')
    const hasWork = navigation.visits.some(
      (visit) => !visit.savesOnUnload && !isLeft(visit) && visit.hasWork,
    )
    if (hasWork) event.preventDefault()
  }
  window.addEventListener('beforeunload', guardUnload, { signal })
  document.addEventListener('backbutton', () => void navigation.goBack(), { signal })
  window.addEventListener('keydown', goBackOnEscape, { signal })
}

/** In a field, Escape closes the autocomplete list or cancels IME composition. */
function isTyping(event: Event): boolean {
  const target = event.composedPath()[0]
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, select, textarea'))
  )
}
