/*
 * Reads, counts and marks a site's notifications through its web service functions. Both lists and
 * the fallback count go through getNotifications, which formats the records, starts the look-up of
 * the senders' pictures and, on the desktop, records the newest unread one. The lists share one
 * cache key and the preferences have another, which the invalidate methods use. Marking a
 * notification does not call them, so that is left to the caller. The class itself keeps no
 * notifications.
 */
import { shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { UnreadCount } from '@/core/background/notifications/pushes'
import type { OutputPreferences } from '@/core/components/settings/wire'
import type { Site } from '@/core/sites/site'
import { siteTime } from '@/core/sites/time'
import { qxaNotificationsListLimit, qxaNotificationsPushSimulationComponent } from './constants'
import { courseIdOf, formatNotification, type SiteNotification } from './format'
import type { NotificationRecord } from './wire'

const listFunction = 'core_message_get_messages'
const countFunction = 'message_popup_get_unread_popup_notification_count'
const preferencesFunction = 'core_message_get_user_notification_preferences'

/** One key for every page of both lists, since marking a notification read shifts them all. */
const listCacheKey = 'qxaNotifications:list'
const preferencesCacheKey = 'qxaNotifications:notificationPreferences'

/**
 * The parameters of getNotifications after the first, in the same order, because both list methods
 * pass them on by position. The three booleans could change places there without a type error.
 */
type PageArguments = [
  limitFrom?: number,
  limitNumber?: number,
  toDisplay?: boolean,
  forceCache?: boolean,
  ignoreCache?: boolean,
  siteId?: string,
]

/** The notifications that a site has sent. Without a site id, operations use the current site. */
export class Notifications {
  constructor(private readonly qx: Services) {}

  /**
   * One page of notifications, newest first. The records are reactive, because their pictures arrive later.
   * `toDisplay` means that the user gets to see them, so the desktop need not announce them again.
   */
  async getNotifications(
    read: boolean,
    limitFrom = 0,
    limitNumber = 0,
    toDisplay = true,
    forceCache = false,
    ignoreCache = false,
    siteId?: string,
  ): Promise<SiteNotification[]> {
    const site = await this.#site(siteId)
    const params = {
      useridto: site.getUserId(),
      useridfrom: 0,
      type: 'notifications',
      read: Number(read),
      newestfirst: 1,
      limitfrom: limitFrom,
      limitnum: limitNumber || qxaNotificationsListLimit,
    }
    // forceCache wins over ignoreCache: with both set, only omitExpires is added, and the options
    // that pass over the cache are left out. With neither, the request has just its key.
    const { messages } = await site.read(listFunction, params, {
      cacheKey: listCacheKey,
      ...(forceCache && { omitExpires: true }),
      ...(ignoreCache && !forceCache && { getFromCache: 0, emergencyCache: 0 }),
    })
    const notifications = this.#formatNotificationsData(messages, site)
    // Only the first page of the unread list starts with the newest one, so other pages must not
    // overwrite the record. For an empty page, the value passed on is undefined.
    if (toDisplay && !read && limitFrom === 0) this.#storeLastReceived(notifications[0], site)
    return notifications
  }

  getReadNotifications(...page: PageArguments): Promise<SiteNotification[]> {
    return this.getNotifications(true, ...page)
  }

  getUnreadNotifications(...page: PageArguments): Promise<SiteNotification[]> {
    return this.getNotifications(false, ...page)
  }

  /** How many notifications are unread. A site that cannot count them gives "21+" for more than one page. */
  async getUnreadNotificationsCount(userId?: number, siteId?: string): Promise<UnreadCount> {
    const site = await this.#site(siteId)
    // The direct count neither uses a stored answer nor leaves one behind, since the number
    // changes with each notification that arrives or is read.
    return site.wsAvailable(countFunction)
      ? site.read(
          countFunction,
          { useridto: userId || site.getUserId() },
          { getFromCache: 0, emergencyCache: 0, saveToCache: 0 },
        )
      : this.#countByListing(site)
  }

  async markNotificationRead(notificationId: number, siteId?: string): Promise<unknown> {
    const site = await this.#site(siteId)
    const params = { messageid: notificationId, timeread: siteTime(this.qx, site) }
    return site.write('core_message_mark_message_read', params)
  }

  async getNotificationPreferences(siteId?: string): Promise<OutputPreferences> {
    const site = await this.#site(siteId)
    return (await site.read(preferencesFunction, {}, { cacheKey: preferencesCacheKey })).preferences
  }

  async invalidateNotificationPreferences(siteId?: string): Promise<void> {
    await (await this.#site(siteId)).invalidateWsCacheForKey(preferencesCacheKey)
  }

  async invalidateNotificationsList(siteId?: string): Promise<void> {
    await (await this.#site(siteId)).invalidateWsCacheForKey(listCacheKey)
  }

  /**
   * Answers for the current site. With useFallback, a site that can only list its notifications
   * qualifies too, because getUnreadNotificationsCount then counts by listing.
   */
  isNotificationCountEnabled(useFallback = false): boolean {
    return this.qx.$qxSite.wsAvailable(countFunction) || (useFallback && this.isPluginEnabled())
  }

  isNotificationPreferencesEnabled(): boolean {
    return this.qx.$qxSite.wsAvailable(preferencesFunction)
  }

  isPluginEnabled(): boolean {
    return this.qx.$qxSite.wsAvailable(listFunction)
  }

  /** Resolves if the site has notifications. Rejects, without a reason, if not or if it cannot be loaded. */
  async isPluginEnabledForSite(siteId?: string): Promise<void> {
    const site = await this.#site(siteId).catch(ignore('load the site'))
    if (!site?.wsAvailable(listFunction)) return Promise.reject()
  }

  /**
   * Asks for one more than a page: 21 records prove that there are more than 20, but not how many.
   * So 25 unread give "21+", and 20 give the number 20. toDisplay is off because counting shows
   * the user nothing and must not record the newest as received. Unlike the direct count, this one
   * may use the cached list.
   */
  async #countByListing(site: Site): Promise<UnreadCount> {
    const limit = qxaNotificationsListLimit
    const unread = await this.getUnreadNotifications(
      0,
      limit + 1,
      false,
      false,
      false,
      site.getId(),
    )
    return unread.length > limit ? `${unread.length}+` : unread.length
  }

  /**
   * Returns without waiting for the pictures. Each look-up sets its picture later through the
   * reactive record, so a view that shows it follows. Shallow reactivity is enough for that, as
   * only a top-level property is set. A failed look-up leaves its record without a picture and
   * does not fail the page.
   */
  #formatNotificationsData(records: NotificationRecord[], site: Site): SiteNotification[] {
    const notifications = records.map((record) => shallowReactive(formatNotification(record)))
    for (const notification of notifications) {
      if (notification.useridfrom <= 0) continue
      // A courseid such as "3&section=2" arrives here as the number 3, and a missing one as
      // undefined.
      this.qx.$qxUser
        .getProfile(notification.useridfrom, courseIdOf(notification), true, site.getId())
        .then((sender) => (notification.profileimageurlfrom = sender.profileimageurl))
        .catch(ignore('look up the sender of a notification'))
    }
    return notifications
  }

  /**
   * Not awaited, so the list neither waits for this record nor fails with it. The site's id goes
   * along because the list may belong to a site other than the current one.
   */
  #storeLastReceived(newest: SiteNotification | undefined, site: Site) {
    if (!this.qx.$qxApp.isDesktop()) return
    this.qx.$qxEmulatorHelper
      .storeLastReceivedNotification(qxaNotificationsPushSimulationComponent, newest, site.getId())
      .catch(ignore('record the last received notification'))
  }

  /**
   * Methods that take a site id settle their site here first and then keep to that object, even if
   * the current site changes meanwhile.
   */
  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaNotifications: Notifications
  }
}
