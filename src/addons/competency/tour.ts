/*
 * Walks through the competency screens twice, first as a student and then as a teacher who looks
 * at a student. The order of steps matters, because each click is looked up on the screen that the
 * steps before it have opened.
 */
import type { Tour } from '#tour'

export default {
  async 'a student follows her plans'(app) {
    await app.signIn('student')
    await app.menu('My learning plans')
    await app.stop('plans')
    await app.click('Second-year science')
    await app.stop('plan')
    await app.click('Using a microscope')
    await app.see('Cross-referenced competencies')
    await app.stop('competency in a plan')
    await app.click('In the laboratory')
    await app.see('Handles instruments')
    await app.stop('summary')

    await app.openCourseOption('Competencies')
    await app.see('You are proficient in 3 out of 4')
    await app.stop('course')
  },

  async 'a teacher looks at a student'(app) {
    await app.signIn('teacher')
    await app.openCourseOption('Participants')
    await app.click('Maya Lindqvist', 'Course completion')
    await app.see('In progress')
    // Returns from the completion report to the student's profile, which holds the Competencies
    // entry clicked below.
    await app.back()
    await app.stop('profile entries')
    await app.click('Competencies')
    await app.stop('course of a student')
    await app.click('Keeping field records')
    await app.see('A notebook that I would gladly show')
    await app.stop('competency in a course')
  },
} satisfies Tour
