/*
 * Signs in as a student and stops at the open menu, then at the Library page.
 */
import type { Tour } from '#tour'

export default {
  async 'the menu and an embedded page'(app) {
    await app.signIn('student')
    await app.showMenu()
    await app.stop('menu')
    await app.menu('Library')
    await app.stop('embedded page')
  },
} satisfies Tour
