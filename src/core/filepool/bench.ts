/*
 * Measures how many files of a large folder are already queued when the app asks for the second
 * one. A script put into the page counts and samples, and the measurement seeds the folder, starts
 * its download and polls those samples.
 */
import { addFiles } from '../../../practice-site/activities/seed.ts'
import type { Benchmarks } from '#bench'

/** Counts the files put into the queue, and notes that number whenever a file is downloaded. */
const countQueued = `
  const { put } = IDBObjectStore.prototype
  let queued = 0
  IDBObjectStore.prototype.put = function (...params) {
    if (this.name === 'files_queue') queued++
    return put.apply(this, params)
  }
  const { fetch } = window
  window.queuedBefore = []
  window.fetch = (address, options) => {
    if (String(address).includes('mod_folder')) window.queuedBefore.push(queued)
    return fetch(address, options)
  }`

export default {
  'a folder of 1000 files': {
    limit: 100,
    unit: 'files are queued before the second is asked for',
    async measure(bench) {
      const app = await bench.openApp()
      const { state } = app.site
      const folder = state.modules.find(({ name }) => name === 'Worksheets')!
      const names = Array.from({ length: 1000 }, (_, index) => `Exercise ${index}.txt`)
      const files = Object.fromEntries(names.map((name) => [name, { text: name }]))
      addFiles(state, folder, 'content/2', files)
      // An init script runs only in documents loaded after this call, ahead of their own scripts.
      await app.page.addInitScript(countQueued)
      await app.signIn()
      await app.openCourse()
      await app.click('2. Genes')
      await app.page.locator('.qxa-mod_folder-handler').getByLabel('Download').click()
      for (;;) {
        // Each matching fetch adds one count, so `second` stays undefined until the second
        // request; counts of [1, 40] would return 40.
        const [, second] = await app.page.evaluate<number[]>('window.queuedBefore')
        if (second) return second
        await app.page.waitForTimeout(100)
      }
    },
  },
} satisfies Benchmarks
