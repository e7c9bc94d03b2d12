import { watchEffect } from 'vue'
import type { Services } from '@/kernel/services'

/**
 * Every call that failed may say on its own what a screen is about. Closes the messages with that
 * text for as long as the screen lives.
 */
export function hideRepeatedErrors(qx: Services, languageKey: string) {
  const repeated = qx.$qxLang.instant(languageKey)
  watchEffect(() => {
    for (const popup of qx.$qxOverlays.popups) if (popup.content.body === repeated) popup.close()
  })
}
