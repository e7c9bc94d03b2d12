import { customRef } from 'vue'
import { useServices } from '@/kernel/vue'

/** A stored setting that a control can show and change; the default until it is read. */
export function useSetting<T>(name: string, whenUnset: T) {
  const { $qxConfig: settings } = useServices()
  return customRef<T>((track, trigger) => {
    let shown = whenUnset
    let isChanged = false
    const show = (value: T) => {
      shown = value
      trigger()
    }
    void settings.get(name, whenUnset).then((stored) => isChanged || show(stored))
    return {
      get() {
        track()
        return shown
      },
      set(value) {
        isChanged = true
        show(value)
        settings.set(name, value).catch(() => {})
      },
    }
  })
}
