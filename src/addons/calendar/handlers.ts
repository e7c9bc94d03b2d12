/*
 * Leads the user to the calendar in two ways: through an entry in the side menu and through a
 * click on a reminder. Both end at the state 'site.calendar', but the reminder goes by way of
 * 'redirect' with a site id, as its event may belong to another account than the open one.
 */
import { calendarOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import type { NotificationClick } from '@/core/background/notifications/local-notifications'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'

export class CalendarHandlers {
  constructor(private readonly qx: Services) {}

  readonly sideMenuNav: SideMenuHandler = {
    isEnabled: () => this.qx.$qxaCalendar.isAvailable(),
    getController: () => (entry) => {
      entry.icon = calendarOutline
      entry.title = 'qxa.calendar.calendarevents'
      entry.state = 'site.calendar'
      entry.class = 'qxa-calendar-handler'
    },
  }

  /** Opens the event of a clicked reminder, in its own site. */
  async openReminder({ eventid, siteid }: NotificationClick): Promise<void> {
    if (!eventid) return
    await this.qx.$qxApp.ready()
    // Asks about the reminder's own site, which need not be the current one.
    if (await this.qx.$qxaCalendar.isDisabled(siteid)) return
    await this.qx.$qxNavigation.go('redirect', {
      siteid,
      state: 'site.calendar',
      params: { eventid },
    })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCalendarHandlers: CalendarHandlers
  }
}
