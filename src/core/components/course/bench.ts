/*
 * Compares how long the app takes to show the first rows of a course with 600 modules and of one
 * with 30. Both courses are added to the site's state before sign-in and visited once before the
 * comparison, so a first visit does not count.
 */
import { compareFigures, type Benchmarks } from '#bench'

const modulesPerSection = 15

export default {
  'the first rows of a cached course of 600 modules': {
    limit: 2,
    unit: 'times a course of 30',
    async measure(bench) {
      const app = await bench.openApp(400)
      const { courses, modules } = app.site.state

      function addCourse(id: number, size: number) {
        // A size of 600 gives 40 sections and 30 gives 2; other sizes must also be multiples of
        // 15, or the last modules find no section.
        const sections = Array.from({ length: size / modulesPerSection }, (_, index) => ({
          id: id * 100 + index,
          name: `Week ${index + 1}`,
          summary: '<p>What we do this week.</p>',
        }))
        courses.push({ ...courses[1], id, sections })
        for (let index = 0; index < size; index++) {
          const section = sections[Math.floor(index / modulesPerSection)].id
          const instance = id * 1000 + index
          const details = {
            modname: 'page',
            name: `Reading ${index}`,
            completion: 'manual',
          } as const
          modules.push({ id: instance, instance, course: id, section, ...details })
        }
      }

      /** Milliseconds from the change of address to the frame after the one that has the first rows. */
      async function open(courseId: number): Promise<number> {
        // Runs inside the page, so the clock does not include the round trip to the test process.
        const time = await app.page.evaluate<number>(`(async () => {
          const frame = () => new Promise(requestAnimationFrame)
          const start = performance.now()
          location.hash = '/site/qx_course-section?cid=${courseId}'
          while (!document.querySelector('#qx-course-module-${courseId * 1000 + 10}')) await frame()
          await frame()
          return performance.now() - start
        })()`)
        await app.back()
        // Without this wait, opening the same course again could find the old rows and stop the
        // clock at once.
        await app.page.locator('.qx-course-modules').first().waitFor({ state: 'detached' })
        return time
      }

      addCourse(90, 30)
      addCourse(91, 600)
      await app.signIn()
      await open(90)
      await open(91)
      return compareFigures(
        () => open(91),
        () => open(90),
      )
    },
  },
} satisfies Benchmarks
