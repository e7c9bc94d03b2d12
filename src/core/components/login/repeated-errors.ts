import { watchEffect, type WatchHandle } from 'vue'
import type { Services } from '@/kernel/services'

/**
 * Every failed request may open a popup with the error that a screen or a dialog already explains. Closes
 * those popups while the calling component is mounted, or until the returned function is called.
 */
export function hideRepeatedErrors(qx: Services, languageKey: string): WatchHandle {
  const [error, repeated] = ['qx.core.error', languageKey].map((key) => qx.$qxLang.instant(key))
  return watchEffect(() => {
    for (const popup of qx.$qxOverlays.popups) {
      const { title, body } = popup.content
      // A notice or a question that leads to the site may have the same words.
      if (title === error && body?.includes(repeated)) popup.close()
    }
  })
}
