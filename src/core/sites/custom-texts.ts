/*
 * Loads the stored custom strings at login and whenever the current site is updated, and clears
 * them at logout, so that one site's wording does not carry over to the next.
 */
import type { Services } from '@/kernel/services'
import { qxCoreEventLogin, qxCoreEventLogout, qxCoreEventSiteUpdated } from '@/core/events'

/** Overrides the application's texts with the current site's custom language strings. */
export function followCustomTexts(qx: Services) {
  const { $qxEvents: events, $qxLang: language } = qx
  const load = () => {
    const lines = qx.$qxSitesManager
      .getCurrentSite()
      ?.getStoredConfig('tool_mobile_customlangstrings')
    // Without a current site this is undefined, and the texts stay as they are.
    if (lines !== undefined) language.loadCustomStrings(lines)
  }
  events.on(qxCoreEventLogin, load)
  events.on(qxCoreEventSiteUpdated, (siteId) => {
    if (qx.$qxSitesManager.isCurrentSite(siteId)) load()
  })
  events.on(qxCoreEventLogout, () => language.clearCustomStrings())
}
