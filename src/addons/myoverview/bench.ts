import type { Benchmarks } from '#bench'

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

export default {
  'a dashboard of 200 courses, and the way back to it': {
    // One for the list, one for the way back, and one for the options whenever the site's features change.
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
