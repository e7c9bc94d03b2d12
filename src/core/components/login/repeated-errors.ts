import { watchEffect } from 'vue'
import type { Services } from '@/kernel/services'

/**
 * Every failed request may open a popup with the error that this screen already explains. Closes
 * those popups while the screen is mounted.
 */
export function hideRepeatedErrors(qx: Services, languageKey: string) {
  const repeated = qx.$qxLang.instant(languageKey)
  watchEffect(() => {
    for (const popup of qx.$qxOverlays.popups) if (popup.content.body === repeated) popup.close()
  })
}
