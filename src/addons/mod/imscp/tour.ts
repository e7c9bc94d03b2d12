/*
 * Reads a content package twice as the same student: first online, page by page with Next, then
 * after a restart without a connection. The second pass opens the activity again and jumps through
 * the table of contents, so it needs the pages kept on the device.
 */
import type { Tour } from '#tour'

export default {
  async 'reading a content package, also after a restart without a connection'(app) {
    const seeInFrame = (text: string) => app.packagePage.getByText(text).waitFor()

    await app.signIn('student')
    await app.openActivity('Ecology reader')
    await seeInFrame('Nobody lives alone')
    await app.click('Next')
    await seeInFrame('Draw the arrows')
    await app.click('Next')
    await seeInFrame('It all begins with light')

    await app.goOffline()
    await app.start()
    await app.openActivity('Ecology reader')
    await seeInFrame('Nobody lives alone')
    await app.stop('first-item-offline')
    await app.click('Table of contents')
    await app.stop('contents')
    await app.click('The 10% rule')
    await seeInFrame('only one heron')
  },
} satisfies Tour
