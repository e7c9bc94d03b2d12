/*
 * Walks a student through the calendar: the list, one event, the course filter and the settings,
 * with a named stop along the way for each. The order matters, as a step starts on the screen that
 * the one before it left open.
 */
import type { Tour } from '#tour'

/** Without a notification centre, as in a plain browser, the calendar would offer no reminders. */
function installNotificationCentre() {
  const done = async () => {}
  const localNotifications = { schedule: done, cancel: done, on() {} }
  Object.assign(window, { localNotifications })
}

export default {
  async 'coming events and their reminders'(app) {
    // Must come before the sign-in: an init script runs only in pages that load after it was
    // added.
    await app.page.addInitScript(installNotificationCentre)
    await app.signIn('student')
    await app.menu('Calendar events')
    await app.see('Open evening')
    await app.stop('events')
    await app.click('Microscope practical')
    await app.see('sharp pencil')
    await app.select('Notifications', '2 hours')
    await app.stop('event')
    await app.backToList()
    await app.click('Filter')
    await app.stop('course filter')
    await app.click('Europe after 1789')
    await app.stop('filtered')
    await app.click('Info', 'Settings')
    await app.select('Default notification time', '30 minutes')
    await app.stop('settings')
  },
} satisfies Tour
