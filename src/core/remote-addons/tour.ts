import { setTimeout as wait } from 'node:timers/promises'
import type { Tour } from '#tour'

export default {
  async "the practice site's add-on"(app) {
    await app.signIn('student')
    await app.menu('Pond watch')
    await app.click(/One more: Frog/)
    await app.stop('pond watch')
  },

  async 'leaving the site reloads the page, even when that is slow'(app) {
    await app.signIn('student')
    await app.menu('Pond watch')
    // Opens a second history entry. Leaving the site then goes back in the history before it reloads.
    await app.openCourse()
    await app.showMenu()
    // The list of accounts opens while the reload is pending, and must not cancel it.
    await app.page.route(new URL('.', app.page.url()).href, async (route) => {
      await wait(1000)
      await route.continue()
    })
    await Promise.all([app.page.waitForEvent('load'), app.menu('Change site')])
    await app.see('Maya Lindqvist')
  },

  async 'a link into another account survives the reload'(app) {
    await app.signIn('student')
    await app.menu('Pond watch')
    await app.showMenu()
    await Promise.all([app.page.waitForEvent('load'), app.menu('Change site')])
    await app.click('Add a site')
    await app.signIn('teacher')
    await app.menu('Pond watch')

    const link = `${app.site.url.replace('://', '://student@')}/mod/choice/view.php?id=125`
    await app.page.evaluate(`handleOpenURL('variruzududa://link=${encodeURIComponent(link)}')`)
    await Promise.all([app.page.waitForEvent('load'), app.click('OK')])
    await app.page.waitForURL(/mod_choice/)
    await app.showMenu()
    await app.page.getByRole('navigation', { name: 'Maya Lindqvist' }).waitFor()
  },
} satisfies Tour
