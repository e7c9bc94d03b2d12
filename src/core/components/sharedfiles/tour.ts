/*
 * Walks through receiving a shared file as an iPhone would. The same script, evaluated in the page
 * three times, puts a file into the inbox folder and raises a resume event: with one account and
 * an empty list, with the file's name already taken, and with a second account signed in. Each
 * step builds on the files and accounts that the steps before it left.
 */
import type { Tour } from '#tour'

const iPhone = 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 Mobile'

/** Runs in the page: does what iOS does on "Open in". */
const shareFile = `new Promise((done, failed) =>
  webkitRequestFileSystem(PERSISTENT, 0, ({ root }) =>
    root.getDirectory('Inbox', { create: true }, (inbox) =>
      inbox.getFile('Field notes.txt', { create: true }, done, failed), failed), failed),
).then(() => document.dispatchEvent(new Event('resume')))`

export default {
  async 'receiving and picking a shared file on iOS'(app) {
    // An init script runs before the page's own scripts on each load, so platform checks made at
    // startup already see the iPhone.
    await app.page.addInitScript(
      (value) => Object.defineProperty(navigator, 'userAgent', { value }),
      iPhone,
    )
    await app.signIn('student')
    await app.menu('Settings')
    await app.click('Shared files')
    await app.stop('empty')
    await app.page.evaluate(shareFile)
    await app.click('OK')
    await app.stop('list')
    await app.page.evaluate(shareFile)
    await app.find('Rename')
    await app.stop('rename or replace')
    await app.click('Rename', 'OK')

    await app.menu('My files')
    await app.click(/^Private files/, 'Upload a file', 'Shared files')
    await app.stop('picker')
    await app.click('Field notes.txt', 'OK')

    await app.menu('Change site')
    await app.click(/^Add/)
    await app.signIn('teacher')
    await app.menu('Settings')
    await app.page.evaluate(shareFile)
    await app.see('Choose an account')
    await app.stop('choose account')
  },
} satisfies Tour
