import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import type { StoredEvent } from './calendar'
import { defaultReminder, qxaCalendarDefaultNotifTime, qxaCalendarEventsStore } from './constants'

/** Makes stored events follow the user's default reminder time. Earlier versions stored it with them. */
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
