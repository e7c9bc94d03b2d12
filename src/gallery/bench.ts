import type { Benchmark, Benchmarks } from '#bench'

/** The longest task, in which input has to wait, while a long list renders all of its rows. */
const longestTask = (group: string, button: string, row: string, count: number): Benchmark => ({
  limit: 200,
  unit: 'ms',
  async measure(bench) {
    const app = await bench.openApp()
    await app.start('gallery.html')
    await app.click(group)
    const trigger = await app.find(button)
    const durations = await app.page.evaluateHandle(() => {
      // Starts with 50 ms, since shorter tasks are not reported.
      const seen = [50]
      const observer = new PerformanceObserver((list) => {
        seen.push(...list.getEntries().map(({ duration }) => duration))
      })
      observer.observe({ type: 'longtask' })
      return seen
    })
    await trigger.click()
    await app.page.waitForFunction(`document.querySelectorAll('${row}').length >= ${count}`)
    return Math.max(...(await durations.jsonValue()))
  },
})

export default {
  'longest task while 600 rows render': longestTask('long-list', 'Show 600 rows', 'ion-item', 600),
  'longest task while 500 posts render': longestTask('posts', 'Show 500 posts', '.qx-post', 500),
} satisfies Benchmarks
