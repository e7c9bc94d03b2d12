import { inject, watch, type Ref } from 'vue'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'

/**
 * Phones discard a tab in the background without an event. What was typed by then is there again when the
 * same form opens with the text that it had.
 */
export function useKeptText(
  name: string | undefined,
  text: Readonly<Ref<string>>,
  isReady: Readonly<Ref<boolean>>,
  write: (text: string) => void,
) {
  const { $qxNavigation: navigation, $qxSite: site } = useServices()
  const visit = inject(visitKey, undefined)
  watch(isReady, (_now, _before, onClosed) => {
    const [account, original] = [site.getId(), text.value]
    const key = `qxTyped:${account}:${name}`
    // The page's own address would be that of the list beside which the form is.
    const screen = visit && navigation.states.address(visit.state.name, visit.params)
    const form = JSON.stringify([screen, original])
    const kept = JSON.parse(sessionStorage.getItem(key) ?? '{}') as Record<string, string>
    if (kept.form === form) write(kept.typed)

    const keep = () => {
      // A logout reloads the page over the account's screens.
      if (site.getId() !== account) return
      // A form can stay open after its text was sent.
      if (text.value === original) sessionStorage.removeItem(key)
      else sessionStorage.setItem(key, JSON.stringify({ form, typed: text.value }))
    }
    document.addEventListener('visibilitychange', keep)
    onClosed(() => {
      document.removeEventListener('visibilitychange', keep)
      sessionStorage.removeItem(key)
    })
  })
}
