/*
 * Walks a signed-in student through the course lists and through an enrolment with a key, finding
 * things by their visible labels and making named stops on the way.
 */
import type { Tour } from '#tour'

export default {
  async 'the course lists'(app) {
    await app.signIn('student')
    await app.menu('Site home')
    await app.click('My courses')
    await app.stop('my courses')
    // The next label is looked for on the site home, so the walk returns there after each list.
    await app.back()
    await app.click('Available courses')
    await app.stop('available courses')
    await app.back()
    await app.click('Course categories')
    await app.stop('categories')
    await app.click('Open to everybody')
    await app.stop('category')
    await app.click('How to Study Well')
    await app.stop('preview as a guest')
    await app.click('Contents')
    await app.find('All sections')
  },

  async 'searching, and enrolling with a key'(app) {
    await app.signIn('student')
    await app.click('Search courses')
    await app.fill('Search', 'astrology')
    await app.press('Enter')
    await app.stop('nothing found')
    await app.fill('Search', 'statistics')
    await app.press('Enter')
    await app.stop('search results')
    await app.click('Statistics with Real Data')
    await app.stop('preview')
    // The second label answers the confirmation that comes before the key is asked for.
    await app.click('Enrol me', 'OK')
    await app.fill('Enrolment key', 'data')
    await app.stop('enrolment key')
    await app.press('Enter')
    // Waits for the opened course, so that the last stop does not come too early.
    await app.find('Participants')
    await app.stop('enrolled')
  },
} satisfies Tour
