import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import { copy } from '@/core/util/records'
import { isNewItem, noItem, type ReceivedItem, type TimeUnit } from './notifications/new-items'

export const qxCoreEmulatorLastReceivedNotificationStore = 'qx_emulator_last_received_notification'

interface NotificationText {
  title: string
  text: string
}

/**
 * Tells which system the desktop program runs on (none in a plain browser), and replaces push
 * notifications there by polling for new items.
 */
export class EmulatorHelper {
  constructor(private readonly qx: Services) {}

  isLinux(): boolean {
    return this.#platform.startsWith('linux')
  }

  isMac(): boolean {
    return this.#platform.startsWith('darwin')
  }

  isWindows(): boolean {
    return this.#platform.startsWith('win')
  }

  /**
   * Raises a system notification for a component's newest unread item, on one site or on all.
   * `fetchFn` answers newest first, and records the newest with `storeLastReceivedNotification`.
   */
  async checkNewNotifications<Item extends ReceivedItem>(
    component: string,
    fetchFn: (siteId: string) => Promise<Item[]>,
    getDataFn: (item: Item) => NotificationText | Promise<NotificationText>,
    siteId?: string,
    timeUnit: TimeUnit = 'seconds',
  ): Promise<void> {
    const { $qxApp: app, $qxClock: clock, $qxLocalNotifications: notifications } = this.qx
    if (!app.isDesktop() || !notifications.isAvailable()) return
    if (!app.isOnline()) {
      this.qx.$qxLog.getInstance('$qxEmulatorHelper').debug('Cannot check for new items offline.')
      return Promise.reject()
    }
    const check = async (site: string) => {
      if ((await this.qx.$qxSitesManager.getSite(site)).isLoggedOut()) return
      // Read first: the fetch overwrites the record.
      const last = await this.getLastReceivedNotification(component, site)
      const [newest] = await fetchFn(site)
      const now = siteTime(this.qx, await this.qx.$qxSitesManager.getSite(site)) * 1000
      if (!last || !newest || !isNewItem(newest, last, now, timeUnit)) return
      const { title, text } = await getDataFn(newest)
      const data = { notif: newest, site }
      notifications
        .schedule({ id: 1, at: new Date(clock.now()), title, text, data }, component, site)
        .catch(ignore('notify of a new item'))
    }
    const siteIds = siteId ? [siteId] : await this.qx.$qxSitesManager.getSignedInIds()
    await Promise.all(siteIds.map(check))
  }

  /** False when nothing is recorded, or the record cannot be read. */
  async getLastReceivedNotification(
    component: string,
    siteId?: string,
  ): Promise<ReceivedItem | false> {
    const record = await this.qx.$qxSitesManager
      .getSiteDb(siteId)
      .then((db) => db.find<ReceivedItem>(qxCoreEmulatorLastReceivedNotificationStore, component))
      .catch(ignore('read the last received item'))
    return record ?? false
  }

  /** Records the newest item; without one, the next item will count as new. */
  async storeLastReceivedNotification(
    component: string,
    item: ReceivedItem | undefined,
    siteId?: string,
  ): Promise<void> {
    const record = { ...copy(item ?? noItem), component }
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId)
    await database.insert(qxCoreEmulatorLastReceivedNotificationStore, record)
  }

  get #platform(): string {
    return this.qx.$qxHost.facts?.platform ?? ''
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorHelper: EmulatorHelper
  }
}
