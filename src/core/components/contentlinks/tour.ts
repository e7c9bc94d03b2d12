/*
 * Signs in as two users, so that a launched profile link leads to the choice of an account.
 */
import type { Tour } from '#tour'

export default {
  async 'choosing the account for a link'(app) {
    await app.signIn('student')
    await app.menu('Change site')
    await app.click('Add a site')
    await app.signIn('teacher')
    await app.menu('Change site')
    await app.find('Add a site')

    const link = `${app.site.url}/user/profile.php?id=5`
    // Encoded as a whole, the link keeps its own query apart.
    await app.page.evaluate(`handleOpenURL('variruzududa://link=${encodeURIComponent(link)}')`)
    await app.see('/user/profile.php')
    await app.stop('choose account')
  },
} satisfies Tour
