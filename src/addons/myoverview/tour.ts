/*
 * Walks through the dashboard as a student, once with courses and once without, and marks views on
 * the way with named stops. The order of steps counts: the course options are cancelled before a
 * period is chosen, and the timeline is opened before its order is changed.
 */
import type { Tour } from '#tour'

export default {
  async 'the courses and the timeline of a student'(app) {
    await app.signIn('student')
    await app.see('Introduction to Biology')
    await app.stop('courses')
    await app.click('Course options')
    await app.stop('course options')
    await app.click('Cancel')
    await app.select('Courses to show', 'Past')
    await app.see('Chemistry in the Kitchen')
    await app.stop('past courses')
    await app.select('Courses to show', 'In progress')
    await app.click('Show as a list')
    await app.stop('course list')

    await app.click('Timeline')
    await app.see('Recently overdue')
    await app.stop('timeline by dates')
    await app.select('Order of the timeline', 'Sort by courses')
    await app.see('Nothing is due')
    await app.stop('timeline by courses')
    await app.click('Read: Dialogue that moves')
    await app.see('Cut the greetings')
  },

  async 'a user without courses'(app) {
    // Has to happen before the sign-in, so that the student's courses are already gone when the
    // dashboard first reads them.
    for (const course of app.site.state.courses) course.members = []
    await app.signIn('student')
    await app.see('No courses in progress')
    await app.stop('no courses')
    await app.click('Timeline')
    await app.see('Nothing is due')
    await app.stop('no events')
  },
} satisfies Tour
