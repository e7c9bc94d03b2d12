/*
 * Checks what formatted texts and images load, open, download and keep on the device, with booted
 * services and a practice site. Tests either mount a whole component, or call `show`, which runs
 * the hold and show steps directly on given markup with the pool's answer replaced. Components
 * resolve files asynchronously, so those tests poll for a result before they check what must not
 * have happened. Spies and server faults outlast a single test, so they are undone after each one.
 */
import { h, reactive, type Ref } from 'vue'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { isLocalFile } from '@/core/files/addresses'
import { signInStudent } from '@/core/filepool/testing'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import QxExternalImage from './QxExternalImage.vue'
import QxFormatText from '../format-text/QxFormatText.vue'
import { provideUserRefreshes } from '../page/user-refreshes'
import { holdExternalContent, showExternalContent } from '.'
import { placeSubtitles } from './subtitles'

/**
 * The id serves twice: it picks the module whose description the first test shows, and it is the
 * owner under which the pool records the files of that text.
 */
const owner = { component: 'qxaModLabel', componentId: 116 }

// The fault lives in the practice site, not in the booted services, so a new boot would not end
// it, and the file requests of later tests would still fail.
afterEach(async () => {
  vi.restoreAllMocks()
  await practiceSite.clearFaults()
})

/**
 * A second call within a test stands for a restart of the app: the services are new, but what was
 * stored on the device is still there.
 */
async function start(): Promise<Services> {
  const qx = bootForTest()
  await qx.$qxApp.ready()
  return qx
}

interface Section {
  modules: { id: number; description?: string }[]
}

test('what was seen once is there without a connection, and no other site sees the token', async () => {
  let qx = await start()
  const site = await signIn(qx)
  const sections = await site.read('core_course_get_contents', { courseid: 2 })
  const modules = (sections as Section[]).flatMap((section) => section.modules)
  const text = modules.find(({ id }) => id === owner.componentId)?.description
  // Mounting is all that the test does to get the files; nobody taps on the link or plays the
  // film.
  const seen = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  await vi.waitFor(async () => {
    const kept = await qx.$qxFilepool.getFilesByComponent(site.getId(), owner.component)
    // The URLs are encoded, so a name with a space, such as "Taking samples.pdf", is found only
    // after decoding.
    const names = kept.map(({ url }) => decodeURIComponent(url))
    for (const name of ['pond.jpg', 'paramecium.webm', 'paramecium.vtt', 'Taking samples.pdf']) {
      expect(names.some((url) => url.includes(name))).toBe(true)
    }
  })
  const foreign = await practiceSite.requests('/elsewhere/')
  // Without this check the next one would also pass if the text had requested nothing from
  // elsewhere.
  expect(foreign.length).toBeGreaterThan(0)
  expect(JSON.stringify(foreign)).not.toContain(site.getToken())
  seen.remove()

  // From here on the site is loaded instead of signed in to, the app believes it is offline, and
  // the server fails each request for a file. What still appears must come from the device.
  qx = await start()
  await qx.$qxSitesManager.loadSite(site.getId())
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  await practiceSite.fault({ on: 'pluginfile', status: 500 })
  const shown = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  // State 1 means that only the metadata is known; from 2 on there is a frame to show, so the film
  // itself could be read.
  await vi.waitFor(() => expect(shown.querySelector('video')?.readyState).toBeGreaterThan(1))
  const video = shown.querySelector('video')!
  // Cues exist only once the track's file has been fetched and parsed. Until then the length may
  // be undefined, which fails the check and makes `waitFor` try again.
  await vi.waitFor(() => expect(video.textTracks[0].cues?.length).toBeGreaterThan(0))
  const link = shown.querySelector('a')!
  expect([video.currentSrc, video.poster, link.href].map(isLocalFile)).toEqual([true, true, true])
})

/** Puts markup on the page as a formatted text does. The pool answers with `kept`. */
async function show(html: string, kept = (url: string) => Promise.resolve(`${url}#kept`)) {
  const qx = await start()
  await signInStudent(qx)
  // The suffix marks an address as the pool's answer. It remains an online address, so links and
  // players take the same branches as for a file that is not on the device yet.
  const ask = vi.spyOn(qx.$qxFilepool, 'getUrlByUrl').mockImplementation((_, url) => kept(url))
  // A parsed document is inert: its images do not load, which leaves time to move the URLs away
  // before the nodes join the page.
  const content = new DOMParser().parseFromString(html, 'text/html').body
  const held = holdExternalContent(content)
  const page = mountForTest(qx, () => h('div'))
  // `childNodes` is live and shrinks as nodes move, so it is spread into arguments first.
  page.replaceChildren(...content.childNodes)
  // All elements are resolved when `show` returns, so its callers can check the page without
  // polling.
  await Promise.all(held.map((element) => showExternalContent(qx, element, owner)))
  return { qx, page, ask }
}

