/*
 * Drives the capture classes in a real browser through the same buttons a user clicks. The
 * services are started once for the file, and the overlays are mounted anew for each test, because
 * the capture screen and its messages appear there. The tests start a capture without awaiting it,
 * click through the screen, and only then await the result. The choice of a recording type and the
 * opening of a stream are tested directly, without the screen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import { Camera } from '@/core/media-capture'
import QxOverlays from '@/core/ui/overlays/QxOverlays.vue'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { recordingRequest } from './request'
import { openStream } from './stream'

const qx = bootForTest()
await qx.$qxApp.ready()
await qx.$qxLang.start()
const { $qxEmulatorMediaCapture: capture, $qxFS: files } = qx

// With `void` the hook returns nothing; Vitest would take a returned function for a cleanup step.
beforeEach(() => void mountForTest(qx, QxOverlays))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function click(...names: string[]) {
  for (const name of names) await page.getByRole('button', { name, exact: true }).click()
}

// In the first row `audio/webm` is dropped for its kind and `video/avi` for lack of support, which
// leaves `video/mp4`. In the second row the built-in types take over: vp9 is not supported, so vp8
// is chosen.
test.each([
  [['audio/webm', 'video/avi', 'video/mp4'], ['audio/webm', 'video/mp4'], 'video/mp4'],
  [['video/avi'], ['video/webm;codecs=vp8', 'video/ogg'], 'video/webm;codecs=vp8'],
  [undefined, [], undefined],
])('accepting %j, a recorder of %j records video as %s', (mimetypes, supported, type) => {
  const isSupported = (type: string) => (supported as string[]).includes(type)
  expect(recordingRequest('video', { mimetypes }, isSupported).mimetype).toBe(type)
})

test('two pictures with the same timestamp are both kept', async () => {
  // Holds parts of the clock still so that both pictures ask for the same name, and the second has
  // to get its `(1)`.
  vi.spyOn(Date.prototype, 'getHours').mockReturnValue(0)
  vi.spyOn(Date.prototype, 'getMinutes').mockReturnValue(0)
  vi.spyOn(Date.prototype, 'getMilliseconds').mockReturnValue(0)
  const urls = []
  for (let count = 0; count < 2; count++) {
    const picture = capture.getPicture({ encodingType: Camera.EncodingType.PNG })
    await click('Take picture', 'Done')
    urls.push(await picture)
  }
  expect(urls[0]).toMatch(/tmp\/media\/image_\d{14}\.png$/)
  expect(urls[1]).toBe(urls[0].replace('.png', '(1).png'))
})

test('a picture, also as a data URL, is large enough for a written page', async () => {
  const picture = capture.getPicture({ destinationType: Camera.DestinationType.DATA_URL })
  await click('Take picture', 'Done')
  const url = await picture
  expect(url).toMatch(/^data:image\/jpeg;base64,/)
  // Decoding the data URL gives the real pixel width, not just the width that was requested.
  const { width } = await createImageBitmap(await (await fetch(url)).blob())
  expect(width).toBeGreaterThanOrEqual(1920)
})

test('a recording stops at its duration, and survives a failed write', async () => {
  // Every write fails until the message is shown. If only one did, a write in the background could take it.
  const write = vi.spyOn(files, 'writeFile').mockRejectedValue(new Error('The disk is full.'))
  const recording = capture.captureAudio({ duration: 1 })
  await click('Record audio', 'Done', 'OK')
  // Writing works again before the second "Done", which saves the same recording from the screen
  // that stayed open.
  write.mockRestore()
  await click('Done')
  const [file] = await recording
  expect(await files.getFileSize(file.fullPath)).toBeGreaterThan(0)
})

test('a camera that delivers no picture is released after ten seconds', async () => {
  // With a rate of 0 the canvas captures no frame by itself, so the wait for the video's metadata
  // has to run out.
  const neverDrawn = document.createElement('canvas').captureStream(0)
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(neverDrawn)
  // Only `setTimeout` is faked; other timers and media events go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // The handler is attached at once, as the rejection comes while the timers are being advanced
  // and would otherwise count as unhandled.
  const failure = openStream(qx, { video: true }).catch((error) => error)
  await vi.advanceTimersByTimeAsync(10000)
  expect(await failure).toEqual({ code: -1, message: 'Cannot connect to webcam.' })
  expect(neverDrawn.active).toBe(false)
})
