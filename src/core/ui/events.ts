import { onUnmounted } from 'vue'
import { useServices } from '@/kernel/vue'
import type { EventMap } from '@/core/events'

/** Hears an event for as long as the component is there. */
export function useEvent<E extends keyof EventMap>(
  event: E,
  listener: (data: EventMap[E]) => void,
) {
  const observer = useServices().$qxEvents.on(event, listener)
  onUnmounted(() => observer.off())
}
