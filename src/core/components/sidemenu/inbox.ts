import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  findPushRegistry,
  findUnreadCounters,
  onPushReceived,
  type PushData,
  type UnreadCount,
} from '@/core/background/notifications/pushes'
import { qxCoreCronDesktopMinInterval, type PeriodicTask } from '@/core/background/cron'
import type { EventMap } from '@/core/events'
import type { SideMenuEntry } from './delegate'

/** The events whose payload may name a site. */
type SiteEvent = {
  [E in keyof EventMap]: EventMap[E] extends { siteid?: string } ? E : never
}[keyof EventMap]

/** A list with unread items behind a menu entry: the messages, or the notifications. */
export interface Inbox {
  /** The name of the menu entry and of its counter, such as "qxaMessages". */
  addon: string
  /** The state of the list screen. */
  state: string
  /** The component of the system notifications that replace pushes on the desktop. */
  simulationComponent: string
  /** Raised when items were marked read. */
  readEvent: SiteEvent
  /** Raised by the periodic task, so that the badge and an open list read again. */
  cronEvent: SiteEvent
  isOwnPush(data: PushData): boolean
  /** Rejects when the site does not have the feature. */
  assertEnabled(siteId?: string): Promise<void>
  /** Whether unread items can be counted: by the current site or, with `useFallback`, by listing them. */
  canCount(useFallback: boolean): boolean
  /** Counts the unread items. Rejects when the site does not tell, and the badge then stays as it is. */
  count(siteId: string): Promise<UnreadCount>
  invalidateList(siteId?: string): Promise<void>
  /** Calls `checkNewNotifications`, which does nothing outside the desktop program. */
  checkNewItems(siteId?: string): Promise<void>
}

/**
 * Keeps an unread count of the current site up to date: on a menu entry, in the sites list and on the
 * application's icon. Returns the entry's cleanup function.
 */
export function showUnreadBadge(qx: Services, entry: SideMenuEntry, inbox: Inbox) {
  if (!inbox.canCount(true)) return undefined
  const siteId = qx.$qxSite.getId() ?? ''
  const latest = new Latest()

  async function count() {
    const isLatest = latest.begin()
    const unread = await inbox.count(siteId).finally(() => isLatest() && (entry.loading = false))
    if (!isLatest()) return
    entry.badge = parseInt(String(unread), 10) > 0 ? unread : ''
    await findUnreadCounters(qx)?.updateAddonCounter(siteId, inbox.addon, unread)
  }
  const recount = () => void count().catch(ignore('update the unread counters'))

  const events: SiteEvent[] = [inbox.readEvent, inbox.cronEvent]
  const observers = events.map((event) =>
    qx.$qxEvents.on(event, ({ siteid }) => {
      if (!siteid || siteid === siteId) recount()
    }),
  )
  const stopPushes = onPushReceived(qx, `${inbox.addon}:sidemenu`, (data) => {
    if (inbox.isOwnPush(data) && data.site === siteId) recount()
  })
  const update = () => void invalidateList(inbox, siteId).then(recount)
  // Counts again when the list opens: a browser gets no pushes, so new items may have come unnoticed.
  const stopOpenings = qx.$qxNavigation.on(
    'start',
    ({ state }) => state === inbox.state && update(),
  )
  findPushRegistry(qx)?.registerCounterHandler(inbox.addon)
  entry.loading = true
  update()

  return () => {
    for (const observer of observers) observer.off()
    stopPushes()
    stopOpenings()
  }
}

/** Called before each count: otherwise the badge could count an item that the cached list does not show. */
async function invalidateList(inbox: Inbox, siteId?: string): Promise<void> {
  await inbox.invalidateList(siteId).catch(ignore('invalidate the list'))
}

/** Milliseconds between two checks outside the desktop program. */
const checkInterval = 600000

/** The periodic task behind an unread badge. It does not wait for the check, and never fails. */
export function unreadCheckTask(qx: Services, inbox: Inbox): PeriodicTask {
  return {
    execute(siteid) {
      if (qx.$qxSitesManager.isCurrentSite(siteid) && inbox.canCount(true)) {
        void invalidateList(inbox, siteid).then(() =>
          qx.$qxEvents.trigger(inbox.cronEvent, { siteid }),
        )
      }
      inbox.checkNewItems(siteid).catch(ignore('check for new items'))
    },
    getInterval: () => (qx.$qxApp.isDesktop() ? qxCoreCronDesktopMinInterval : checkInterval),
    isSync: () => qx.$qxApp.isDesktop() || !inbox.canCount(false),
    canManualSync: () => true,
  }
}

/** Has a click on a push, or on the desktop's system notification, open the list of its site. */
export function openOnClick(qx: Services, inbox: Inbox) {
  async function notificationClicked(siteid?: string) {
    await qx.$qxApp.ready()
    await inbox.assertEnabled(siteid)
    const menuFeature = `$qxSideMenuDelegate_${inbox.addon}`
    if (await qx.$qxSitesManager.isFeatureDisabled(menuFeature, siteid)) return
    await invalidateList(inbox, siteid)
    await qx.$qxNavigation.go('redirect', { siteid, state: inbox.state })
  }
  const open = (siteId?: string) => void notificationClicked(siteId).catch(ignore('open the list'))

  findPushRegistry(qx)?.registerHandler(inbox.addon, (data) => {
    if (!inbox.isOwnPush(data)) return false
    open(data.site)
    return true
  })
  qx.$qxLocalNotifications.registerClick(inbox.simulationComponent, ({ siteid }) => open(siteid))
}
