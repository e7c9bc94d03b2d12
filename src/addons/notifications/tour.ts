/*
 * Two walks through the notification screens as a student, with a named stop at each state worth
 * showing. The first pages through the list, follows a notification and ends with an empty list;
 * the second goes through the preferences, the devices and the processors.
 */
import type { Tour } from '#tour'

export default {
  async 'reading notifications and following one'(app) {
    await app.signIn('student')
    await app.see('Dashboard')
    await app.showMenu()
    await app.stop('unread in the menu')
    await app.menu(/^Notifications/)
    await app.see('Microscope practical')
    await app.stop('list')
    await app.click('View')
    await app.see('Field notebook')
    await app.back()
    await app.see('has been graded')
    // Scrolling to the button is enough to load the older page, so it is not clicked.
    await app.page.getByRole('button', { name: 'Load more' }).scrollIntoViewIfNeeded()
    await app.see('Welcome to the new school year')
    await app.stop('older')
    // Emptied on the site only, so the screen keeps its list until the refresh.
    app.site.state.notifications = []
    await app.click('Refresh')
    await app.see('There are no notifications.')
    await app.stop('empty')
  },

  async 'notification preferences and devices'(app) {
    await app.signIn('student')
    await app.menu('Settings')
    await app.click('Notification preferences')
    await app.see('Subscribed forum posts')
    await app.stop('preferences')
    await app.click(/You are configuring/)
    await app.see('iPad')
    await app.stop('devices')
    await app.back()
    await app.click('Info')
    await app.stop('processors')
    await app.click('Email', 'Disable notifications')
    await app.see('Disabled')
    await app.stop('all disabled')
  },
} satisfies Tour
