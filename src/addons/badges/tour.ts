/*
 * Walks from the student's menu to the profile's badge list and one badge, with a stop at each.
 */
import type { Tour } from '#tour'

export default {
  async 'the badges on a profile'(app) {
    await app.signIn('student')
    await app.menu('Maya Lindqvist')
    await app.click('Badges')
    await app.stop('list')
    await app.click('Microscope licence')
    await app.see('Introduction to Biology')
    await app.stop('badge')
  },
} satisfies Tour
