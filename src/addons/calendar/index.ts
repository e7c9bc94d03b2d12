/*
 * Connects the calendar to the rest of the program. The configure step declares the event store,
 * the migration, the screens and the menu entry, and run then attaches the listeners. Reminders
 * are scheduled at the start, from the cron job and on account events, and each of these has its
 * own catch, so that one failure does not stop the others.
 */
import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import { qxCoreEventSessionRenewed, qxCoreEventSiteAdded } from '@/core/events'
import { Calendar } from './calendar'
import { qxaCalendarComponent, qxaCalendarEventsStore, qxaCalendarPriority } from './constants'
import { CalendarHandlers } from './handlers'

/** The user's coming events, with local reminders. */
export const calendar: Module = {
  name: 'qx.addons.calendar',
  services: { $qxaCalendar: Calendar, $qxaCalendarHandlers: CalendarHandlers },
  configure(qx) {
    qx.$qxSitesFactory.registerStores([
      {
        name: qxaCalendarEventsStore,
        keyPath: 'id',
        indexes: [{ name: 'notificationtime' }],
        holdsNoWork: true,
      },
    ])
    // The import stands inside a function, so the migration's code is loaded only when the step
    // asks for it.
    qx.$qxUpdateManager.registerStep({ version: 2017, site: () => import('./migration') })
    qx.$qxNavigation.states.add(
      {
        name: 'site.calendar',
        path: '/calendar',
        openedBy: 'texts',
        params: { eventid: null },
        screen: () => import('./screens/list.vue'),
      },
      {
        name: 'site.calendar-event',
        path: '/calendar-event',
        openedBy: 'texts',
        params: { id: null },
        screen: () => import('./screens/event.vue'),
      },
      {
        name: 'site.calendar-settings',
        path: '/calendar-settings',
        openedBy: 'texts',
        screen: () => import('./screens/settings.vue'),
      },
    )
    // The handler is given as text, a service name and its member, so both must keep matching the
    // `services` above and the field in CalendarHandlers.
    qx.$qxSideMenuDelegate.registerNavHandler(
      'qxaCalendar',
      '$qxaCalendarHandlers.sideMenuNav',
      qxaCalendarPriority,
    )
  },
  run(qx) {
    qx.$qxLocalNotifications.registerClick(qxaCalendarComponent, (data) => {
      // Nobody waits for this promise, so a failure has to be caught here.
      qx.$qxaCalendarHandlers.openReminder(data).catch(ignore('open the reminder'))
    })
    qx.$qxApp
      .ready()
      .then(() => qx.$qxaCalendar.scheduleAllSitesEventsNotifications())
      .catch(ignore('schedule calendar reminders'))
    // The program may stay open for weeks, and new events need reminders, too.
    qx.$qxCronDelegate.register('qxaCalendar:reminders', {
      execute: () =>
        qx.$qxaCalendar
          .scheduleAllSitesEventsNotifications()
          .catch(ignore('schedule the reminders of every account')),
      isSync: () => false,
    })
    // An account that had to sign in again has lost its reminders, and a new one has none yet.
    for (const event of [qxCoreEventSiteAdded, qxCoreEventSessionRenewed] as const) {
      // The site id comes with the event, so only that account's reminders are scheduled and not
      // those of every account.
      qx.$qxEvents.on(event, (siteId) => {
        qx.$qxaCalendar
          .scheduleSiteEventsNotifications(siteId)
          .catch(ignore('schedule the reminders of an account'))
      })
    }
  },
}