// The scheme is in upper case because it must count as online in any case. Relative and `data:`
// addresses come back as they were.
test('only files of sites are looked for on the device', async () => {
  const file = 'HTTPS://school.org/pluginfile.php/1/a.png'
  const { page } = await show(`
    <a href="https://school.org/course/view.php">Course</a><a href="${file}">File</a>
    <img src="${file}"><img src="data:image/png,1"><img src="img/a.png">
    <p style="background: url(a.png), url('${file}')"></p>`)
  // Takes the first of the three attributes that has a value. An element whose URL was still held
  // would give undefined here.
  const found = [...page.querySelectorAll('a, img, p')].map((element) =>
    ['href', 'src', 'style'].map((name) => element.getAttribute(name)).find(Boolean),
  )
  expect(found).toEqual([
    'https://school.org/course/view.php',
    // A link gets the downloaded copy only when somebody taps on it.
    file,
    `${file}#kept`,
    'data:image/png,1',
    'img/a.png',
    `background: url("a.png"), url("${file}#kept")`,
  ])
})

test('a link opens a file of the site without giving the token away', async () => {
  const qx = await start()
  const { file } = await signInStudent(qx)
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  const openInBrowser = vi.spyOn(qx.$qxUtil, 'openInBrowser').mockReturnValue()
  // Only observes: the real pool answers, in contrast to `show`.
  const choose = vi.spyOn(qx.$qxFilepool, 'getUrlByUrl')
  const text = `<a href="${file('Course handbook.pdf').fileurl}">Handbook</a>`
  const page = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  // `waitFor` polls on a timer, so by then the link has handled the result, too.
  await vi.waitFor(() => expect(choose).toHaveResolved())
  // The pool may answer with the site's URL, token included. The link then keeps its given
  // address, and the copy is looked up at the tap.
  expect(page.innerHTML).not.toContain('token')
  page.querySelector('a')!.click()
  await vi.waitFor(() => expect(openFile).toHaveBeenCalled())
  expect(isLocalFile(openFile.mock.lastCall![0])).toBe(true)
  // The link's listener runs in the capture phase and stops the event, so that no other handler of
  // links gets to open the online address.
  expect(openInBrowser).not.toHaveBeenCalled()
})

test('after a refresh of its page a text shows and opens the newest files', async () => {
  const qx = await start()
  const { file, siteId } = await signInStudent(qx)
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  // The URL of this file has no revision, so a new version has the same URL.
  const url = file('cells.jpg').fileurl
  // Downloaded beforehand, so that the image starts with a known local copy, whose address can be
  // told from that of a newer one.
  const first = await qx.$qxFilepool.downloadUrl(siteId, url)
  let refreshes: Ref<number> | undefined
  const page = mountForTest(qx, {
    setup: () => {
      // Must run during the setup of a component above the text. Raising the count later stands
      // for a refresh by the user.
      refreshes = provideUserRefreshes()
      return () => h(QxFormatText, { text: `<a href="${url}">Cells</a><img src="${url}">` })
    },
  })
  await vi.waitFor(() => expect(page.querySelector('img')?.src).toBe(first))
  refreshes!.value++
  // The new address may be the site's or that of a new copy, as an image may use either; it just
  // must not be the outdated file.
  await vi.waitFor(() => expect(page.querySelector('img')?.src).not.toBe(first))
  page.querySelector('a')!.click()
  await vi.waitFor(() => expect(openFile).toHaveBeenCalled())
  const [opened] = openFile.mock.lastCall!
  expect(isLocalFile(opened)).toBe(true)
  // The refresh also made the link's file invalid, so the tap opened a newly downloaded copy.
  expect(opened).not.toBe(first)
})

test('a frame, an image map and a drawing reach a file of the site without the token', async () => {
  const qx = await start()
  const { file } = await signInStudent(qx)
  const url = file('Course handbook.pdf').fileurl
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  const text = `<iframe src="${url}"></iframe><iframe src="${file('pond.jpg').fileurl}"></iframe><map name="m"><area href="${url}"></map>
    <svg><a xlink:href="${url}"><text>Handbook</text></a></svg>`
  const choose = vi.spyOn(qx.$qxFilepool, 'getUrlByUrl')
  const page = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  const frames = () => [...page.querySelectorAll('iframe')].map(({ src }) => src.split(':')[0])
  await vi.waitFor(() => expect(frames()).toEqual(['blob', 'blob']))
  // Chromium's PDF viewer does not work in a sandbox. Any other file may be a page in disguise.
  const sandboxes = [...page.querySelectorAll('iframe')].map((frame) =>
    frame.getAttribute('sandbox'),
  )
  expect(sandboxes).toEqual([null, ''])
  // The two links account for both calls. A protected file for a page goes through
  // `downloadSmallUrl` instead, so the frames add none.
  await vi.waitFor(() => expect(choose).toHaveResolvedTimes(2))
  expect(page.innerHTML).not.toContain('token')
  for (const link of page.querySelectorAll('area, svg a')) {
    // SVG elements have no `click()` method, hence the event. It must be cancelable, or `openCopy`
    // could not keep the browser from following the link.
    link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
  }
  await vi.waitFor(() => expect(openFile).toHaveBeenCalledTimes(2))
  expect(openFile.mock.calls.every(([address]) => isLocalFile(address))).toBe(true)
})

