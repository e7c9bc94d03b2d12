import { setTimeout as delay } from 'node:timers/promises'
import { compareFigures, type Bench, type Benchmarks } from '#bench'

/** Counts the consecutive round trips to the site from the press of the button to the first question. */
async function countRoundTrips(bench: Bench, allowofflineattempts: number): Promise<number> {
  const app = await bench.openApp(400)
  const [{ settings }] = app.site.state.quizzes
  settings.allowofflineattempts = allowofflineattempts
  await app.signIn()
  await app.openCourse()
  await app.click('1. Cells', 'Parts of a cell')
  await app.find('Attempt quiz now')
  let answered = 0
  let roundTrips = 0
  // A request that comes after an answer may have needed it, and so counts as one more round trip.
  app.site.intercept = async ({ called = '' }) => {
    if (!called.startsWith('mod_quiz_')) return {}
    const trip = answered + 1
    if (called === 'mod_quiz_get_attempt_data') roundTrips = trip
    await delay(500)
    answered = Math.max(answered, trip)
    return {}
  }
  await app.click('Attempt quiz now')
  await app.find('The mitochondrion')
  return roundTrips
}

export default {
  'the first question of a new attempt': {
    limit: 4,
    unit: 'round trips',
    measure: (bench) => countRoundTrips(bench, 0),
  },
  'the first question of a new attempt for offline use': {
    limit: 4,
    unit: 'round trips',
    measure: (bench) => countRoundTrips(bench, 1),
  },
  'a quiz page of 50 questions': {
    limit: 10,
    unit: 'times a page of 5',
    async measure(bench) {
      const app = await bench.openApp(400)
      const [small, large] = [1, 6].map((id) => app.site.state.quizzes[id - 1])
      const five = small.pages.flat().slice(0, 5)
      small.pages = [five]
      large.pages = [Array.from({ length: 10 }, () => five).flat()]

      /** Milliseconds from the change of address to the frame after the one that has every question. */
      async function open({ id, pages }: typeof small): Promise<number> {
        const time = await app.page.evaluate<number>(`(async () => {
          const frame = () => new Promise(requestAnimationFrame)
          const count = () => document.querySelectorAll('.qx-question-container:has(input)').length
          const start = performance.now()
          location.hash = '/site/mod_quiz-player?courseid=2&quizid=${id}'
          while (count() < ${pages[0].length}) await frame()
          await frame()
          return performance.now() - start
        })()`)
        await app.back()
        await app.page.locator('.qxa-quiz-card').first().waitFor({ state: 'detached' })
        return time
      }

      await app.signIn()
      await open(small)
      await open(large)
      return compareFigures(
        () => open(large),
        () => open(small),
      )
    },
  },
} satisfies Benchmarks
