/*
 * Drives the app through two walks over a feedback: a student answers and submits one, then opens
 * a second one for its captcha, and a teacher reads the responses. The steps build on each other,
 * since each acts on the screen that the step before has left. Waiting for a text before a stop
 * makes sure that the screen has got that far.
 */
import type { Tour } from '#tour'

/**
 * Repeats the key of the first walk below, so the two strings have to change together.
 */
export const oddly = ['answering a feedback']

export default {
  async 'answering a feedback'(app) {
    await app.signIn('student')
    await app.openActivity('How was the field trip?')
    await app.see('Mode')
    await app.stop('overview')
    await app.click('Preview')
    await app.see(/This is a preview/)
    await app.stop('preview')
    await app.back()

    await app.click('Answer the questions')
    // The answer 12 is refused as out of range, which keeps the walk on this page. The same field
    // then gets 3.5 before the second "Next page".
    await app.fill(/How many hours/, '12')
    await app.click('Next page')
    await app.see(/out of range/)
    await app.stop('errors')
    await app.page.getByRole('radio', { name: 'Yes' }).check()
    await app.page.getByRole('checkbox', { name: 'Newts' }).check()
    await app.fill(/How many hours/, '3.5')
    await app.click('Next page')
    await app.select(/Where did you sample/, 'Reeds')
    await app.stop('dependent items')
    await app.click('Next page')
    await app.page.getByRole('radio', { name: '(3) Good' }).check()
    await app.stop('last page')
    await app.click('Submit your answers')
    await app.see(/Thank you!/)
    await app.stop('completed')
    await app.click('Submitted answers')
    await app.see(/Average: 3\.42/)
    await app.stop('submitted answers')

    await app.back()
    await app.click('Suggestion box')
    await app.click('Answer the questions')
    await app.click('Get another CAPTCHA')
    await app.stop('captcha')
  },

  async 'reading the responses to a feedback'(app) {
    await app.signIn('teacher')
    await app.openActivity('How was the field trip?')
    await app.see('Completion message')
    await app.stop('teacher overview')
    await app.click('Show non-respondents')
    await app.see('Started')
    await app.stop('non-respondents')
    await app.back()
    await app.click('Analysis')
    await app.select('Visible groups', 'Pond team')
    // This average belongs to the chosen group, so waiting for it keeps the stop from coming
    // before the figures have changed.
    await app.see(/Average: 3\.00/)
    await app.stop('analysis')
    await app.page.getByText('Average: 3.00').scrollIntoViewIfNeeded()
    await app.stop('analysis further down')
    await app.click(/Submitted answers/)
    await app.see('Named responses (2)')
    await app.stop('respondents')
    // Takes the first list item that contains a user picture and passes over items without one.
    await app.page
      .locator('ion-item', { has: app.page.locator('.qx-user-avatar') })
      .first()
      .click()
    await app.see('A dragonfly larva')
    await app.stop('response')
  },
} satisfies Tour
