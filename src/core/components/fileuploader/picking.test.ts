/*
 * Exercises picking, recording and uploading through the visible interface, in a real browser
 * against a practice site. The tests share one booted app; each gets a new sign-in, refreshed
 * pickers and mounted overlays, and afterwards its mocks and sites are removed. Most of the flows
 * click through the sheet and then look at the attachment list, the promise of the selection or
 * the requests that reached the site.
 */
import { h } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import { Visit } from '@/kernel/navigation/visit'
import type { Attachment, PickedAttachment } from '@/core/files/attachments'
import QxOverlays from '@/core/ui/overlays/QxOverlays.vue'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { answerFileChooser } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import QxAttachments from './ui/QxAttachments.vue'

const qx = bootForTest()
await qx.$qxApp.ready()
await qx.$qxLang.start()
const { $qxFileUploaderDelegate: pickers, $qxFileUploaderHelper: helper } = qx
const megabyte = 1024 * 1024

beforeEach(async () => {
  await signIn(qx)
  // Comes after the sign-in, because the picker registry is set to clear at logout.
  await pickers.updateHandlers()
  mountForTest(qx, QxOverlays)
})

afterEach(async () => {
  // Mocks go first, so that a faked `isOnline` or a faked device list cannot affect the clean-up.
  vi.restoreAllMocks()
  await forgetSites(qx)
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A screen above the sheet can have a button of the same name, such as "Cancel". The last one in
 * the document is taken.
 */
const click = (name: string) => button(name).last().click()
const see = (text: string) => expect.element(page.getByText(text)).toBeVisible()

/**
 * Returns the very array that the component was given. The component changes it in place, so a
 * test can watch the array instead of the screen.
 */
function showAttachments(files: Attachment[] = [], props = {}) {
  mountForTest(qx, () => h(QxAttachments, { files, ...props }))
  return files
}

async function choose(file?: File) {
  // The answer has to be ready before the click, which opens the chooser at once.
  const chooser = answerFileChooser(file)
  await click('File')
  return chooser
}

/** Collects the tracks of every stream that the page opens. */
function watchTracks(): MediaStreamTrack[] {
  const tracks: MediaStreamTrack[] = []
  // Keeps the real function before the spy replaces it; calling it by name inside the mock would
  // recurse. `bind` is needed because the browser rejects the call on another `this`.
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async (constraints) => {
    const stream = await open(constraints)
    tracks.push(...stream.getTracks())
    return stream
  })
  return tracks
}

// The first passes by its extension although its type has another name, the second by its type
// alone, and the third matches by neither.
test.each([
  ['speech.m4a', 'audio/x-m4a', false],
  ['speech', 'audio/mp4', false],
  ['speech.mp3', 'audio/mpeg', 'mp3 filetype cannot be accepted.'],
])('for "%s" of the type %s the objection is: %s', (name, type, objection) => {
  expect(helper.isInvalidMimetype(['audio/mp4'], name, type)).toBe(objection)
})

// The thresholds are inclusive: exactly 10 MB asks and one byte less does not, while 1 MB asks
// only on a limited connection. Size 0 returns before `always` is looked at, and -1 stands for an
// unknown size.
test.each([
  { size: 0, always: true, question: undefined },
  { size: -1, question: 'unable to calculate' },
  { size: 10 * megabyte, question: 'about to upload 10 MB' },
  { size: 10 * megabyte - 1, question: undefined },
  { size: megabyte, isLimited: true, question: 'about to upload 1 MB' },
  { size: 1, always: true, question: 'Are you sure?' },
])('the question before an upload: %j', async ({ size, always, isLimited, question }) => {
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockReturnValue(!!isLimited)
  const confirm = vi.spyOn(qx.$qxUtil, 'showConfirm').mockResolvedValue()
  await helper.confirmUploadFile(size, always)
  expect(confirm.mock.calls).toEqual(question ? [[expect.stringContaining(question)]] : [])
})

// The album needs a device, so it is missing here. The file picker supports whatever types it is
// given, but an empty list leaves it with none, unlike `undefined`, which turns the filter off.
test.each([
  [undefined, 'camera audio video file'],
  [['image/png'], 'camera file'],
  [['audio/webm', 'video/x-msvideo'], 'audio file'],
  [[], ''],
])('for the types %j the pickers are: %s', (types, names) => {
  const offered = pickers.getHandlers(types).map(({ name }) => name)
  expect(offered.join(' ')).toBe(names)
})

test('only devices that exist are offered', async () => {
  const microphone = { kind: 'audioinput' } as MediaDeviceInfo
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([microphone])
  // Triggers the listener that the module's `run` added. The update is asynchronous, hence the
  // poll. Without a `videoinput`, both camera and video disappear.
  navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
  await expect.poll(() => pickers.getHandlers().map(({ name }) => name)).toEqual(['audio', 'file'])
})

test('a second sheet rejects the first', async () => {
  const first = helper.selectFile()
  // The expectation is attached at once, so that the later rejection by "Cancel" is already
  // handled when it comes.
  const second = expect(helper.selectFile(-1, true, 'Second')).rejects.toBeUndefined()
  await expect(first).rejects.toBeUndefined()
  await see('Second')
  await click('Cancel')
  await second
})

test('the sheet stays open until a file has the right type and size', async () => {
  const mimetypes = ['text/plain', 'image/png']
  const files = showAttachments([], { maxSize: 4, maxSubmissions: 1, mimetypes })
  await see('Maximum size for new files: 4 bytes, maximum attachments: 1')
  await click('Add file')
  // No file is given here, and the sheet is still open for the next choice.
  expect((await choose()).accept).toBe('text/plain, image/png')
  await choose(new File(['1'], 'essay.pdf', { type: 'application/pdf' }))
  await see('pdf filetype cannot be accepted.')
  await click('OK')
  // This file has no MIME type, so ".txt" gets it past the type check, and its 5 bytes then exceed
  // the limit of 4. The next one has exactly 4 bytes and passes, as only a larger file is refused.
  await choose(new File(['12345'], 'long.txt'))
  await see('The file long.txt is too large.')
  await click('OK')
  await choose(new File(['1234'], 'short.txt'))

  await see('short.txt')
  expect(files).toMatchObject([{ name: 'short.txt' }])
  // One attachment reaches `maxSubmissions`, which hides the button until the file is deleted.
  await expect.element(button('Add file')).not.toBeInTheDocument()
  await click('Delete: short.txt')
  await click('Delete')
  await expect.element(button('Add file')).toBeVisible()
  expect(files).toEqual([])
})

test('an upload whose user has left neither blocks the next one nor asks them to repeat it', async () => {
  // Holding the response keeps the upload under way while the user changes.
  await practiceSite.fault({ on: 'upload.php', hold: true, status: 503 })
  const selection = expect(helper.selectAndUploadFile()).rejects.toBeUndefined()
  await choose(new File(['1'], 'mine.txt'))
  const progress = page.getByRole('dialog', { name: 'Uploading' })
  await expect.element(progress).toBeVisible()
  // Waits until the site has the request, so that the sign-in below really interrupts an upload
  // and not its preparation.
  await expect.poll(() => practiceSite.requests('upload.php')).toHaveLength(1)
  const next = await signIn(qx, 'teacher')
  await selection
  await expect.element(progress).not.toBeInTheDocument()
  await practiceSite.clearFaults()
  // A single 503 shows that the held request ended and was not sent again, even though the fault
  // is gone.
  await expect
    .poll(async () => (await practiceSite.requests('upload.php')).map(({ status }) => status))
    .toEqual([503])
  // A request by the new user has to get through, and after it no retry question may be left open.
  await next.getConfig(undefined, true)
  expect(qx.$qxOverlays.popups).toEqual([])
})

test('removing a stored attachment changes the list and leaves its file', async () => {
  const entry = await qx.$qxFS.writeFile('offline/essay.txt', 'essay')
  const online = { filename: 'old.txt', fileurl: 'https://example.com/old.txt' }
  const files = showAttachments([online, ...helper.markOfflineFiles([entry])])
  await click('Delete: essay.txt')
  await click('Delete')
  await expect.poll(() => files).toEqual([online])
  expect(await qx.$qxFS.readFile(entry.fullPath)).toBe('essay')
})

test('offline, a file can be added only where the caller allows it', async () => {
  // The mock lasts until `afterEach`, so both halves of the test run offline and differ only in
  // `allowOffline`.
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  showAttachments()
  await click('Add file')
  await see('You have to be online to upload files.')
  await click('OK')

  showAttachments([], { allowOffline: true })
  await click('Add file')
  await choose(new File(['1'], 'on the train.txt'))
  await see('on the train.txt')
})

test('a photo, an audio and a video recording become attachments', async () => {
  const tracks = watchTracks()
  const files = showAttachments() as PickedAttachment[]
  await click('Add file')
  await click('Camera')
  await click('Take picture')
  // Discarding and taking another picture must still give a single attachment.
  await click('Discard')
  await click('Take picture')
  await click('Done')
  for (const kind of ['Audio', 'Video']) {
    await click('Add file')
    await click(kind)
    await click(`Record ${kind.toLowerCase()}`)
    // Sound reaches the recorder late on a busy machine.
    await expect.element(page.getByRole('timer')).not.toHaveTextContent(/00:00:0[0-2]/)
    await click('Stop recording')
    await click('Done')
  }

  // The names carry a timestamp of 14 digits, which is replaced by "T" to make them comparable.
  await expect
    .poll(() => files.map(({ name }) => name.replace(/\d{14}/, 'T')))
    .toEqual(['image_T.jpeg', 'audio_T.weba', 'video_T.webm'])
  const [photo, audio, video] = await Promise.all(files.map((entry) => entry.file()))
  expect((await createImageBitmap(photo)).width).toBeGreaterThan(0)
  for (const recording of [audio, video]) {
    // Decodes without playing anything. A duration above zero proves that the file holds sound,
    // for the video as well.
    const decoder = new OfflineAudioContext(1, 1, 8000)
    const sound = await decoder.decodeAudioData(await recording.arrayBuffer())
    expect(sound.duration).toBeGreaterThan(0)
  }
  // Four tracks fit one for the camera, one for the audio recording and two for the video, so the
  // second picture needed no new stream.
  expect(tracks.map(({ readyState }) => readyState)).toEqual(Array(4).fill('ended'))
})

test.each(['Camera', 'Audio', 'Video'])(
  'cancelling %s asks before the recording is lost, and ends every track',
  async (name) => {
    const tracks = watchTracks()
    const selection = expect(helper.selectFile()).rejects.toBeUndefined()
    await click(name)
    await page.getByRole('button', { name: /^(Take|Record)/ }).click()
    // A picture is encoded in the background, and until then there is nothing to lose.
    await expect.element(page.getByRole('button', { name: /^(Discard|Stop)/ })).toBeVisible()
    await click('Cancel')
    // Confirms that the picture or recording may be lost.
    await click('OK')
    await expect.poll(() => tracks.every(({ readyState }) => readyState === 'ended')).toBe(true)
    // `every` is true for an empty list, so without this line the check above could pass when no
    // stream was opened.
    expect(tracks).not.toEqual([])
    // The first "Cancel" closed only the capture screen. This one closes the sheet, and that
    // rejects the selection.
    await click('Cancel')
    await selection
    expect(qx.$qxOverlays.popups).toEqual([])
  },
)

test('a recording outlasts a screen that covers its own, such as a new sign-in', async () => {
  const screen = new Visit('covered', { name: 'test', path: '/test' }, {}, {}, false)
  // Makes the test's own visit the current one, so that the events emitted below concern the
  // screen on which the recording starts.
  vi.spyOn(qx.$qxNavigation, 'current', 'get').mockReturnValue(screen)
  const files = showAttachments()
  await click('Add file')
  await click('Audio')
  await click('Record audio')
  await expect.element(page.getByRole('timer')).not.toHaveTextContent('00:00:00')
  // `back: false` means that another screen comes on top. The modal dialog has to give way
  // meanwhile, and the recording goes on once the screen is entered again.
  screen.emit('leaving', { back: false })
  expect(document.querySelector('dialog:modal')).toBeNull()
  screen.emit('entered', { back: true })
  await click('Stop recording')
  await click('Done')
  await expect.poll(() => files).toHaveLength(1)
})

test('a refused camera is reported', async () => {
  const refusal = new DOMException('Permission denied', 'NotAllowedError')
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(refusal)
  // The browser's exception must arrive as a readable message, since a rejection without one would
  // count as a cancellation and show nothing.
  await expect(helper.uploadImage(false, -1, false)).rejects.toBe('Error capturing image.')
})
