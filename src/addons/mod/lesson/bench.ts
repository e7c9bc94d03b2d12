import type { Benchmarks } from '#bench'

export default {
  'the start of a lesson that is not downloaded yet': {
    limit: 2,
    unit: 'reads of the access information',
    async measure(bench) {
      const app = await bench.openApp(400)
      await app.signIn()
      await app.openActivity('From gene to protein')
      await app.find('Start lesson')
      app.site.requests.length = 0
      await app.click('Start lesson')
      await app.find('Begin')
      return app.site.requests.filter(({ called = '' }) => called.endsWith('access_information'))
        .length
    },
  },
} satisfies Benchmarks
