import { customRef } from 'vue'
import { useServices } from '@/kernel/vue'

/** A writable ref for a stored setting. It holds the default until the value has loaded. */
export function useSetting<T>(name: string, whenUnset: T) {
  const { $qxConfig: settings, $qxUtil: util } = useServices()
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
        const before = shown
        isChanged = true
        show(value)
        settings.set(name, value).catch((error) => {
          show(before)
          util.showErrorModalDefault(error, 'qx.core.error')
        })
      },
    }
  })
}
