import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreSecondsDay, qxCoreSecondsHour, qxCoreSecondsMinute } from '@/core/constants'
import type { Site } from '@/core/sites/site'
import { siteTime, toDeviceDate } from '@/core/sites/time'
import { qxToLocaleString } from '@/core/ui/filters'
import { allPromises } from '@/core/util/promises'
import {
  defaultReminder,
  noReminder,
  qxaCalendarComponent,
  qxaCalendarDaysInterval,
  qxaCalendarDefaultNotifTime,
  qxaCalendarDefaultNotifTimeSetting,
  qxaCalendarEventsStore,
  siteCourseId,
} from './constants'
import courseIcon from './img/courseevent.svg'
import groupIcon from './img/groupevent.svg'
import siteIcon from './img/siteevent.svg'
import userIcon from './img/userevent.svg'
import type { CalendarEvent } from './wire'

/** The site's record, plus the reminder time once the user has chosen one. */
export interface StoredEvent extends CalendarEvent {
  notificationtime?: number
  /** Set on the last known record of an event that the site no longer has. Never stored. */
  isGone?: boolean
}

/** What screens show beside the site's record. Never stored. */
export interface EventDisplay {
  icon: string
  /** Only for events of an activity. */
  moduleicon?: string
}

const eventsFunction = 'core_calendar_get_calendar_events'
const cachePrefix = 'qxaCalendar:events:'

const eventIcons = new Map([
  ['course', courseIcon],
  ['group', groupIcon],
  ['site', siteIcon],
  ['user', userIcon],
])

/** The user's calendar events and their reminders. The current site counts when none is named. */
export class Calendar {
  constructor(private readonly qx: Services) {}

  isAvailable(): boolean {
    return this.qx.$qxSite.wsAvailable(eventsFunction)
  }

  isDisabledInSite(site?: Site): boolean {
    return (site ?? this.qx.$qxSite).isFeatureDisabled('$qxSideMenuDelegate_qxaCalendar')
  }

