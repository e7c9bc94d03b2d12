import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import type { StoredEvent } from './calendar'
import { defaultReminder, qxaCalendarDefaultNotifTime, qxaCalendarEventsStore } from './constants'

/** Earlier versions stored the default reminder time with events. These have to follow the user's setting. */
export async function migrateSite(qx: Services, site: Site): Promise<void> {
  if (!qx.$qxLocalNotifications.isAvailable()) return
  await site
    .getDb()
    .changeAll<StoredEvent>(
      qxaCalendarEventsStore,
      ['notificationtime', '=', qxaCalendarDefaultNotifTime],
      (event) => ({ ...event, notificationtime: defaultReminder }),
    )
}
