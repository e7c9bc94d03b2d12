/*
 * Counts the calls to the site while a teacher works with an assignment of 300 submissions, so
 * that a request per student shows up as a broken limit. Both benchmarks prepare the same course
 * through `openCourse` and subtract the calls made before the step they measure.
 */
import type { Bench, Benchmarks } from '#bench'

/**
 * The first is compared with a course's `id`, the second with an assignment's `cmid`.
 */
const [biology, drawing] = [2, 115]

/** Opens the course of a teacher in whose assignment 300 students have submitted and been graded. */
async function openCourse(bench: Bench) {
  const app = await bench.openApp()
  const { users, courses, assignments } = app.site.state
  const [maya, amara] = ['student', 'teacher'].map((name) =>
    users.find(({ username }) => username === name)!,
  )
  const course = courses.find(({ id }) => id === biology)
  const assign = assignments.find(({ cmid }) => cmid === drawing)
  // Ids run from 1000 to 1299. The first benchmark waits for `Student 1299`, so the two must
  // change together.
  for (let id = 1000; id < 1300; id++) {
    users.push({
      ...maya,
      id,
      username: `student${id}`,
      firstname: 'Student',
      lastname: `${id}`,
    })
    course?.members.push({ userid: id, role: 'student', lastaccess: 0 })
    const handedIn = { id: id * 10, userid: id, groupid: 0, attemptnumber: 0, text: '<p>Done</p>' }
    assign?.submissions.push({ ...handedIn, status: 'submitted', timemodified: 1_700_000_000 })
    if (assign) assign.grades[id] = { grade: 5, grader: amara.id, time: 1_700_000_100, comment: '' }
  }
  await app.signIn('teacher')
  await app.openCourse()
  await app.click('All sections')
  await app.find('Draw what you see')
  // Counts names such as `mod_assign_get_submissions`. A request without `called` becomes an empty
  // string and is left out.
  const count = () => app.site.requests.filter(({ called = '' }) => /^[a-z]+_/.test(called)).length
  return { app, count }
}

export default {
  'a teacher opens an assignment of 300 submissions, and then their list': {
    limit: 40,
    unit: 'calls',
    async measure(bench) {
      const { app, count } = await openCourse(bench)
      const before = count()
      await app.click('Draw what you see', 'Submitted')
      await app.see('Student 1299')
      return count() - before
    },
  },
  'the menu of an assignment of 300 submissions': {
    limit: 10,
    unit: 'calls',
    async measure(bench) {
      const { app, count } = await openCourse(bench)
      await app.click('Draw what you see')
      await app.find('Submitted')
      // Taken once the page shows its content, so only the calls of the menu count.
      const before = count()
      await app.click('Info')
      await app.see(/Last modified/)
      return count() - before
    },
  },
} satisfies Benchmarks
