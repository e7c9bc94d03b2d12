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
      // One that says more must stay: it leads to the site, or quotes a text that was not sent.
      if (popup.content.body === repeated) popup.close()
    }
  })
}
