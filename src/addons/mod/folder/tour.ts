/*
 * Downloads a folder from its row, then restarts offline and opens it down to a file in a
 * subfolder.
 */
import type { Tour } from '#tour'

export default {
  async 'a folder downloaded from its row, after a restart without a connection'(app) {
    await app.signIn('student')
    await app.openCourse()
    await app.click('2. Genes')
    const row = app.page.locator('.qxa-mod_folder-handler')
    await row.getByLabel('Download').click()
    // The download has to end before the connection goes, so this waits until neither label is
    // left.
    await row.getByLabel(/Download|Loading/).waitFor({ state: 'detached' })

    await app.goOffline()
    await app.start()
    await app.openCourse()
    await app.click('2. Genes', 'Worksheets')
    await app.stop('top-level')
    await app.click('Genes')
    await app.stop('subfolder')
    await app.click('Answers')
    await app.see('Sheets 1 & 2 #new.pdf')
  },
} satisfies Tour