// Each case has one obstacle: the first file is too large on a free connection, the second is
// smaller but the connection is limited.
test.each([
  ['Lecture (200 MB).dat', false],
  ['Measurements (5 MB).dat', true],
])('no text fetches %s by itself; limited connection: %s', async (name, isLimited) => {
  const qx = await start()
  const { siteId, file } = await signInStudent(qx)
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockReturnValue(isLimited)
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  const url = file(name).fileurl
  const text = `<p style="background: url('${url}')"></p><iframe src="${url}"></iframe>`
  const page = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  // A link with the file's name takes the place of the frame that could not be filled.
  await expect.poll(() => page.querySelector('a')?.textContent).toBe(name)
  // CSS may not fall back to the site's URL, so a failed download leaves an empty address in the
  // rule.
  await expect.poll(() => page.querySelector('p')?.style.background).toBe('url("")')
  expect(await qx.$qxFilepool.getFileStateByUrl(siteId, url)).toBe('notdownloaded')
  // A tap would download the file whatever its size, so only the smaller one is tapped. This also
  // shows that a limited connection does not stop what the user asks for.
  if (!isLimited) return
  page.querySelector('a')!.click()
  await expect.poll(() => openFile.mock.lastCall?.[0]).toMatch(/^filesystem:/)
})

test('a document from elsewhere has a limit also where it must be read first', async () => {
  const qx = await start()
  const { file, practice } = await signInStudent(qx)
  vi.spyOn(qx.$qxApp, 'isDesktop').mockReturnValue(true)
  const { token } = await practice.signIn()
  // The other host name reaches the same server, but the address is no longer that of the
  // signed-in site. The URL therefore has to bring its own token.
  const url = file('Lecture (200 MB).dat').fileurl.replace('127.0.0.1', 'localhost')
  const text = `<iframe src="${url}&token=${token}&as=a.pdf" title="Camera"></iframe>`
  const page = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  // The frame's title, if it has one, names the link instead of the file name.
  await expect.poll(() => page.querySelector('a')?.textContent).toBe('Camera')
})

test('an element keeps its address when the pool has no better one', async () => {
  const image = '<img src="https://school.org/a.png">'
  // `chooseAddress` catches the rejection and returns the address that it was given.
  const { page } = await show(image, () => Promise.reject())
  expect(page.querySelector('img')!.src).toBe('https://school.org/a.png')
})

test.each([false, true])('what is used online is kept; limited connection: %s', async (limited) => {
  const { files } = await practiceSite.state()
  const { area, name } = files.find((file) => file.name === 'paramecium.webm')!
  const { token } = await practiceSite.signIn()
  const video = `${practiceSite.url}/webservice/pluginfile.php${area}/${name}?token=${token}`
  // Both sources lead to the same film and differ only in the query, so the player takes the
  // first. The second must not be queued, because its URL is not `currentSrc`. The film is muted
  // since browsers may refuse to start one with sound without a tap.
  const { qx, page, ask } = await show(
    `<video muted><source src="${video}" type="video/webm"><source src="${video}&other"></video>
    <a href="https://school.org/pluginfile.php/2/a.pdf">File</a>`,
    async (url) => url,
  )
  vi.spyOn(qx.$qxApp, 'isNetworkAccessLimited').mockReturnValue(limited)
  // Forgets the calls made while the content was shown but keeps the replaced answer, so what is
  // counted below comes from use alone.
  ask.mockClear()
  // Keeps the test page from navigating away; the link's own listener has run by the time the
  // event bubbles up here.
  page.addEventListener('click', (event) => event.preventDefault())
  page.querySelector('a')!.click()
  await page.querySelector('video')!.play()
  // The listeners look the site up before they ask the pool; this lookup ends after theirs.
  await qx.$qxSitesManager.getSite()
  // Reduces a URL to its file name: `school.org` and `pluginfile.php` are followed by a slash, so
  // only `a.pdf` matches. The last argument is false because a file in use is queued whatever its
  // size.
  const kept = ask.mock.calls.map(([, url, component, id, , checkSize]) => [
    url.match(/\w+\.\w+(?=$|\?)/)?.[0],
    component,
    id,
    checkSize,
  ])
  const { component, componentId } = owner
  expect(kept).toEqual(
    limited
      ? []
      : [
          ['a.pdf', component, componentId, false],
          ['paramecium.webm', component, componentId, false],
        ],
  )
})

