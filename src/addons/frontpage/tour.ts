/*
 * Opens the site home from the menu and stops once its content shows.
 */
import type { Tour } from '#tour'

export default {
  async 'the site home'(app) {
    await app.signIn('student')
    await app.menu('Site home')
    await app.see('Opening hours')
    await app.stop('site home')
  },
} satisfies Tour
