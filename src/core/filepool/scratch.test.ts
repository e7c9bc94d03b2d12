/*
 * Measures how long the pool takes to queue 2000 files and then to work through them, with the
 * download call replaced by one that rejects. The timings go to the console.
 */
import { expect, test, vi } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { signInStudent } from './testing'
import { qxFilepoolQueueStore } from './queue'

const qx = bootForTest()
await qx.$qxApp.ready()

test('many', async () => {
  const { siteId, file } = await signInStudent(qx)
  const { fileurl } = file('Checklist.pdf')
  // Offline while the queue fills, so that adding and working are timed apart.
  const online = vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  const fetched = vi.spyOn(qx.$qxWS, 'downloadFile').mockImplementation((() => Promise.reject()) as never)
  let t = performance.now()
  const n = 2000
  // The differing x makes 2000 distinct URLs; allSettled, because the stubbed downloads reject.
  const all = Promise.allSettled(Array.from({ length: n }, (_, i) => qx.$qxFilepool.addToQueueByUrl(siteId, `${fileurl}&x=${i}`, 'c', i)))
  for (;;) {
    if ((await qx.$qxApp.getDB().count(qxFilepoolQueueStore)) >= n) break
    await new Promise((r) => setTimeout(r, 10))
  }
  console.log('RESULT add', performance.now() - t)
  online.mockRestore()
  t = performance.now()
  qx.$qxFilepool.checkQueueProcessing()
  await all
  console.log('RESULT work', performance.now() - t, fetched.mock.calls.length)
  expect(1).toBe(1)
}, 120000)
