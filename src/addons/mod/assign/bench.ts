import type { Benchmarks } from '#bench'

const [biology, drawing] = [2, 115]

export default {
  'a teacher opens an assignment of 300 submissions, and then their list': {
    // The menu's download text takes three for each student, so it must wait until the menu is opened.
    limit: 40,
    unit: 'calls',
    async measure(bench) {
      const app = await bench.openApp()
      const { users, courses, assignments } = app.site.state
      const [maya] = users.filter(({ username }) => username === 'student')
      const course = courses.find(({ id }) => id === biology)
      const assign = assignments.find(({ cmid }) => cmid === drawing)
      for (let id = 1000; id < 1300; id++) {
        users.push({
          ...maya,
          id,
          username: `student${id}`,
          firstname: 'Student',
          lastname: `${id}`,
        })
        course?.members.push({ userid: id, role: 'student', lastaccess: 0 })
        const handedIn = {
          id: id * 10,
          userid: id,
          groupid: 0,
          attemptnumber: 0,
          text: '<p>Done</p>',
        }
        assign?.submissions.push({ ...handedIn, status: 'submitted', timemodified: 1_700_000_000 })
      }
      await app.signIn('teacher')
      await app.openCourse()
      await app.click('All sections')
      await app.find('Draw what you see')

      const count = () =>
        app.site.requests.filter(({ called = '' }) => /^[a-z]+_/.test(called)).length
      const before = count()
      await app.click('Draw what you see', 'Submitted')
      await app.see('Student 1299')
      return count() - before
    },
  },
} satisfies Benchmarks
