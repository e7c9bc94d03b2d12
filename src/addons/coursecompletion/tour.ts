/*
 * Shows a student's report for a course in progress, then completes a second course and waits for
 * its new status.
 */
import type { Tour } from '#tour'

export default {
  async 'progress in one course, and completing another'(app) {
    await app.signIn('student')
    await app.openCourseOption('Course completion')
    await app.see('In progress')
    await app.stop('in progress')

    await app.openCourseOption('Course completion', 'Creative Writing')
    await app.click('Complete course')
    await app.find('Completed')
    await app.stop('completed')
  },
} satisfies Tour
