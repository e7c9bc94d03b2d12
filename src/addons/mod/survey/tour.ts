/*
 * Walks a student through one survey, with stops along the way: the form is filled in, submitted
 * offline by keyboard, and left waiting. Back online, the activity is opened again and has to show
 * the survey as completed.
 */
import type { Tour } from '#tour'

/**
 * In the order of the fields: the first rating answers number 1.
 */
const ratings = ['Often', 'Sometimes', 'Almost always', 'Often', 'Seldom', 'Often']

export default {
  async 'answering a survey'(app) {
    await app.signIn('student')
    await app.openActivity('About your learning')
    await app.see('Relevance')
    await app.stop('questions')

    for (const [index, rating] of ratings.entries()) {
      const question = new RegExp(`^${index + 1}\\. `)
      // A narrow screen has a menu for each question; a wide one has a table with a row of radio
      // buttons.
      if (!app.isWide) await app.select(question, rating)
      else await app.page.getByRole('row', { name: question }).getByLabel(rating).check()
    }
    await app.select(/How long/, '2 to 5 minutes')
    await app.fill(/anything else/, 'More field trips, please.')
    await app.stop('filled in')

    await app.goOffline()
    await app.keyboard.activate(/^Submit/)
    // A second Enter would count as a double press, which dialogs ignore.
    await app.keyboard.activate(/^OK/, 'Space')
    await app.see(/has offline data/)
    await app.keyboard.expectFocus(/^About your learning/)
    await app.stop('waiting')
    await app.goOnline()
    await app.back()
    await app.click('About your learning')
    await app.see('You have completed this survey.')
    await app.stop('done')
  },
} satisfies Tour
