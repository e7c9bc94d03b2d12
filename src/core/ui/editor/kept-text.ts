import { inject, onMounted, onUnmounted } from 'vue'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'

/**
 * Names what a text is about, such as by the id of the post that it answers. It takes the place of the screen's
 * parameters, which can depend on how the user has come there.
 */
export type TextSubject = readonly (number | string | undefined)[]

interface KeptText {
  /** What the form began with. */
  original: string
  text: string
}

/**
 * Keeps what is typed, since phones discard a tab in the background without an event. The text is there again
 * when the same form opens. Without `about`, the screen identifies the form.
 *
 * If the form begins with another original by then, saving would replace that: the text is there only with an
 * `onNewer`, which gets that original and tells the user.
 */
export function useKeptText(
  name: string | undefined,
  read: () => string,
  write: (text: string) => void,
  about?: TextSubject,
  onNewer?: (newer: string) => void,
) {
  const { $qxNavigation: navigation, $qxOverlays: overlays, $qxSite: site } = useServices()
  const visit = inject(visitKey, undefined)
  const account = site.getId()
  let original = read()
  // The screen's own address. Beside a list, the browser's address is that of the list.
  const address = visit && navigation.states.address(visit.state.name, visit.params)
  const form = about ? [visit?.state.name, ...about] : address
  const key = `qxTyped:${JSON.stringify([account, form, name])}`

  function keep() {
    // After a logout the form can still be open until the page reloads, but its text must not be kept.
    if (site.getId() !== account) return
    const text = read()
    // The write-ahead log keeps a text that is being sent. Kept here, too, it would be sent twice.
    if (text === original || overlays.loading.value) sessionStorage.removeItem(key)
    else sessionStorage.setItem(key, JSON.stringify({ original, text } satisfies KeptText))
  }

  onMounted(() => {
    const kept: KeptText | null = JSON.parse(sessionStorage.getItem(key) ?? 'null')
    const isNewer = kept?.original !== original
    if (kept && kept.text !== original && (onNewer || !isNewer)) {
      if (isNewer) onNewer?.(original)
      original = kept.original
      write(kept.text)
    }
    document.addEventListener('visibilitychange', keep)
  })
  onUnmounted(() => {
    document.removeEventListener('visibilitychange', keep)
    sessionStorage.removeItem(key)
  })
}
