import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import {
  qxCoreLoginSiteCheckedEvent,
  qxCoreLoginSiteUncheckedEvent,
} from '@/core/components/login/events'
import {
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventSiteAdded,
  qxCoreEventSiteDeleted,
  qxCoreEventSiteUpdated,
} from '@/core/events'
import { qxInitDelegateMaxAddonPriority } from '@/core/start'
import { RemoteStyles } from './remotestyles'

/** Applies the current site's custom style sheet. */
export const remoteStyles: Module = {
  name: 'qx.addons.remotestyles',
  services: { $qxaRemoteStyles: RemoteStyles },
  configure(qx) {
    const { $qxInitDelegate: processes } = qx
    processes.registerProcess(
      'qxaRemoteStylesCurrent',
      () => qx.$qxaRemoteStyles._preloadCurrentSite(),
      // Before the session is restored, so that the first screen does not flash unstyled.
      qxInitDelegateMaxAddonPriority + 250,
      true,
    )
    processes.registerProcess('qxaRemoteStylesPreload', () => {
      // The promise is not returned, as the application is ready only when its start-up processes have ended.
      qx.$qxaRemoteStyles._preloadSites().catch(ignore('load the styles of all sites'))
    })
  },
  run(qx) {
    const { $qxaRemoteStyles: styles, $qxEvents: events, $qxSitesManager: sites } = qx

    events.on(qxCoreEventLogin, () => {
      // The start has loaded no styles for accounts that were logged out.
      const siteId = sites.getCurrentSite()?.getId() ?? ''
      styles.addSite(siteId).catch(ignore('load the site styles'))
      styles.enable()
    })
    events.on(qxCoreEventLogout, () => styles.clear())
    events.on(qxCoreEventSiteDeleted, (site) => styles.removeSite(site.getId()))
    events.on(qxCoreEventSiteUpdated, (siteId) => {
      if (sites.isCurrentSite(siteId)) styles.load(siteId).catch(ignore('reload the site styles'))
    })

    // The login screen's temporary styles stay until the new account's have loaded.
    let added: string | undefined
    let isWaitedFor = false
    events.on(qxCoreEventSiteAdded, async (siteId) => {
      added = siteId
      await styles.addSite(siteId).catch(ignore('load the site styles'))
      if (added !== siteId) return
      added = undefined
      if (isWaitedFor) styles.unloadTmpStyles()
    })
    events.on(qxCoreLoginSiteCheckedEvent, ({ config }) => {
      isWaitedFor = false
      styles.loadTmpStyles(config.mobilecssurl)?.catch(ignore('load the login styles'))
    })
    events.on(qxCoreLoginSiteUncheckedEvent, ({ siteid }) => {
      isWaitedFor = !!siteid && siteid === added
      if (!isWaitedFor) styles.unloadTmpStyles()
    })
  },
}
