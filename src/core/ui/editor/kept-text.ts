import { inject, onMounted, onUnmounted } from 'vue'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'

/**
 * Ids that name what a text is about, such as the post that it answers. They take the place of the screen's
 * parameters, which can depend on how the user has come there.
 */
export type TextSubject = readonly (number | undefined)[]

/**
 * Keeps what is typed, since phones discard a tab in the background without an event. The text is there again
 * when the same form opens with the same original text. Without `about`, the screen identifies the form.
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
  // The screen's own address. Beside a list, the browser's address is that of the list.
  const address = visit && navigation.states.address(visit.state.name, visit.params)
  const form = about ? [visit?.state.name, ...about] : address
  const key = `qxTyped:${JSON.stringify([account, form, name, original])}`

  function keep() {
    // After a logout the form can still be open until the page reloads, but its text must not be kept.
    if (site.getId() !== account) return
    const text = read()
    // The write-ahead log keeps a text that is being sent. Kept here, too, it would be sent twice.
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
