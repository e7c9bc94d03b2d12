/*
 * Drives the app through the course screen in three scripted tours, each keyed by a title. A tour
 * signs in, moves on by clicking visible texts, and names a stop at each state it reaches; the
 * order of the steps matters, as each starts from the screen that the last one left.
 */
import type { Tour } from '#tour'

const history = 'Europe after 1789'

export const oddly = ['reading a course']

export default {
  async 'reading a course'(app) {
    await app.signIn('student')
    await app.openCourse()
    await app.stop('sections')
    await app.click('1. Cells')
    await app.stop('section')
    await app.backToList()
    await app.click('4. Exam')
    await app.stop('restricted section')
    await app.backToList()
    await app.click('3. Ecosystems')
    await app.stop('activities')
    await app.click('Review a poster')
    await app.see('We are working on supporting the Workshop activity.')
    await app.stop('unsupported module')
  },

  async 'a teacher sees what is hidden, and what the site has switched off'(app) {
    // Switches page modules off for the site, which is why "Using the microscope" leads to the
    // notice of a disabled activity below.
    app.site.state.settings.config.tool_mobile_disabledfeatures = '$qxCourseDelegate_qxaModPage'
    await app.signIn('teacher')
    await app.openCourse()
    await app.click('4. Exam')
    await app.see('Hidden from students')
    await app.stop('hidden module')
    await app.backToList()
    await app.click('All sections')
    await app.stop('all sections')
    await app.click('Using the microscope')
    await app.see('Your organisation has disabled this activity in the mobile app.')
    await app.stop('disabled module')
  },

  async 'downloading a section and reading it offline'(app) {
    await app.signIn('student')
    await app.openCourse(history)
    await app.click('Info', 'Enable download sections')
    await app.stop('download mode')

    // Holds requests back so that the row can be seen while it is downloading; `clearFaults` lets
    // the download go on.
    app.site.faults.push({ on: 'index.html', hold: true, every: 2 })
    const row = app.page.locator('ion-item', { hasText: 'Reading sources' })
    await row.getByLabel('Download').click()
    // Matches "1 / 3" but not "0 / 3", so this waits until at least one module is done.
    await app.see(/^[1-9] \/ \d$/)
    await app.stop('downloading', { loading: true })
    app.site.clearFaults()
    await row.getByLabel('Download').waitFor({ state: 'detached' })

    await app.goOffline()
    // Started again without a connection, the app has to show the page from what was downloaded.
    await app.start()
    await app.openCourse(history)
    await app.click('Reading sources', 'How to read an old map')
    await app.see('Begin at the edges')
    await app.stop('page offline')
  },
} satisfies Tour
