import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  findPushRegistry,
  findUnreadCounters,
  onPushReceived,
  type PushData,
  type UnreadCount,
} from '@/core/background/pushes'
import { qxCoreCronDesktopMinInterval, type PeriodicTask } from '@/core/background/schedule'
import type { EventMap } from '@/core/events'
import type { SideMenuEntry } from './delegate'

/** The events whose payload may name a site. */
type SiteEvent = {
  [E in keyof EventMap]: EventMap[E] extends { siteid?: string } ? E : never
}[keyof EventMap]

interface UnreadSource {
  /** The name of the counter, such as "qxaMessages". */
  addon: string
  count(siteId: string): Promise<UnreadCount>
  /** Each asks for a recount, unless it names another site. */
  events: SiteEvent[]
  /** Whether a push is about this add-on's items. */
  isOwnPush(data: PushData): boolean
}

/**
 * Keeps an unread count of the current site up to date: on a menu entry, in the sites list and on the
 * application's icon. Returns the entry's cleanup function.
 */
export function showUnreadBadge(qx: Services, entry: SideMenuEntry, source: UnreadSource) {
  const siteId = qx.$qxSite.getId() ?? ''
  const latest = new Latest()

  async function count() {
    const isLatest = latest.begin()
    const unread = await source.count(siteId)
    if (!isLatest()) return
    entry.badge = parseInt(String(unread), 10) > 0 ? unread : ''
    entry.loading = false
    await findUnreadCounters(qx)?.updateAddonCounter(siteId, source.addon, unread)
  }
  const recount = () => void count().catch(ignore('update the unread counters'))

  const observers = source.events.map((event) =>
    qx.$qxEvents.on(event, ({ siteid }) => {
      if (!siteid || siteid === siteId) recount()
    }),
  )
  const stopPushes = onPushReceived(qx, `${source.addon}:sidemenu`, (data) => {
    if (source.isOwnPush(data) && data.site === siteId) recount()
  })
  findPushRegistry(qx)?.registerCounterHandler(source.addon)
  entry.loading = true
  recount()

  return () => {
    for (const observer of observers) observer.off()
    stopPushes()
  }
}

/** Milliseconds between two checks where pushes bring the news. */
const checkInterval = 600000

interface UnreadCheck {
  /** Tells the badge and the open list to read again. Called only for the current site. */
  announce(siteId?: string): void
  /** Calls `checkNewNotifications`, which does nothing outside the desktop program. */
  checkNewItems(siteId?: string): Promise<void>
  /** Whether the current site can count without sending the items themselves. */
  hasCountFunction(): boolean
}

/** The periodic task behind an unread badge. It does not wait for the check, and never fails. */
export function unreadCheckTask(qx: Services, check: UnreadCheck): PeriodicTask {
  return {
    execute(siteId) {
      if (qx.$qxSitesManager.isCurrentSite(siteId)) check.announce(siteId)
      check.checkNewItems(siteId).catch(ignore('check for new items'))
    },
    getInterval: () => (qx.$qxApp.isDesktop() ? qxCoreCronDesktopMinInterval : checkInterval),
    isSync: () => qx.$qxApp.isDesktop() || !check.hasCountFunction(),
    canManualSync: () => true,
  }
}
