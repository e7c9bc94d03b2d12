import { watchEffect, type WatchHandle } from 'vue'
import type { Services } from '@/kernel/services'

/**
 * Every failed request may open a popup with the error that a screen or a dialog already explains. Closes
 * those popups while the calling component is mounted, or until the returned function is called.
 */
export function hideRepeatedErrors(qx: Services, languageKey: string): WatchHandle {
  const repeated = qx.$qxLang.instant(languageKey)
  return watchEffect(() => {
    for (const popup of qx.$qxOverlays.popups) {
      if (popup.content.body?.includes(repeated)) popup.close()
    }
  })
}
