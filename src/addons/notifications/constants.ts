/** Notifications in one page. */
export const qxaNotificationsListLimit = 20
export const qxaNotificationsPriority = 800
export const qxaNotificationsPreferencesPriority = 500
export const qxaNotificationsReadChangedEvent = 'qxa-notifications_read_changed'
export const qxaNotificationsReadCronEvent = 'qxa-notifications_read_cron'
/** The component of the local notifications that replace pushes on the desktop. */
export const qxaNotificationsPushSimulationComponent = 'qxaNotificationsPushSimulation'

declare module '@/core/events' {
  interface EventMap {
    [qxaNotificationsReadChangedEvent]: { siteid?: string }
    /** A scheduled run has no `siteid`, and means the current site. */
    [qxaNotificationsReadCronEvent]: { siteid?: string }
  }
}
