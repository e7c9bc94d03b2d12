import { median, type Benchmarks } from '#bench'

const courseCount = 200

/** Counts the answers from the response cache that hold the whole list of courses. */
const countReads = `
  const { get } = IDBObjectStore.prototype
  window.listReads = 0
  IDBObjectStore.prototype.get = function (...params) {
    const request = get.apply(this, params)
    request.addEventListener('success', () => {
      if (request.result?.data?.length === ${courseCount}) window.listReads++
    })
    return request
  }`

/** Notes when the first card of a course has been painted, in milliseconds since the navigation. */
const noteFirstCourse = `
  window.firstCourse = new Promise((resolve) => {
    const look = () => {
      const isThere = document.querySelector('nav.menu') && document.querySelector('article h2')
      if (!isThere) return requestAnimationFrame(look)
      requestAnimationFrame(() => resolve(performance.now()))
    }
    look()
  })`

export default {
  'from the navigation to the courses, in a plain browser with everything cached': {
    limit: 350,
    unit: 'ms',
    async measure(bench) {
      const app = await bench.openAppOnDisk()
      await app.signIn()
      await app.find('Introduction to Biology')
      // Waits until the service worker has all files, as `goOffline` does.
      await app.goOffline()
      await app.goOnline()
      await app.page.addInitScript(noteFirstCourse)
      const figures: number[] = []
      for (let start = 0; start < 15; start++) {
        await app.page.reload({ waitUntil: 'commit' })
        figures.push(await app.page.evaluate<number>('window.firstCourse'))
      }
      return median(figures)
    },
  },
  'a dashboard of 200 courses, and the way back to it': {
    // One read for the list, one for the way back, and one for the options when the site's features change.
    limit: 5,
    unit: 'reads of the list',
    async measure(bench) {
      const app = await bench.openApp()
      const { courses } = app.site.state
      const [, biology] = courses
      courses.splice(2)
      while (courses.length <= courseCount) {
        const id = 1000 + courses.length
        courses.push({
          ...biology,
          id,
          shortname: `C${id}`,
          fullname: `Course ${id}`,
          sections: [],
        })
      }
      await app.page.addInitScript(countReads)
      await app.signIn()
      await app.find('Course 1002')
      await app.start()
      await app.page.getByLabel('Course options').first().waitFor()
      await app.page
        .locator('.qx-course-list-progress ion-spinner')
        .first()
        .waitFor({ state: 'detached' })
      const count = () => app.page.evaluate<number>('window.listReads')
      const atStart = await count()
      await app.click('Introduction to Biology')
      await app.find('Course handbook')
      const before = await count()
      await app.back()
      await app.find('Introduction to Biology')
      return atStart + (await count()) - before
    },
  },
} satisfies Benchmarks
