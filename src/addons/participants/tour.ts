/*
 * Takes a student to the participants of one course and stops there.
 */
import type { Tour } from '#tour'

export default {
  async 'the people of a large course'(app) {
    await app.signIn('student')
    await app.openCourseOption('Participants', 'Europe after 1789')
    await app.stop('list')
  },
} satisfies Tour
