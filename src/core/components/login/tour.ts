/*
 * Scripts three walks through the login screens, each a function that drives the app it receives
 * and finds its way by the texts on screen. The awaited steps run strictly in order, since each
 * acts on the screen that the one before leaves.
 */
import type { Tour } from '#tour'

export default {
  async 'finding a site and signing up'(app) {
    await app.start()
    await app.find('Site address')
    await app.stop('address')
    await app.click('Help')
    await app.stop('help')
    await app.click('Close')

    // The .example domain is reserved, so no real site can answer.
    await app.fill('Site address', 'nowhere.example')
    await app.press('Enter')
    await app.see("Still can't connect?")
    await app.stop('site not found')
    await app.click('Close')

    await app.fill('Site address', app.site.url)
    await app.press('Enter')
    await app.find('Username')
    await app.stop('credentials')

    await app.click('Create new account')
    await app.find('Create my new account')
    await app.stop('sign-up')
    await app.click('Create my new account')
    await app.see('Username required')
    await app.stop('sign-up with errors')
  },

  async 'the site policy and the list of accounts'(app) {
    await app.signIn('leila')
    await app.find('I understand and agree')
    await app.stop('site policy')
    await app.click('I understand and agree')

    await app.menu('Change site')
    await app.find('Add a site')
    await app.stop('accounts')
    await app.click('Edit', /^Delete/)
    await app.stop('deleting an account')
  },

  async 'signing in again when the token has expired'(app) {
    await app.signIn('student')
    await app.menu('Change site')
    // Has to follow the sign-in, which needs a working token, and precede the click that runs into
    // the expired one.
    app.site.expireTokens()
    app.expectError(/403.*pluginfile/)
    await app.click('Maya Lindqvist')
    await app.see('you have to reconnect')
    await app.stop('reconnect')
  },
} satisfies Tour
