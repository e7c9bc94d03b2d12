import { setTimeout as delay } from 'node:timers/promises'
import type { Benchmarks } from '#bench'

const listFunction = 'core_message_get_messages'
const [maya, oliver] = [3, 5]

export default {
  'the conversation list': {
    limit: 4,
    unit: 'round trips',
    async measure(bench) {
      const app = await bench.openApp(400)
      await app.signIn()
      await app.find('Introduction to Biology')
      let answered = 0
      let roundTrips = 0
      // A request that is sent after an answer may have waited for it, and so counts as one more round trip.
      app.site.intercept = async ({ called = '' }) => {
        if (![listFunction, 'core_user_get_users_by_field'].includes(called)) return {}
        const trip = answered + 1
        roundTrips = Math.max(roundTrips, trip)
        await delay(500)
        answered = trip
        return {}
      }
      await app.menu('Messages')
      await app.find('Amara Osei')
      return roundTrips
    },
  },
  'older messages after ten pages': {
    limit: 12,
    unit: 'requests',
    async measure(bench) {
      const app = await bench.openApp(400)
      app.site.state.messages = Array.from({ length: 700 }, (_, id) => ({
        id: id + 1,
        useridfrom: id % 3 ? oliver : maya,
        useridto: id % 3 ? maya : oliver,
        text: `Message ${id + 1}`,
        timecreated: 1_700_000_000 + id,
        timeread: 1_700_000_000 + id,
      }))
      await app.signIn()
      await app.menu('Messages')
      await app.click('Oliver Grant')

      /** The requests until the next page is shown. */
      async function loadPrevious(page: number): Promise<number> {
        const count = () => app.site.requests.filter(({ called }) => called === listFunction).length
        const before = count()
        await app.click('Load previous messages')
        await app.page
          .locator('.qxa-message')
          .nth(50 * page - 1)
          .waitFor({ state: 'attached' })
        return count() - before
      }

      for (let page = 2; page <= 10; page++) await loadPrevious(page)
      // The lower count, since a poll for new messages may fall into the other.
      return Math.min(await loadPrevious(11), await loadPrevious(12))
    },
  },
} satisfies Benchmarks
