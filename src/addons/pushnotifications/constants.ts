/** The component of the local notifications made from foreground pushes. */
export const qxaPushNotificationsComponent = 'qxaPushNotifications'
export const qxaPushNotificationsBadgeStore = 'qxa_pushnotifications_badge'
