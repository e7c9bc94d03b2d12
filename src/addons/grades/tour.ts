/*
 * Walks through the grade screens, first as a student, then as a teacher. Each step starts from
 * the screen the one before has left, so their order matters.
 */
import type { Tour } from '#tour'

/**
 * Repeats the first tour's key word for word; a renamed tour needs both changed.
 */
export const oddly = ['the grades of all courses, of one course and of one item']

export default {
  async 'the grades of all courses, of one course and of one item'(app) {
    await app.signIn('student')
    await app.menu('Grades')
    await app.stop('all courses')
    await app.click('Europe after 1789', 'Source analysis')
    await app.stop('item')

    await app.openCourseOption('Grades')
    await app.see('Course total')
    await app.stop('table')
  },

  async "a teacher looks at a student's grades"(app) {
    await app.signIn('teacher')
    await app.openCourseOption('Participants')
    await app.click('Oliver Grant')
    await app.stop('profile of a student')
    await app.click('Grades')
    await app.see('12.50')
    await app.stop('table of a student')
  },
} satisfies Tour
