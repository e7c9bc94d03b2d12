import { setTimeout as delay } from 'node:timers/promises'
import type { Benchmarks } from '#bench'

export default {
  'the start of a lesson that is not downloaded yet': {
    limit: 9,
    unit: 'round trips',
    async measure(bench) {
      const app = await bench.openApp(400)
      await app.signIn()
      await app.openActivity('From gene to protein')
      await app.find('Start lesson')
      let answered = 0
      let roundTrips = 0
      // A request that comes after an answer may have needed it, and so counts as one more round trip.
      app.site.intercept = async ({ called }) => {
        if (!called) return {}
        const trip = answered + 1
        roundTrips = Math.max(roundTrips, trip)
        await delay(500)
        answered = trip
        return {}
      }
      await app.click('Start lesson')
      await app.find('Begin')
      return roundTrips
    },
  },
} satisfies Benchmarks
