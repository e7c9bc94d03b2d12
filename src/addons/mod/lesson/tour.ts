/*
 * Walks through the lesson screens as a user would, with a named stop at each screen of interest.
 * The first tour plays a lesson and loses the connection midway, the second enters a timed lesson
 * by password and reviews it, and the third reads a student's retake as a teacher. Steps depend on
 * the ones before them, since each click expects the screen that the last one opened.
 */
import type { Tour } from '#tour'

export default {
  async 'playing a lesson, and finishing it offline'(app) {
    await app.signIn('student')
    await app.openActivity('From gene to protein')
    await app.stop('start')
    await app.click('Start lesson')
    await app.see('Remind me of DNA')
    await app.stop('content')
    await app.click('Begin', 'At a ribosome', 'Submit')
    await app.stop('feedback')
    // Takes the same question again after the feedback on the first answer, then goes on to the
    // next one.
    await app.click('Try again', 'In the nucleus', 'Submit', 'Continue', 'Adenine')
    await app.stop('choices')
    await app.click('Lesson menu')
    await app.stop('menu')
    await app.click('Translation', 'OK')
    await app.see('Next')
    // From here to the end of the lesson the app has to manage without the site, matching and
    // essay questions included.
    await app.goOffline()
    await app.click('Next')
    await app.fill('Your answer', 'the ribosome')
    await app.click('Submit', 'Continue')
    await app.select('mRNA', 'Carries the message')
    await app.select('tRNA', 'Brings amino acids')
    await app.select('rRNA', 'Forms the ribosome')
    await app.stop('matching')
    await app.click('Submit', 'Continue', 'False', 'Submit', 'Continue')
    await app.fill('Your answer', 'The original stays safe.')
    await app.stop('essay')
    await app.click('Submit', 'Continue')
    await app.stop('end')
    await app.back()
    // Nothing could be sent while offline, so the lesson's first screen has to report the waiting
    // retake.
    await app.see(/has offline data/)
    await app.stop('waiting')
  },

  async 'a timed lesson with a password'(app) {
    await app.signIn('student')
    await app.openActivity('Microscope licence')
    await app.stop('password')
    await app.fill('Lesson password', 'lens&light')
    await app.click('Continue', 'Start lesson', 'I am ready', 'True')
    await app.stop('timed')
    await app.click('Submit', 'Continue')
    await app.fill('Your answer', '400')
    await app.click('Submit', 'Continue', 'Review lesson')
    await app.stop('review')
  },

  async 'reading the reports of a lesson'(app) {
    await app.signIn('teacher')
    await app.openActivity('From gene to protein')
    await app.click('Reports')
    await app.stop('reports')
    await app.select('Visible groups', 'Pond team')
    await app.stop('group')
    // Not by his name alone: his picture has that, too, and opens the profile.
    await app.page.locator('.qx-cover-button', { hasText: 'Oliver Grant' }).click()
    await app.see('Raw grade')
    await app.stop('retake')
  },
} satisfies Tour