test.each([
  ['android', 'video/mp4'],
  ['desktop', 'video/quicktime'],
])('a film of a type that players on Android pass over, on %s', async (platform, type) => {
  const globals = window as { Ionic?: { platforms: string[] } }
  const { Ionic } = globals
  // Ionic reads its platforms from this global, so `isPlatform` answers as if on that platform.
  globals.Ionic = { platforms: [platform] }
  // Registered before anything can fail, so that a failed check does not leave the wrong platform
  // to later tests.
  onTestFinished(() => void (globals.Ionic = Ionic))
  const { page } = await show(`<video><source src="film.mov" type="video/quicktime"></video>`)
  // The new source is inserted before the given one, so it is the first that the query finds.
  expect(page.querySelector('source')!.type).toBe(type)
})

test('an image follows its URL, with a placeholder until it has loaded', async () => {
  const qx = await start()
  const student = await signInStudent(qx)
  const props = reactive({ url: student.file('cells.jpg').fileurl, alt: 'Cells' })
  const place = mountForTest(qx, () => h(QxExternalImage, props, () => 'Nothing yet'))
  expect(place.innerText).toBe('Nothing yet')
  await vi.waitFor(() => expect(place.innerText).toBe(''))
  // An image that failed to load has a width of 0, so this tells a loaded picture from a mere
  // element.
  expect(place.querySelector('img')!.naturalWidth).toBeGreaterThan(0)
  // The site has no such file, so the load fails and the placeholder has to return.
  props.url = `${student.practice.url}/webservice/pluginfile.php/1/missing.jpg`
  await vi.waitFor(() => expect(place.innerText).toBe('Nothing yet'))
})

test('an image that the site has replaced under the same URL is downloaded again', async () => {
  const qx = await start()
  const student = await signInStudent(qx)
  const { fileurl: url, timemodified = 0 } = student.file('cells.jpg')
  const props = reactive({ url, alt: 'Cells', timemodified })
  mountForTest(qx, () => h(QxExternalImage, props))
  const downloads = () => student.downloadsOf('cells.jpg')
  // Reads the current time from the props, so after the change an older copy would not count as
  // downloaded.
  const state = () => qx.$qxFilepool.getFileStateByUrl(student.siteId, url, props.timemodified)
  await vi.waitFor(async () =>
    expect([await downloads(), await state()]).toEqual([1, 'downloaded']),
  )
  // One minute later under the same URL: the count must go from 1 to 2, as only the time tells
  // that the file is new.
  props.timemodified += 60
  await vi.waitFor(async () =>
    expect([await downloads(), await state()]).toEqual([2, 'downloaded']),
  )
})

// 80 is the percentage for a device that is neither a tablet nor Android; "auto" is a cue's
// default, which shows that desktop cues are left alone.
test.each([
  [true, 80],
  [false, 'auto'],
])('on a phone: %s, subtitles stand at %s', (isPhone, line) => {
  const qx = bootForTest()
  vi.spyOn(qx.$qxApp, 'isDevice').mockReturnValue(isPhone)
  const video = document.createElement('video')
  const track = video.addTextTrack('subtitles')
  const cue = new VTTCue(0, 1, 'Text')
  track.addCue(cue)
  placeSubtitles(qx, video)
  // Nothing plays here, so the event that the positioning waits for is sent by hand.
  track.dispatchEvent(new Event('cuechange'))
  expect(cue.line).toBe(line)
})

test('the token gets neither into CSS nor onto elements that load nothing', async () => {
  const qx = await start()
  const url = (await signInStudent(qx)).file('cells.jpg').fileurl
  // The sheet makes its own source visible as text, the custom property hides a URL in a string,
  // and a `div` loads none of its three attributes.
  const text = `<style>style { display: block } b { background: url(${url}) }</style>
    <p style="--t: 'url(${url})'"></p><div src="${url}" poster="${url}" background="${url}"></div>
    <table background="${url}"></table>`
  const page = mountForTest(qx, () => h(QxFormatText, { text, ...owner }))
  // Held content has an empty sheet and no original attributes, so three matches mean that all of
  // it has been resolved.
  const loaded = 'style:not(:empty), p[style], table[background]'
  await vi.waitFor(() => expect(page.querySelectorAll(loaded)).toHaveLength(3))
  // A table's background counts as an image and may use the site's URL with the token, so it is
  // left out of the next check.
  page.querySelector('table')!.remove()
  expect(page.innerHTML).not.toContain('token')
  expect(page.querySelector('style')!.textContent).toContain('url("filesystem:')
  // Attributes that load nothing are dropped rather than held, so the `div` gets none of them
  // back.
  expect(page.querySelector('[src], [poster], [background]')).toBeNull()
})
