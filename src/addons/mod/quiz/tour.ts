/*
 * Walks through the quiz screens as a student or a teacher, with a named stop at each screen of
 * interest. Every walk signs in and opens its own activity, then clicks by visible text. The two
 * helpers cover what such clicks cannot single out: a question by its slot, and a button by its
 * exact name.
 */
import type { Tour, Visitor } from '#tour'

const card = (app: Visitor, slot: number) =>
  app.page.locator(`#qxa-mod_quiz-question-${slot}`).filter({ visible: true })

async function tap(app: Visitor, ...names: string[]) {
  // By default Playwright matches part of a name, so "Gap 1" would also find "Gap 1: xylem" once
  // that gap is filled.
  for (const name of names) await app.page.getByRole('button', { name, exact: true }).click()
}

export const oddly = ['attempting a quiz']

export default {
  async 'attempting a quiz'(app) {
    await app.signIn('student')
    // Opened by its section, as the list of sections also names the quiz, in a restriction.
    await app.openCourse()
    await app.click('1. Cells', 'Parts of a cell')
    await app.stop('index')
    await app.click('Attempt quiz now', 'The mitochondrion')
    await card(app, 2).getByRole('textbox').fill('chlorophyll')
    await app.click('A cell wall')
    await app.stop('player')
    await app.click('Open the navigation panel')
    await app.stop('navigation')
    await app.click('Question 4', 'False', 'Next', 'Next')
    await app.stop('summary')
    await app.click('Submit all and finish', 'OK')
    await app.see('Review of attempt 1')
    await app.stop('review')
    await app.click('Open the navigation panel')
    await app.stop('review navigation')
    await app.click('Show one page at a time', 'Next')
    await app.back()
    await app.see('Overall feedback')
    await app.stop('attempts')
    await app.click('Click here to see more detail')
    await app.stop('attempt')
  },

  async 'answering every kind of question offline'(app) {
    await app.signIn('student')
    await app.openActivity('The big revision')
    await app.click('Attempt quiz now')
    await app.see('Information')
    // The attempt is started while online; all answers and the submission follow offline, so the
    // walk ends at "Finished but not synchronized" and not at a review.
    await app.goOffline()
    await app.click('The nucleus', 'Chloroplasts', 'True', '64', 'Next')
    await card(app, 6).getByRole('textbox').fill('chlorophyll')
    await card(app, 8).getByRole('textbox').fill('46')
    await app.click('Next')
    await card(app, 11).getByRole('combobox').first().selectOption({ label: 'Holds the genes' })
    await app.stop('selects')
    await app.click('Next')
    // Taps work in pairs, first the item and then its place: "xylem" goes into "Gap 1".
    await tap(app, 'xylem', 'Gap 1', 'Nucleus', 'The large purple ball')
    await app.click('Next')
    // Leaving the page and returning shows that the placement was kept, since the button is now
    // named "Gap 1: xylem".
    await app.click('Previous')
    await app.page.getByRole('button', { name: 'Gap 1: xylem' }).scrollIntoViewIfNeeded()
    await app.stop('drags')
    await app.click('Next')
    await card(app, 19).getByRole('textbox').fill('Salt water draws water out of its cells.')
    await app.stop('essays')
    await app.click('Next')
    await app.stop('offline summary')
    await app.click('Submit all and finish', 'OK')
    await app.see('Finished but not synchronized')
    await app.stop('waiting')
  },

  async 'meeting access rules'(app) {
    await app.signIn('student')
    await app.openActivity('Supervised test')
    await app.stop('unsupported')
    await app.back()
    await app.click('Five-minute test', 'Attempt quiz now')
    await app.fill('Quiz password', 'membrane')
    await app.stop('preflight')
    await app.click('Send', 'Next')
    await app.see('Question 3')
    await app.stop('timed')
  },

  async 'submitting an overdue attempt'(app) {
    const { quizzes, quizAttempts } = app.site.state
    // Set before the quiz is opened, so that an attempt past its time becomes overdue and can
    // still be submitted for 3600 seconds.
    for (const { settings } of quizzes) settings.graceperiod = 3600
    await app.signIn('student')
    await app.openActivity('Five-minute test')
    await app.click('Attempt quiz now')
    await app.fill('Quiz password', 'membrane')
    await app.click('Send', 'Next')
    await app.see('Question 3')
    // Moves the start back 600 seconds. With a limit of five minutes the time ran out about 300
    // seconds ago, well within the grace period. The array was taken from the state before the
    // attempt was started, so this works only while the site keeps using that same array.
    quizAttempts[0].timestart -= 600
    await app.back()
    await app.see('Overdue')
    await app.stop('overdue')
    await app.click('Continue the last attempt')
    // An overdue attempt continues at its summary, not at a question page.
    await app.see('Summary of attempt')
    await app.stop('overdue summary')
  },

  async 'previewing a quiz'(app) {
    await app.signIn('teacher')
    await app.openActivity('Check as you go')
    await app.click('Preview quiz now', 'Next', 'Next', 'Submit all and finish', 'OK')
    await app.see('Review of preview')
    await app.back()
    await app.see('Preview quiz now')
    await app.stop('previewed')
  },
} satisfies Tour
