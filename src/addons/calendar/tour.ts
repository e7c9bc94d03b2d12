import type { Tour } from '#tour'

export default {
  async 'coming events and their reminders'(app) {
    await app.signIn('student')
    await app.menu('Calendar events')
    await app.see('Open evening')
    await app.stop('events')
    await app.click('Microscope practical')
    await app.see('sharp pencil')
    await app.stop('event')
    await app.backToList()
    await app.click('Filter')
    await app.stop('course filter')
    await app.click('Europe after 1789')
    await app.stop('filtered')
    await app.page.evaluate(() => (location.hash = '#/site/calendar-settings'))
    await app.select('Default notification time', '30 minutes')
    await app.stop('settings')
  },
} satisfies Tour
