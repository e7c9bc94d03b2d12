/*
 * Two walks through pages as a student: a plain one with its info menu, and one with formulas, a
 * section to unfold and an embedded video. Each waits for a text or element before it stops, so
 * that the content is there.
 */
import type { Tour } from '#tour'

export default {
  async 'reading a page'(app) {
    await app.signIn('student')
    await app.openActivity('Using the microscope')
    await app.see('In five steps')
    await app.stop('page')
    await app.click('Info')
    await app.stop('menu')
  },

  async 'a page with formulas, a plot and embedded material'(app) {
    await app.signIn('student')
    await app.openActivity('How fast do they multiply?')
    await app.see('Counting sheet.pdf')
    await app.stop('formulas')
    await app.click(/^How long is/)
    await app.see(/nearly four doublings/)
    await app.click('method')
    // The video lies in a frame's own document, which a search of the page does not reach.
    await app.page.frameLocator('iframe[title=Paramecia]').locator('video').waitFor()
    await app.stop('embedded')
  },
} satisfies Tour
