import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { PushData, UnreadCount, UnreadCounters } from '@/core/background/notifications/pushes'
import { qxCoreSettingsNotificationSound } from '@/core/settings'
import type { Site } from '@/core/sites/site'
import { limitTo, promiseFails } from '@/core/util/promises'
import { isTrueOrOne } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import { addCounts, BadgeRecords, siteTotal, toWholeNumber } from './badges'
import { qxaPushNotificationsComponent } from './constants'
import { getPushPlugin, type Push } from './plugin'
import type { DeviceRegistration } from './wire'

const neededFunctions = [
  'core_user_add_user_device',
  'message_airnotifier_is_system_configured',
  'message_airnotifier_are_notification_preferences_configured',
]

/** Registers the device for pushes, dispatches those that arrive, and keeps the unread counters. */
export class PushNotifications implements UnreadCounters {
  readonly #badges: BadgeRecords
  /** Updates one total at a time: of two overlapping updates, the later could miss the other's count. */
  readonly #inTurn = limitTo(1)
  #pushId: string | undefined

  constructor(private readonly qx: Services) {
    this.#badges = new BadgeRecords(qx)
  }

  getPushId(): string | undefined {
    return this.#pushId
  }

  isPluginEnabled(): boolean {
    return neededFunctions.every((name) => this.qx.$qxSite.wsAvailable(name))
  }

  /** Gets a push token from the platform, and tells the current site. */
  async registerDevice(): Promise<unknown> {
    const plugin = getPushPlugin(this.qx)
    const sound = !!(await this.qx.$qxConfig.get(qxCoreSettingsNotificationSound, true))
    await plugin.initialize({
      android: { senderID: this.qx.qxCoreConfigConstants.gcmpn, sound },
      ios: { alert: true, badge: true, sound },
    })
    plugin.onNotification((push) => this.onMessageReceived(push))
    plugin.onError(ignore('receive a push'))
    this.#pushId = await plugin.register()
    return this.registerDeviceOnKelvra()
  }

  /** Tells the site the phone's push token. Rejects, without a reason, if site, phone or token is missing. */
  async registerDeviceOnKelvra(): Promise<unknown> {
    const { $qxApp: app, $qxSite: site, qxCoreConfigConstants: configuration } = this.qx
    const device = app.getDevice()
    if (!site.isLoggedIn() || !this.#pushId || !device) return Promise.reject()
    const { name = '', model, platform, version, uuid } = device
    const registration: DeviceRegistration = {
      appid: configuration.app_id,
      name,
      model,
      platform,
      version,
      pushid: this.#pushId,
      uuid,
    }
    return site.write('core_user_add_user_device', registration)
  }

  async unregisterDeviceOnKelvra(site?: Site): Promise<void> {
    const device = this.qx.$qxApp.getDevice()
    if (!site || !device) return Promise.reject()
    const removal = { appid: this.qx.qxCoreConfigConstants.app_id, uuid: device.uuid }
    const { removed } = await site.write('core_user_remove_user_device', removal)
    if (!removed) return Promise.reject()
  }

  onMessageReceived(push: Push) {
    this.#dispatch(push).catch(ignore('handle a push'))
  }

  notificationClicked(data: PushData) {
    void this.qx.$qxApp.ready().then(() => this.qx.$qxPushNotificationsDelegate.clicked(data))
  }

  /** Stores an add-on's count and updates the totals. Only registered counters count. */
  async updateAddonCounter(
    siteId: string | undefined,
    addon: string,
    count: UnreadCount,
  ): Promise<UnreadCount> {
    if (!this.qx.$qxPushNotificationsDelegate.isCounterHandlerRegistered(addon)) return 0
    const id = siteId || this.qx.$qxSite.getId() || ''
    await this.#badges.set(id, addon, count)
    await this.updateSiteCounter(id)
    return count
  }

  async updateSiteCounter(siteId: string): Promise<UnreadCount> {
    const total = await this.#inTurn(async () => {
      const addons = Object.keys(this.qx.$qxPushNotificationsDelegate.getCounterHandlers())
      const sum = addCounts(await Promise.all(addons.map((name) => this.#badges.get(siteId, name))))
      await this.#badges.set(siteId, siteTotal, sum)
      return sum
    })
    await this.updateAppCounter()
    return total
  }

  /** Puts the sum of all sites on the application's icon; rejects where there is no such badge. */
  updateAppCounter(): Promise<number> {
    return this.#inTurn(async () => {
      const siteIds = await this.qx.$qxSitesManager.getSitesIds()
      const total = toWholeNumber(addCounts(await this.#badges.listTotals(siteIds)))
      await getPushPlugin(this.qx).setBadgeNumber(total)
      return total
    })
  }

  cleanSiteCounters(siteId: string): Promise<void> {
    return this.#badges.removeSite(siteId).finally(() => {
      this.updateAppCounter().catch(ignore('update the application badge'))
    })
  }

  getSiteCounter(siteId: string): Promise<UnreadCount> {
    return this.#badges.get(siteId, siteTotal)
  }

  async #dispatch(push: Push): Promise<void> {
    const data = { ...push.additionalData, title: push.title, message: push.message }
    if (data.site && (await promiseFails(this.qx.$qxSitesManager.getSite(data.site)))) return
    if (!isTrueOrOne(data.foreground)) return this.notificationClicked(data)
    this.#showLocally(data).catch(ignore('show a push'))
    await this.qx.$qxApp.ready()
    this.qx.$qxPushNotificationsDelegate.received(data)
  }

  /** The system does not show a push that arrives in the foreground. */
  async #showLocally({ notif, site, ...push }: PushData): Promise<void> {
    const { $qxLocalNotifications: notifications, $qxText: texts } = this.qx
    if (!notifications.isAvailable()) return
    const plain = (text?: string) =>
      texts.formatText(text, true, true).catch(ignore('format a push notification', () => text))
    const [title, text] = await Promise.all([plain(push.title), plain(push.message)])
    const notification = { id: 1, at: new Date(deviceTime()), title, text, data: { notif, site } }
    await notifications.schedule(notification, qxaPushNotificationsComponent, site ?? '')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaPushNotifications: PushNotifications
  }
}
