import { reactive } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreEventSessionExpired } from '@/core/events'
import type { SiteSummary } from '@/core/sites/accounts/manager'
import { promiseWorks } from '@/core/util/promises'

/** Milliseconds that a synchronisation takes at least, so that the user sees the spinner. */
const minDuration = 600

/** A stored account, and whether it is being synchronised at this moment. */
export interface SyncSite extends SiteSummary {
  synchronizing: boolean
}

/** A notification channel, such as email. */
export interface NotificationProcessor {
  name: string
  [field: string]: unknown
}

export interface NotificationPreference<P extends NotificationProcessor = NotificationProcessor> {
  processors: P[]
  /** The processor for which the preferences are shown. */
  currentProcessor?: P
  [field: string]: unknown
}

export interface NotificationComponent<N extends NotificationPreference = NotificationPreference> {
  notifications: N[]
  [field: string]: unknown
}

/** What the settings screens share: synchronising accounts, and sorting notification preferences. */
export class SettingsHelper {
  #sites: Record<string, SyncSite> = {}
  readonly #running = new Map<string, Promise<void>>()

  constructor(private readonly qx: Services) {}

  /** The stored accounts by id, as reactive records that keep their identity between calls. */
  async getSites(): Promise<Record<string, SyncSite>> {
    const stored = await this.qx.$qxSitesManager.getSites()
    this.#sites = Object.fromEntries(
      stored.map((summary) => {
        const known = this.#sites[summary.id] ?? reactive({ ...summary, synchronizing: false })
        return [summary.id, Object.assign(known, summary)]
      }),
    )
    return this.#sites
  }

  /** The synchronisation of an account that runs at this moment; resolved when there is none. */
  getSiteSyncPromise(siteId: string): Promise<void> {
    return this.#running.get(siteId) ?? Promise.resolve()
  }

  /**
   * Sends an account's offline data and invalidates its caches. Rejects with a message or with
   * undefined. Joins a running synchronisation.
   */
  synchronizeSite(syncOnlyOnWifi: boolean, siteId: string): Promise<void> {
    const site = this.#sites[siteId]
    if (!site) return Promise.reject()
    const running = this.#running.get(siteId)
    if (running) return running
    const obstacle = this.#findObstacle(syncOnlyOnWifi)
    if (obstacle) return this.qx.$qxLang.translateAndReject(obstacle)

    site.synchronizing = true
    const run = this.#synchronize(site).finally(() => {
      site.synchronizing = false
      this.#running.delete(siteId)
    })
    this.#running.set(siteId, run)
    return run
  }

  /** What to tell the user after a synchronisation of an account, as a language key. */
  async describeOutcome(siteId: string): Promise<string> {
    const { $qxCronDelegate: cron, $qxSyncWarnings: warnings } = this.qx
    if (await cron.hasWaitingWork(siteId)) return 'qx.settings.sitestillwaits'
    const isWarned = await warnings.hasUnseen(siteId)
    return isWarned ? 'qx.settings.sitesynchronizedwarnings' : 'qx.settings.sitesynchronized'
  }

  /** The processor with that name, or else the first one; undefined without a list. */
  getProcessor<P extends NotificationProcessor>(
    processors: P[] | undefined,
    name: string,
    fallback = true,
  ): P | undefined {
    const found = processors?.find((processor) => processor.name === name)
    return found ?? (fallback ? processors?.[0] : undefined)
  }

  /**
   * Filters the components to the notifications that a processor supports, dropping empty ones. The
   * notification objects are not copied.
   */
  getProcessorComponents<C extends NotificationComponent>(
    processorName: string,
    components: C[],
  ): C[] {
    return components
      .map((component) => ({
        ...component,
        notifications: component.notifications.filter((notification) => {
          const processor = this.getProcessor(notification.processors, processorName, false)
          if (processor) notification.currentProcessor = processor
          return processor
        }),
      }))
      .filter(({ notifications }) => notifications.length > 0)
  }

  /** Why the sync tasks cannot run now, as a language key. */
  #findObstacle(syncOnlyOnWifi: boolean): string | undefined {
    const { $qxApp: app, $qxCronDelegate: cron } = this.qx
    if (!cron.hasManualSyncHooks()) return undefined
    if (!app.isOnline()) return 'qx.settings.cannotsyncoffline'
    const mustWait = syncOnlyOnWifi && app.isNetworkAccessLimited()
    return mustWait ? 'qx.settings.cannotsyncwithoutwifi' : undefined
  }

  async #synchronize(record: SyncSite): Promise<void> {
    const { $qxFilepool: pool, $qxSitesManager: sites, $qxSyncWarnings: warnings } = this.qx
    const delay = new Promise((resolve) => setTimeout(resolve, minDuration))
    const invalidated = pool.invalidateAllFiles(record.id).catch(ignore('invalidate the files'))
    const site = await sites.getSite(record.id)
    await site.invalidateWsCache()
    await warnings.forgetSeen(record.id).catch(ignore('look through the warnings'))
    const executed = this.qx.$qxCronDelegate.forceSyncExecution(record.id)
    await Promise.all([invalidated, this.#refreshSite(record), executed, delay])
  }

  async #refreshSite(record: SyncSite): Promise<void> {
    const { $qxEvents: events, $qxLang: language, $qxSitesManager: sites } = this.qx
    const site = await sites.getSite(record.id)
    if (await promiseWorks(site.checkIfLocalMobileInstalledAndNotUsed())) {
      events.trigger(qxCoreEventSessionExpired, { siteid: record.id })
      return language.translateAndReject('qx.core.lostconnection')
    }
    await sites.updateSiteInfo(record.id)
    const infos = site.getInfo()
    if (!infos) return
    const { siteurl, fullname, sitename, userpictureurl: avatar } = infos
    Object.assign(record, { siteurl, fullname, sitename, avatar })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSettingsHelper: SettingsHelper
  }
}
