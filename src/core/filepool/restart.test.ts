import { afterAll, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { signInStudent } from './testing'

type AppWindow = Window & { qx?: Services }

const page = `<script type="module">
  import { bootForTest } from '/src/testing/boot.ts'
  window.qx = bootForTest()
</script>`

/** The application in a window that can be loaded anew. */
const frame = document.body.appendChild(document.createElement('iframe'))
frame.srcdoc = page

async function isRunning(): Promise<Services> {
  const qx = await vi.waitUntil(() => (frame.contentWindow as AppWindow).qx, 20000)
  await qx.$qxApp.ready()
  return qx
}

afterAll(() => frame.remove())

test('downloads that wait go on after a reload in the middle of one, one after the other', async () => {
  let qx = await isRunning()
  const { practice, siteId, file, downloadsOf } = await signInStudent(qx)
  const names = ['Checklist.pdf', 'pond.mp3', 'cells.jpg']
  await practice.fault({ on: 'pluginfile', delay: 300 })
  for (const name of names) {
    void qx.$qxFilepool.addToQueueByUrl(siteId, file(name).fileurl, 'qxaModPage', 1)
  }
  await vi.waitFor(async () => expect(await downloadsOf('pond.mp3')).toBe(1))
  delete (frame.contentWindow as AppWindow).qx
  frame.contentWindow?.location.reload()

  qx = await isRunning()
  const areThere = (count: number) => async () =>
    expect(await qx.$qxFilepool.getFilesByComponent(siteId, 'qxaModPage', 1)).toHaveLength(count)
  await vi.waitFor(async () => expect(await downloadsOf('pond.mp3')).toBe(2), 5000)
  await areThere(1)()
  expect(await downloadsOf('cells.jpg')).toBe(0)
  await vi.waitFor(areThere(3), 5000)
}, 40000)
