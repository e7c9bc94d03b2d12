import { inject, onMounted, onUnmounted, type Ref } from 'vue'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'

/**
 * Phones discard a tab in the background without an event. What was typed by then is there again when the
 * same form opens with the text that it had.
 */
export function useKeptText(
  name: string | undefined,
  text: Readonly<Ref<string>>,
  write: (text: string) => void,
) {
  const { $qxNavigation: navigation, $qxOverlays: overlays, $qxSite: site } = useServices()
  const visit = inject(visitKey, undefined)
  const [account, original] = [site.getId(), text.value]
  // The page's own address would be that of the list beside which the form is.
  const screen = visit && navigation.states.address(visit.state.name, visit.params)
  const key = `qxTyped:${JSON.stringify([account, screen, name, original])}`

  function keep() {
    // A logout reloads the page over the account's screens.
    if (site.getId() !== account) return
    // What is being sent is in the write-ahead log, and would be sent twice.
    if (text.value === original || overlays.loading.value) sessionStorage.removeItem(key)
    else sessionStorage.setItem(key, text.value)
  }

  onMounted(() => {
    const typed = sessionStorage.getItem(key)
    if (typed !== null) write(typed)
    document.addEventListener('visibilitychange', keep)
  })
  onUnmounted(() => {
    document.removeEventListener('visibilitychange', keep)
    sessionStorage.removeItem(key)
  })
}
