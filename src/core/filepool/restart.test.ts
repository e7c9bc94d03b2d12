/*
 * Runs the application in iframes against a private practice site, to check that its download
 * queue outlives a reload and is shared between windows. Each window boots its own services and
 * exposes them as `qx`, which a test waits for before it signs a student in. Faults set on the
 * site keep downloads pending or slow, and the site's request counts show what was fetched.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { signInStudent } from './testing'

type AppWindow = Window & { qx?: Services }

const page = `<script type="module">
  import { bootForTest } from '/src/testing/boot.ts'
  window.qx = bootForTest()
</script>`

/** An application window that can be reloaded. */
function openWindow(): AppWindow {
  const frame = document.body.appendChild(document.createElement('iframe'))
  onTestFinished(() => frame.remove())
  frame.srcdoc = page
  return frame.contentWindow as AppWindow
}

async function servicesOf(window: AppWindow): Promise<Services> {
  const qx = await vi.waitUntil(() => window.qx, 60_000)
  await qx.$qxApp.ready()
  return qx
}

test('queued downloads resume in order after a reload', async () => {
  const window = openWindow()
  let qx = await servicesOf(window)
  const { practice, siteId, file, downloadsOf } = await signInStudent(qx)
  await practice.fault({ on: 'pond.mp3', hold: true })
  for (const name of ['Checklist.pdf', 'pond.mp3', 'cells.jpg']) {
    void qx.$qxFilepool.addToQueueByUrl(siteId, file(name).fileurl, 'qxaModPage', 1)
  }
  await vi.waitFor(async () => expect(await downloadsOf('pond.mp3')).toBe(1))
  // reload() returns before the old page is gone, so without this servicesOf could find the old
  // services and return them at once.
  delete window.qx
  window.location.reload()

  qx = await servicesOf(window)
  const areThere = (count: number) => async () =>
    expect(await qx.$qxFilepool.getFilesByComponent(siteId, 'qxaModPage', 1)).toHaveLength(count)
  await vi.waitFor(async () => expect(await downloadsOf('pond.mp3')).toBe(2))
  // Only Checklist.pdf has arrived: pond.mp3 is held again, and cells.jpg waits behind it without
  // a request.
  await areThere(1)()
  expect(await downloadsOf('cells.jpg')).toBe(0)
  await practice.clearFaults()
  await vi.waitFor(areThere(3))
})

test('two windows share the queue, and the requests of both settle', async () => {
  const [one, other] = await Promise.all([openWindow(), openWindow()].map(servicesOf))
  const { practice, siteId, file, downloadsOf } = await signInStudent(one)
  await practice.fault({ on: 'pluginfile', delay: 100 })
  const names = ['Checklist.pdf', 'pond.mp3', 'cells.jpg']
  const arrived = names.flatMap((name) =>
    [one, other].map(({ $qxFilepool: pool }) => pool.addToQueueByUrl(siteId, file(name).fileurl)),
  )
  await Promise.all(arrived)
  // Six requests, two for each name, lead to one download per file.
  expect(await Promise.all(names.map(downloadsOf))).toEqual([1, 1, 1])
})
