/*
 * Walks through the settings as a student would and pauses at named stops. The three tours cover
 * every page, use without a connection, and use with the keyboard alone. Steps depend on the ones
 * before them, since each starts from the screen and focus that the last one left.
 */
import type { Tour } from '#tour'
import { password } from '../../../../practice-site/content/people.ts'

export default {
  async 'every page of the settings'(app) {
    await app.signIn('student')
    await app.menu('Settings')
    await app.stop('list')
    for (const page of ['General', 'Space usage', 'Synchronization', 'About']) {
      await app.click(page)
      await app.stop(page)
      await app.backToList()
    }
  },

  // Signing in comes first because it needs the site; only then is the connection cut.
  async 'synchronising, and another language, without a connection'(app) {
    await app.signIn('student')
    await app.goOffline()
    await app.menu('Settings')
    await app.click('Synchronization', /^Synchronize now/)
    await app.find('OK')
    await app.stop('synchronization offline')
    await app.click('OK')

    await app.backToList()
    await app.click('General')
    await app.select('Language', 'Deutsch')
    await app.see('Allgemein')
    await app.stop('german offline')
  },

  async 'sign-in, settings and a dialog with the keyboard alone'(app) {
    const { keyboard } = app
    await app.start()
    await app.find('Site address')
    await keyboard.type(/^Site address/, app.site.url)
    await keyboard.activate(/^Connect/)
    await app.find('Username')
    await keyboard.type(/^Username/, 'student')
    await keyboard.type(/^Password/, password)
    // Tabbing and pressing Enter are separate here so that the stop catches the button while it
    // has the focus.
    await keyboard.tabTo(/^Log in/)
    await app.stop('keyboard on the main button')
    await app.press('Enter')

    await app.find('Dashboard')
    await keyboard.expectFocus(/^Dashboard/)
    // On a wide screen the menu needs no opening.
    if (!app.isWide) await keyboard.activate(/^Toggle menu/)
    await keyboard.activate(/^Settings/)
    await app.find('Space usage')
    await keyboard.expectFocus(/^Settings/)
    await keyboard.activate(/^Synchronization/)
    await app.find('Synchronize now')
    await keyboard.activate(/Wi-Fi/, 'Space')
    await keyboard.activate(/^Synchronize now/)
    await app.see('The site has been synchronized.')
    // Focus must remain on the button after the work, or a keyboard user would lose their place.
    await keyboard.expectFocus(/^Synchronize now/)
    await app.stop('keyboard after synchronizing')

    // A narrow screen shows one page at a time, so Escape leads back to the list.
    if (!app.isWide) await app.press('Escape')
    await app.find('Space usage')
    await keyboard.activate(/^Space usage/)
    await app.find('Delete site files')
    await keyboard.activate(/^Delete site files/)
    await app.find('Cancel')
    // The dialog starts on Cancel, so a hasty Enter deletes nothing. Closing it must return the
    // focus to the button that opened it.
    await keyboard.expectFocus(/^Cancel/)
    await app.stop('keyboard in a dialog')
    await keyboard.activate(/^Cancel/)
    await app.find('Delete site files')
    await keyboard.expectFocus(/^Delete site files/)
  },
} satisfies Tour
