/*
 * Times the pool's bulk operations on 2000 small files of a practice site and logs each duration
 * with the longest pause of the event loop. The steps build on one another: the first prefetch
 * fills the pool, the state and lookup steps read it, then come invalidation, another download,
 * removal and a download into the emptied pool.
 */
import { test, vi } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { signInStudent } from './testing'

vi.setConfig({ testTimeout: 300_000 })
test('2000 files', async () => {
  const qx = bootForTest()
  await qx.$qxApp.ready()
  const { $qxFilepool: pool } = qx
  const student = await signInStudent(qx)
  const { siteId, practice } = student
  const { files } = await practice.state()
  const area = files.find(({ name }) => name === 'pond.jpg')!.area
  const count = 2000
  const more = Array.from({ length: count }, (_, i) => ({
    area, path: '/', name: `f${i}.txt`, source: { base64: btoa('x'.repeat(3000)) }, timemodified: 5,
  }))
  await practice.change({ files: [...files, ...more] as never })
  const list = more.map(({ name, path }) => ({
    filename: name, filepath: path, timemodified: 5, fileurl: `${practice.url}/webservice/pluginfile.php${area}/${name}`,
  }))
  // beat reschedules itself with setTimeout, so the gap between two runs shows how long other work
  // held the thread: runs at 100 and 180 ms make longest at least 80.
  let longest = 0, last = performance.now(), on = true
  const beat = () => { const now = performance.now(); longest = Math.max(longest, now - last); last = now; if (on) setTimeout(beat) }
  beat()
  const time = async (name: string, work: () => unknown) => {
    longest = 0; last = performance.now()
    const t = performance.now()
    await work()
    console.log(name, Math.round(performance.now() - t), 'ms; longest block', Math.round(longest))
  }
  const c = 'qxaModFolder'
  // A baseline without the pool: one request at a time, for 200 of the 2000 files, so its time
  // covers a tenth of what the later steps handle.
  await time('bare fetch one by one', async () => { for (const { fileurl } of list.slice(0, 200)) await (await fetch(`${fileurl}?token=${(await qx.$qxSitesManager.getSite(siteId)).getToken()}`)).blob() })
  await time('queue all', async () => {
    // Not awaited yet, so that the next step can watch the queue fill while the prefetch runs.
    const p = pool.prefetchPackage(siteId, list, c, 1)
    // Done once at least 1700 entries (2000 - 300) are in the queue at the same time.
    await time('  until all queued', async () => { for (;;) { if ((await qx.$qxApp.getDB().count('files_queue')) >= count - 300) break; await new Promise(r => setTimeout(r, 5)) } })
    await p
  })
  await time('queue all again (nothing to do)', () => pool.prefetchPackage(siteId, list, c, 1))
  await time('state of all', () => Promise.all(list.map(({ fileurl }) => pool.getFileStateByUrl(siteId, fileurl, 5))))
  await time('event names', () => Promise.all(list.map(({ fileurl }) => pool.getFileEventNameByUrl(siteId, fileurl))))
  await time('urls of all', () => Promise.all(list.map(({ fileurl }) => pool.getUrlByUrl(siteId, fileurl, c, 1, 5))))
  await time('files by component', () => pool.getFilesByComponent(siteId, c, 1))
  await time('size', () => pool.getFilesSizeByComponent(siteId, c, 1))
  await time('invalidate component', () => pool.invalidateFilesByComponent(siteId, c, 1))
  await time('invalidate all', () => pool.invalidateAllFiles(siteId))
  await time('download all now', () => pool.downloadPackage(siteId, list, c, 1))
  await time('remove all', () => pool.removeFilesByComponent(siteId, c, 1))
  await time('download all now, new', () => pool.downloadPackage(siteId, list, c, 1))
  // Without this, beat would go on rescheduling itself after the last measurement.
  on = false
})
