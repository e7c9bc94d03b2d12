import { inject, onScopeDispose, ref, watch, type Ref } from 'vue'
import { visitKey } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'

/**
 * While the returned value is true, the element covers the window. As a popover it escapes the page's
 * containment but stays in its form. Escape, a back action and focusing something behind it restore it.
 */
export function useMaximised(root: Readonly<Ref<HTMLElement | null>>): Ref<boolean> {
  const { $qxNavigation: navigation } = useServices()
  const isMaximised = ref(false)
  const restore = () => void (isMaximised.value = false)
  const stopListening = inject(visitKey, undefined)?.on('leaving', restore)
  onScopeDispose(() => stopListening?.())

  function restoreOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    restore()
  }

  watch(isMaximised, (maximised, _, onCleanup) => {
    const element = root.value
    if (!maximised || !element) return
    const restoreWhenCovered = ({ target }: FocusEvent) => {
      const focused = target as Element
      const isAbove = focused.closest('dialog')?.contains(element) === false
      if (!element.contains(focused) && !isAbove) restore()
    }
    const listeners = new AbortController()
    element.addEventListener('keydown', restoreOnEscape, { signal: listeners.signal })
    document.addEventListener('focusin', restoreWhenCovered, { signal: listeners.signal })
    const removeBackAction = navigation.backActions.add(restore)
    element.popover = 'manual'
    element.showPopover()
    onCleanup(() => {
      listeners.abort()
      removeBackAction()
      element.popover = null
    })
  })
  return isMaximised
}
