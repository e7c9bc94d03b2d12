/*
 * Plays a student who downloads four resources from their rows in the course, restarts without a
 * connection and opens each of them. The order matters: all downloads must be over before the
 * connection goes, since later steps have only the copies to show.
 */
import type { Tour } from '#tour'

const resources = {
  document: 'Course handbook',
  image: 'A leaf, close up',
  video: 'A paramecium swims',
  site: 'Key to pond animals',
}

export default {
  async 'resources downloaded from their rows, after a restart without a connection'(app) {
    await app.signIn('student')
    await app.openCourse()
    await app.click('All sections')
    for (const name of Object.values(resources)) {
      const row = app.page.locator('.qxa-mod_resource-handler', { hasText: name })
      await row.getByLabel('Download').click()
      // The label may change from "Download" to "Loading" meanwhile. Matching both makes the wait
      // last until neither is left.
      await row.getByLabel(/Download|Loading/).waitFor({ state: 'detached' })
    }
    await app.stop('rows')

    await app.goOffline()
    await app.start()
    await app.openCourse()
    await app.click('All sections', resources.document)
    await app.stop('document')
    // Waiting starts before the click, or a page that opens quickly could be missed.
    await Promise.all([app.page.context().waitForEvent('page'), app.click('Open the file')])
    await app.page.bringToFront()
    for (const stop of ['image', 'video', 'site'] as const) {
      await app.back()
      await app.click(resources[stop])
      await app.stop(stop)
    }
    // The key was downloaded, but never opened before.
    const frame = app.packagePage
    await frame.getByText('Look here').click()
    await frame.getByText('it will be a frog').waitFor()
    await frame.getByText('Back to the key').click()
    await frame.getByText('test yourself').click()
    await frame.getByText('Which animal breathes through its skin?').waitFor()
  },
} satisfies Tour