  async isDisabled(siteId?: string): Promise<boolean> {
    return this.isDisabledInSite(await this.#site(siteId))
  }

  /**
   * The events of a window of `daysInterval` days, which starts `daysToStart` days after `since`, by default
   * now. `refresh` reads the user's groups anew.
   */
  async getEvents(
    daysToStart = 0,
    daysInterval = qxaCalendarDaysInterval,
    refresh = false,
    siteId?: string,
    since?: number,
  ): Promise<CalendarEvent[]> {
    const site = await this.#site(siteId)
    const from = (since ?? siteTime(this.qx, site)) + daysToStart * qxCoreSecondsDay
    const end = from + daysInterval * qxCoreSecondsDay
    // Starts an hour early, to leave no gap: the window before may come from the cache, and so end earlier.
    const start = daysToStart ? from - qxCoreSecondsHour : from
    const courses = await this.qx.$qxCourses.getUserCourses(false, site.getId())
    const courseIds = [...courses.map(({ id }) => id), siteCourseId]
    const groups = await this.qx.$qxGroups.getUserGroups(courseIds, refresh, site.getId())
    const groupIds = groups.map(({ id }) => id)
    const { events } = await site.read(
      eventsFunction,
      {
        'options[userevents]': 1,
        'options[siteevents]': 1,
        'options[timestart]': start,
        'options[timeend]': end,
        ...numbered('events[courseids]', courseIds),
        ...numbered('events[groupids]', groupIds),
      },
      {
        // The time bounds change every second, so a cached answer can only be found by its key.
        cacheKey: `${cachePrefix}${daysToStart}:${daysInterval}`,
        getCacheUsingCacheKey: true,
        uniqueCacheKey: true,
      },
    )
    if (!site.isAnswering()) return this.#asKnown(site, events)
    this.#storeEvents(site, events).catch(ignore('store calendar events'))
    this.#followMissing(site, events, start, end).catch(ignore('look for cancelled events'))
    return events
  }

  /** Falls back to the stored copy when the site is silent, fails, or no longer returns the event. */
  async getEvent(id: number, refresh = false): Promise<StoredEvent> {
    const site = await this.#site()
    const reading = site.inTime(this.#readEvent(site, id, refresh))
    const found = await reading.catch(ignore('read the calendar event'))
    if (!found?.length) {
      const stored = await this.getEventFromLocalDb(id, site.getId())
      if (!found || !refresh || !site.isAnswering()) return stored
      await this.#forget(site, id)
      await site.noteChange('qxaCalendar')
      return { ...stored, isGone: true }
    }
    if (!site.isAnswering()) return (await this.#asKnown(site, found))[0]
    if (refresh) this.#follow(site, found[0]).catch(ignore('follow the calendar event'))
    return found[0]
  }

  async invalidateEventsList(): Promise<void> {
    await allPromises([
      this.qx.$qxCourses.invalidateUserCourses(),
      this.qx.$qxSite.invalidateWsCacheForKeyStartingWith(cachePrefix),
    ])
  }

  async getEventFromLocalDb(id: number, siteId?: string): Promise<StoredEvent> {
    const site = await this.#site(siteId)
    return site.getDb().get<StoredEvent>(qxaCalendarEventsStore, id)
  }

  async getAllEventsFromLocalDb(siteId?: string): Promise<StoredEvent[]> {
    const site = await this.#site(siteId)
    return site.getDb().getAll<StoredEvent>(qxaCalendarEventsStore)
  }

  async storeEventInLocalDb(event: StoredEvent, siteId?: string): Promise<void> {
    const site = await this.#site(siteId)
    await site.getDb().insert(qxaCalendarEventsStore, event)
  }

  formatEventData({ eventtype, modulename }: CalendarEvent): EventDisplay {
    const icon = this.getEventIcon(eventtype)
    if (icon) return { icon }
    const moduleicon = this.qx.$qxCourse.getModuleIconSrc(modulename ?? '')
    return { icon: moduleicon, moduleicon }
  }

  /** Empty for the event types of activities. */
  getEventIcon(type: string): string {
    return eventIcons.get(type) ?? ''
  }

  getDefaultNotificationTime(siteId?: string): Promise<number> {
    return this.qx.$qxConfig.get(this.#settingName(siteId), qxaCalendarDefaultNotifTime)
  }

  setDefaultNotificationTime(time: number, siteId?: string): Promise<void> {
    return this.qx.$qxConfig.set(this.#settingName(siteId), time)
  }

  /** What the user has chosen for the event; `defaultReminder` when nothing. Never rejects. */
  async getEventNotificationTimeOption(id: number, siteId?: string): Promise<number> {
    const stored = await this.#site(siteId)
      .then((site) => site.getDb().find<StoredEvent>(qxaCalendarEventsStore, id))
      .catch(ignore('read a stored event'))
    return stored?.notificationtime ?? defaultReminder
  }

  /** Like `getEventNotificationTimeOption`, but in minutes, with the account's default filled in. */
  async getEventNotificationTime(id: number, siteId?: string): Promise<number> {
    return this.#toMinutes(await this.getEventNotificationTimeOption(id, siteId), siteId)
  }

  /** Stores the user's choice for an event of the current site, and schedules its reminder. */
  async updateNotificationTime(event: CalendarEvent, time: number): Promise<void> {
    const site = await this.#site()
    const choose = (known: StoredEvent = event) => ({ ...known, notificationtime: time })
    // Changes the stored event, which may have been moved since the screen has read it.
    const stored = await site.getDb().modify(qxaCalendarEventsStore, event.id, choose)
    await this.scheduleEventNotification(stored ?? event, time, site.getId())
  }

  /** An event that is under way gets its reminder at once, unless that has been shown already. */
  async scheduleEventNotification(
    event: CalendarEvent,
    time: number,
    siteId = this.qx.$qxSite.getId(),
  ): Promise<void> {
    const { $qxLocalNotifications: notifications } = this.qx
    if (!notifications.isAvailable()) return
    if (!siteId) return Promise.reject()
    const [minutes, site] = await Promise.all([this.#toMinutes(time, siteId), this.#site(siteId)])
    const hasEnded = event.timestart + event.timeduration <= siteTime(this.qx, site)
    // An event that was moved into the past may still have a reminder for its old time.
    if (minutes === noReminder || hasEnded) {
      return notifications.cancel(event.id, qxaCalendarComponent, siteId)
    }
    const reminder = {
      id: event.id,
      title: await this.qx.$qxText.formatText(event.name, true, true),
      text: qxToLocaleString(event.timestart),
      at: toDeviceDate(this.qx, event.timestart - minutes * qxCoreSecondsMinute, site),
      data: { eventid: event.id, siteid: siteId },
    }
    await notifications.schedule(reminder, qxaCalendarComponent, siteId)
  }

  async scheduleEventsNotifications(
    events: CalendarEvent[],
    siteId = this.qx.$qxSite.getId(),
  ): Promise<void> {
    if (!this.qx.$qxLocalNotifications.isAvailable()) return
    const schedule = async (event: CalendarEvent) => {
      const time = await this.getEventNotificationTimeOption(event.id, siteId)
      await this.scheduleEventNotification(event, time, siteId)
    }
    await Promise.all(events.map(schedule))
  }

  /** Schedules the coming window of every account. One that fails does not stop the others. */
  async scheduleAllSitesEventsNotifications(): Promise<void> {
    if (!this.qx.$qxLocalNotifications.isAvailable()) return
    // Accounts that are logged out get no reminders: the logout has removed them.
    const siteIds = await this.qx.$qxSitesManager.getSignedInIds()
    await allPromises(siteIds.map((siteId) => this.scheduleSiteEventsNotifications(siteId)))
  }

  async scheduleSiteEventsNotifications(siteId: string): Promise<void> {
    if (!this.qx.$qxLocalNotifications.isAvailable() || (await this.isDisabled(siteId))) return
    const events = await this.getEvents(0, qxaCalendarDaysInterval, false, siteId)
    await this.scheduleEventsNotifications(events, siteId)
  }

  /** Replaces the events of an old answer with the stored ones, which a newer answer may have moved. */
  async #asKnown(site: Site, events: CalendarEvent[]): Promise<CalendarEvent[]> {
    const stored = await this.getAllEventsFromLocalDb(site.getId()).catch(
      ignore('read the stored events'),
    )
    const known = new Map(stored?.map((event) => [event.id, event]))
    return events.map((event) => known.get(event.id) ?? event)
  }

  /** Replaces each record atomically, so that a reminder chosen meanwhile is kept. */
  async #storeEvents(site: Site, events: CalendarEvent[]) {
    const store = (event: CalendarEvent) =>
      site.getDb().modify<StoredEvent>(qxaCalendarEventsStore, event.id, (stored) => {
        const notificationtime = stored?.notificationtime
        return notificationtime === undefined ? event : { ...event, notificationtime }
      })
    await Promise.all(events.map(store))
  }

  /**
   * Moves or cancels the reminders of events that a window no longer lists. Asks the site for each of them:
   * a cached answer is for a window that ended earlier, so it may lack an event that has not changed.
   */
  async #followMissing(site: Site, listed: CalendarEvent[], start: number, end: number) {
    const listedIds = new Set(listed.map(({ id }) => id))
    const stored = await this.getAllEventsFromLocalDb(site.getId())
    const missing = stored.filter(
      ({ id, timestart }) => timestart > start && timestart < end && !listedIds.has(id),
    )
    for (const { id } of missing) {
      const [event] = await this.#readEvent(site, id, true)
      if (event) {
        await this.#follow(site, event)
      } else {
        await this.#forget(site, id)
      }
    }
  }

  /** Removes an event that was cancelled or deleted, and its reminder. */
  async #forget(site: Site, id: number) {
    await this.qx.$qxLocalNotifications.cancel(id, qxaCalendarComponent, site.getId())
    await site.getDb().remove(qxaCalendarEventsStore, id)
  }

  /** Stores an event that may have been moved, and moves its reminder. */
  async #follow(site: Site, event: CalendarEvent) {
    const stored = await site.getDb().find<StoredEvent>(qxaCalendarEventsStore, event.id)
    const hasChanged = stored?.timestart !== event.timestart || stored.name !== event.name
    // Cached lists have the event at its old time, and would move the reminder back.
    if (stored && hasChanged) await site.noteChange('qxaCalendar')
    await this.#storeEvents(site, [event])
    await this.scheduleEventsNotifications([event], site.getId())
  }

  async #readEvent(site: Site, id: number, refresh: boolean): Promise<CalendarEvent[]> {
    const { events } = await site.read(
      eventsFunction,
      { 'options[userevents]': 0, 'options[siteevents]': 0, 'events[eventids][0]': id },
      { cacheKey: `${cachePrefix}${id}`, getFromCache: !refresh },
    )
    return events
  }

  async #toMinutes(time: number, siteId?: string): Promise<number> {
    return time === defaultReminder ? this.getDefaultNotificationTime(siteId) : time
  }

  #settingName(siteId = this.qx.$qxSite.getId()): string {
    return `${qxaCalendarDefaultNotifTimeSetting}#${siteId}`
  }

  #site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}

/** Flat parameters such as "events[courseids][0]". */
function numbered(name: string, ids: number[]): Record<string, number> {
  return Object.fromEntries(ids.map((id, index) => [`${name}[${index}]`, id]))
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCalendar: Calendar
  }
}
