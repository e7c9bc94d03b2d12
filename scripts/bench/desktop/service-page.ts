/*
 * Builds the page beside this module into a temporary folder and opens it in the desktop program,
 * for benchmarks that drive the services without the application's screens. The heap measurement
 * then works on such a page, polling it while the work runs.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { root } from '../../setup.mjs'
import type { Bench } from '../index.ts'

export const megabyte = 1024 * 1024

/** Starts the desktop program on a page with the services only: `src/testing/bench/desktop.ts`. */
export async function openServicePage(bench: Bench): Promise<Page> {
  const pageFolder = await bench.temporaryFolder()
  await build({
    root: fileURLToPath(new URL('.', import.meta.url)),
    configFile: join(root, 'vite.config.ts'),
    publicDir: join(root, 'public'),
    logLevel: 'error',
    build: { outDir: pageFolder },
  })
  await bench.useNewHome()
  const { page } = await bench.startDesktop(pageFolder)
  await page.waitForFunction(() => 'prepareDownload' in window)
  return page
}

/** The peak growth of a page's heap during some work, after a warm-up, in megabytes. */
export async function measureHeapGrowth(page: Page, work: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page)
  const used = async () => {
    const heap = await session.send('Runtime.getHeapUsage')
    return heap.usedSize + heap.embedderHeapUsedSize + heap.backingStorageSize
  }
  // This unmeasured run keeps what is allocated just once out of the growth; the collection after
  // it removes its garbage from the baseline.
  await work()
  await session.send('HeapProfiler.collectGarbage')
  const before = await used()
  let peak = before
  let isDone = false
  // Not awaited yet, so that the loop can sample every 10 ms or so; a shorter peak between two
  // samples goes unseen.
  const finished = work().finally(() => (isDone = true))
  while (!isDone) {
    peak = Math.max(peak, await used())
    await wait(10)
  }
  await finished
  return (peak - before) / megabyte
}
