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

/** Gives the application the look that the current site wants for it. */
export const remoteStyles: Module = {
  name: 'qx.addons.remotestyles',
  services: { $qxaRemoteStyles: RemoteStyles },
  configure(qx) {
    const { $qxInitDelegate: processes } = qx
    processes.registerProcess(
      'qxaRemoteStylesCurrent',
      () => qx.$qxaRemoteStyles._preloadCurrentSite(),
      // Before somebody is signed in again, so that the first screen has its look at once.
      qxInitDelegateMaxAddonPriority + 250,
      true,
    )
    processes.registerProcess('qxaRemoteStylesPreload', () => qx.$qxaRemoteStyles._preloadSites())
  },
  run(qx) {
    const { $qxaRemoteStyles: styles, $qxEvents: events, $qxSitesManager: sites } = qx
    const ignore = () => {}

    events.on(qxCoreEventLogin, () => styles.enable())
    events.on(qxCoreEventLogout, () => styles.clear())
    events.on(qxCoreEventSiteDeleted, (site) => styles.removeSite(site.getId()))
    events.on(qxCoreEventSiteUpdated, (siteId) => {
      if (sites.isCurrentSite(siteId)) styles.load(siteId).catch(ignore)
    })

    // The sign-in screen has temporary styles, which stay until those of the new account are there.
    let added: string | undefined
    let isWaitedFor = false
    events.on(qxCoreEventSiteAdded, async (siteId) => {
      added = siteId
      await styles.addSite(siteId).catch(ignore)
      if (added !== siteId) return
      added = undefined
      if (isWaitedFor) styles.unloadTmpStyles()
    })
    events.on(qxCoreLoginSiteCheckedEvent, ({ config }) => {
      isWaitedFor = false
      styles.loadTmpStyles(config.mobilecssurl)?.catch(ignore)
    })
    events.on(qxCoreLoginSiteUncheckedEvent, ({ siteid }) => {
      isWaitedFor = !!siteid && siteid === added
      if (!isWaitedFor) styles.unloadTmpStyles()
    })
  },
}
