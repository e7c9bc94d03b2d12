/*
 * Walks through the assignment screens twice, once as a student who hands in work and once as a
 * teacher who grades. Each step starts from the screen that the step before has left, so the order
 * matters. Both walks go offline before a save to show work that waits, and online again before
 * they move on.
 */
import type { Tour } from '#tour'

export const oddly = ['handing in']

export default {
  async 'handing in'(app) {
    await app.signIn('student')
    await app.openActivity('Draw what you see')
    await app.see('Draft (not submitted)')
    await app.stop('draft')
    await app.click('Info', 'Description')
    await app.stop('description')
    await app.back()
    await app.click('Edit submission')
    await app.fill('Online text submissions', 'Wall, membrane, nucleus, vacuole and cytoplasm.')
    await app.click('Add file')
    await app.pickFile('Labels.pdf', '%PDF-1.4')
    await app.stop('edit')
    // Has to come before the save, which would otherwise be sent at once and leave nothing to show
    // as waiting.
    await app.goOffline()
    await app.click('Save', 'OK')
    await app.see('Not sent')
    await app.stop('waiting')
    await app.goOnline()
    // Submitting must wait until the stored text and file have gone out. While content waits,
    // `AssignSync` keeps a submission for grading as well instead of sending it.
    await app.page.getByText(/has offline data/).waitFor({ state: 'hidden' })
    await app.click(/This is my own work/, 'Submit assignment', 'OK')
    await app.see('Submitted for grading')
    await app.stop('submitted')

    await app.openActivity('Lab report: osmosis')
    await app.see('Extension due date')
    await app.stop('reopened')
    await app.click('Grade')
    await app.see('Graded by')
    await app.stop('feedback')

    await app.openActivity('Species count')
    await app.see('Pond team')
    await app.stop('team')
  },

  async grading(app) {
    await app.signIn('teacher')
    await app.openActivity('Draw what you see')
    await app.see('Needs grading')
    await app.stop('summary')
    await app.click('Participants')
    await app.see('Priya Nair')
    await app.stop('list')
    await app.click('Oliver Grant')
    await app.see(/The nucleus lay/)
    await app.stop('review')
    await app.click('Grade')
    // Typed with a decimal comma, so the walk also depends on the form accepting 78,5 as a number.
    await app.fill('Grade out of 100', '78,5')
    await app.click('Edit')
    await app.fill('Feedback comments', 'Well seen. Label the vacuole too.')
    await app.stop('comment')
    await app.click('Done')
    await app.see('Not sent')
    await app.stop('points')
    // The first Done was clicked online and left the grade unsent. Going offline here makes the
    // second one store the grade, which then shows as not synced.
    await app.goOffline()
    await app.click('Done')
    await app.see('Grade not synced')
    await app.stop('grade-waiting')
    await app.goOnline()

    await app.openActivity('Species count')
    await app.click('Submitted', 'Chen Wei', 'Grade')
    await app.select('Keeping records', 'Alone')
    await app.stop('scale')
    await app.click('Done')

    await app.openActivity('Should we edit genes?')
    // This list shows a number in place of a name, so the entry is found by how its label begins.
    await app.click('Submitted', /^Participant 285/)
    await app.see(/To cure an illness/)
    await app.stop('blind')

    await app.openActivity('Present an organism')
    await app.click('Participants', 'Oliver Grant', 'Grade')
    await app.see(/Some grading methods/)
    await app.stop('rubric')
  },
} satisfies Tour
