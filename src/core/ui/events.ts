import { onUnmounted, ref, type Ref } from 'vue'
import { useServices } from '@/kernel/vue'
import { qxCoreEventOnlineStatusChanged, type EventMap } from '@/core/events'

/** Subscribes to an event until the component is unmounted. */
export function useEvent<E extends keyof EventMap>(
  event: E,
  listener: (data: EventMap[E]) => void,
) {
  const observer = useServices().$qxEvents.on(event, listener)
  onUnmounted(() => observer.off())
}

/** Whether the device has a connection, kept up to date until the component is unmounted. */
export function useOnline(): Ref<boolean> {
  const isOnline = ref(useServices().$qxApp.isOnline())
  useEvent(qxCoreEventOnlineStatusChanged, (online) => (isOnline.value = online))
  return isOnline
}
