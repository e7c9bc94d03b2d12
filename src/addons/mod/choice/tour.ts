/*
 * Plays a student's way through several choices: answering, changing the answer offline, picking
 * several options, and opening two more choices. The steps depend on their order, since each
 * starts on the screen that the one before has left.
 */
import type { Tour } from '#tour'

export default {
  async 'answering a choice'(app) {
    await app.signIn('student')
    await app.openActivity('Your day in the laboratory')
    await app.see('Responses')
    await app.stop('open')
    await app.click('Thursday', 'Save my choice')
    await app.see('Remove my choice')
    // Going offline first makes the change to Friday wait, which the check for offline data relies
    // on.
    await app.goOffline()
    await app.click('Friday', 'Save my choice')
    await app.see(/has offline data/)
    await app.stop('waiting')
    await app.goOnline()

    await app.back()
    await app.click('What shall we revise?', 'Cell division', 'From DNA to protein')
    await app.stop('several')
    await app.click('Save my choice', 'OK')
    await app.see('Responses')
    await app.stop('answered')

    await app.back()
    await app.click('Name the class axolotl')
    await app.stop('closed')
    await app.back()
    await app.click('Our summer excursion')
    await app.stop('preview')
  },
} satisfies Tour
