import { inject, onMounted, onUnmounted } from 'vue'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'

/**
 * Ids that name what a text is about, such as the post that it answers. They take the place of the screen's
 * parameters, which can differ by the way to it.
 */
export type TextSubject = readonly (number | undefined)[]

/**
 * Phones discard a tab in the background without an event. What was typed by then is there again when the
 * same form opens with the text that it had. By default the screen tells which form that is.
 */
export function useKeptText(
  name: string | undefined,
  read: () => string,
  write: (text: string) => void,
  about?: TextSubject,
) {
  const { $qxNavigation: navigation, $qxOverlays: overlays, $qxSite: site } = useServices()
  const visit = inject(visitKey, undefined)
  const [account, original] = [site.getId(), read()]
  // The page's own address would be that of the list beside which the form is.
  const address = visit && navigation.states.address(visit.state.name, visit.params)
  const form = about ? [visit?.state.name, ...about] : address
  const key = `qxTyped:${JSON.stringify([account, form, name, original])}`

  function keep() {
    // A logout reloads the page over the account's screens.
    if (site.getId() !== account) return
    const text = read()
    // What is being sent is in the write-ahead log, and would be sent twice.
    if (text === original || overlays.loading.value) sessionStorage.removeItem(key)
    else sessionStorage.setItem(key, text)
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
