import { onUnmounted } from 'vue'
import { useServices } from '@/kernel/vue'
import type { EventMap } from '@/core/events'

/** Subscribes to an event until the component is unmounted. */
export function useEvent<E extends keyof EventMap>(
  event: E,
  listener: (data: EventMap[E]) => void,
) {
  const observer = useServices().$qxEvents.on(event, listener)
  onUnmounted(() => observer.off())
}
