import { onUnmounted } from 'vue'
import { useView } from '@/kernel/navigation/view'

/** Whether the user can see this window: it is neither hidden nor behind another. */
export const isWindowSeen = () => !document.hidden && document.hasFocus()

/**
 * Tells whether the user can see the screen: neither another screen nor another window covers it. Only
 * then does new content count as read. `onReturn` is called whenever that becomes so again.
 */
export function useAttention(onReturn: () => unknown): () => boolean {
  const view = useView()
  const listening = new AbortController()
  let isCovered = false
  const isSeen = () => !isCovered && isWindowSeen()
  const onChange = () => void (isSeen() && onReturn())

  addEventListener('focus', onChange, listening)
  document.addEventListener('visibilitychange', onChange, listening)
  onUnmounted(() => listening.abort())
  view.onLeft(() => (isCovered = true))
  view.onEntered(() => {
    if (!isCovered) return
    isCovered = false
    onChange()
  })
  return isSeen
}
