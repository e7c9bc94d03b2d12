/*
 * Checks in a real browser what a page can do inside a `QxFrame`: which files it gets, what it
 * reaches of the application, and where its links lead. Each test starts with newly booted
 * services and the same package in the file pool. `show` mounts the frame and collects the reports
 * that `run.js` and other scripts post to the application's window; a test takes them one at a
 * time with `next`. Spies on the services stand where a link, file or screen would really open.
 */
import { h } from 'vue'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import { enforcePagePolicy } from '@/testing/page-policy'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { assemblePage } from './frame-source'
import QxFrame from './QxFrame.vue'

enforcePagePolicy()

let qx: Services
let folder: string

/** Tells the application's page what a downloaded one can do. */
const report = `addEventListener('load', () => {
  const attempt = (name, action) => {
    try { action(); return name } catch { return 'no ' + name }
  }
  parent.postMessage([
    document.title,
    getComputedStyle(document.body).backgroundColor,
    document.images[0]?.naturalWidth,
    attempt('parent', () => parent.document.body),
    attempt('secret', () => localStorage.getItem('frame-secret').length),
    attempt('database', () => indexedDB.open('frame-probe')),
    attempt('storage', () => sessionStorage.setItem('score', 5)),
    attempt('cookies', () => {
      for (const cookie of ['a=1', 'b=2; path=/', 'a=; expires=Thu, 01 Jan 1970 00:00:00 GMT']) {
        document.cookie = cookie
      }
      if (document.cookie !== 'b=2') throw new Error(document.cookie)
    }),
  ], '*')
})`

/**
 * The files lean on each other on purpose. The picture has a space in its name, which the pages
 * write as `%20`, and its `srcset` names a file that does not exist. The style sheet gets its
 * colour from an import, whose own URL is relative to `css/`. `more/next.html` and `inner.html`
 * frame each other, so assembling one of them has to end the circle somewhere.
 */
const files = {
  'index.html': `<!doctype html><title>First</title>
    <link rel="stylesheet" href="css/page.css"><script src="run.js"></script>
    <a href="https://a.org/b">Web</a> <a href="#end">End</a> <a href="more/next.html#end">Next</a>
    <a href="notes.txt" target="_blank">Notes</a> <button onclick="window.open('notes.txt')">Open</button>
    <img src="img/a%20dot.svg" srcset="img/none.png 2x">`,
  'more/next.html': `<title>Second</title><script src="../run.js"></script>
    <iframe src="../inner.html"></iframe>`,
  'ways.html': `<title>Ways</title><script src="run.js"></script>
    <a href="more/next.html#end" target="_blank">New</a> <a href="more/next.html" target="_top">Top</a>`,
  'inner.html': `<a href="https://in.org/">Inner</a><iframe src="more/next.html"></iframe>
    <script>document.links[0].click()</script>`,
  'css/page.css': '@import url(base.css);',
  'css/base.css': 'body { background: rgb(1, 2, 3) url("../img/a dot.svg") }',
  'img/a dot.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>',
  'run.js': report,
  'notes.txt': 'Notes',
  'pushy.html': `<title>Pushy</title><script src="run.js"></script><script>
    window.open('https://a.org/advertisement')
  </script>`,
  'course.html': `<a href="javascript:frames[0].postMessage('go', '*')">Start</a>
    <iframe src="contents.html"></iframe><iframe name="part" src="notes.txt"></iframe>
    <script>onload = () => parent.postMessage(['ready'], '*')</script>`,
  'contents.html': `<base target="part"><a href="part.html">Part</a>
    <script>onmessage = () => document.links[0].click()</script>`,
  'part.html': `<script>parent.parent.postMessage([name, parent.length], '*')</script>`,
  'plot.html': `<title>Plot</title><script src="run.js"></script>
    <svg width="90" height="20"><a xlink:href="https://a.org/b"><text y="15">Source</text></a>
      <image xlink:href="img/a%20dot.svg"></image></svg>
    <object data="img/plot.svg" title="Plot"></object>`,
  'img/plot.svg': `<?xml version="1.0" encoding="iso-8859-1"?>
    <svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="90" height="90">
      <a xlink:href="https://a.org/c"><rect width="90" height="30"/></a>
      <a href="../notes.txt" target="_blank"><rect y="30" width="90" height="30"/></a>
      <a href="javascript:open('https://a.org/d')"><rect y="60" width="90" height="30"/></a>
    </svg>`,
}

beforeEach(async () => {
  // Clicks into frames miss their target where the test's own page is scaled to fit.
  await page.viewport(600, 600)
  // Without a DNS name for the origins of packages, their pages are assembled.
  vi.spyOn(Node.prototype, 'baseURI', 'get').mockReturnValue('https://no-wildcard.invalid/')
  qx = bootForTest()
  // Has to be finished before the files are written below. The two loads do not wait for each
  // other.
  await Promise.all([qx.$qxEmulatorFile.load(), qx.$qxLang.start()])
  folder = `${qx.$qxFilepool.getFilepoolFolderPath('frames')}/package`
  await Promise.all(
    Object.entries(files).map(([name, text]) => qx.$qxFS.writeFile(`${folder}/${name}`, text)),
  )
})

/** Shows an address. `next` gives what the page in the frame reports when it has loaded. */
function show(src: string) {
  // Reports wait here until a test asks for them, so none is lost that arrives before `next` is
  // called.
  const reports: unknown[][] = []
  // Only arrays are reports. The requests that pages post for links and files are objects, and
  // stay out of the queue.
  const hear = ({ data }: MessageEvent) => Array.isArray(data) && reports.push(data)
  addEventListener('message', hear)
  onTestFinished(() => removeEventListener('message', hear))
  const root = mountForTest(qx, () => h(QxFrame, { src, title: 'Page', iframeHeight: 500 }))
  // Takes the oldest report away, so a second call waits for the next page to load instead of
  // giving the first one's report again.
  const next = () =>
    vi.waitFor(() => {
      expect(reports).not.toEqual([])
      return reports.shift()!
    })
  return { root, next, frame: page.frameLocator(page.getByTitle('Page')) }
}

const addressOf = async (path: string) => (await qx.$qxFS.getFile(path)).toURL()
/**
 * Makes one byte of each letter, which must have a code below 256: "\xc4\xc1" becomes the bytes C4
 * and C1, whereas a string in a Blob would be written as UTF-8.
 */
const bytesOf = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0))

test('a downloaded page comes with its files and reaches nothing of the application', async () => {
  // Puts a real value into the application's storage, so "no secret" means that the page could not
  // read it. The attempt also fails on a storage without this key, because null has no length.
  localStorage.setItem('frame-secret', 'token')
  onTestFinished(() => localStorage.removeItem('frame-secret'))
  const { next } = show(await addressOf(`${folder}/index.html`))
  // The 7 is the width of the SVG picture. The sandbox gives the page no origin, in which the
  // browser's own `sessionStorage` and cookies throw, so the last two entries need replacements in
  // the assembled page. The cookie attempt sets a and b, then expires a, and must be left with
  // "b=2".
  expect(await next()).toEqual([
    'First',
    'rgb(1, 2, 3)',
    7,
    'no parent',
    'no secret',
    'no database',
    'storage',
    'cookies',
  ])
})

test('a frame has the size that it is given, also below the usual one of an iframe', async () => {
  const src = await addressOf(`${folder}/notes.txt`)
  // An iframe without a size is 300 by 150 pixels, so both values are below that. One is a string
  // with a unit, the other a plain number, which counts as pixels.
  mountForTest(qx, () => h(QxFrame, { src, title: 'Low', iframeWidth: '200px', iframeHeight: 80 }))
  const frame = page.getByTitle('Low')
  await expect.element(frame).toBeVisible()
  const { width, height } = frame.element().getBoundingClientRect()
  expect([width, height]).toEqual([200, 80])
})

test('a downloaded page needs nothing from the server, which may be out of reach', async () => {
  const { address } = await assemblePage(qx, folder, 'more/next.html')
  // An address that still led to the application's server would contain its host, so the text of
  // the assembled page must not.
  expect(await (await fetch(address)).text()).not.toContain(location.host)
})

test('nothing opens that no user asked for', async () => {
  const handleLink = vi.spyOn(qx.$qxContentLinksHelper, 'handleLink').mockResolvedValue(true)
  const { next } = show(await addressOf(`${folder}/pushy.html`))
  // The page calls `window.open` while it is parsed, and reports only on its load event, so the
  // attempt is over when the report arrives.
  await next()
  expect(handleLink).not.toHaveBeenCalled()
})

test('its links stay in the package, or open as all links do', async () => {
  const handleLink = vi.spyOn(qx.$qxContentLinksHelper, 'handleLink').mockResolvedValue(true)
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  const { next, frame } = show(await addressOf(`${folder}/index.html`))
  await next()
  await frame.getByText('Web').click()
  await vi.waitFor(() => expect(handleLink).toHaveBeenLastCalledWith('https://a.org/b'))
  await frame.getByText('Notes').click()
  await vi.waitFor(() => expect(openFile).toHaveBeenLastCalledWith(`${folder}/notes.txt`))
  await frame.getByText('Open').click()
  // The button calls `window.open` from a script, and must end in the same place as the link to
  // the notes: a second call for a file.
  await vi.waitFor(() => expect(openFile).toHaveBeenCalledTimes(2))
  await frame.getByText('End').click()
  // A click counts for five seconds, in which a busy machine may not have loaded the next page.
  const isActive = vi.spyOn(navigator.userActivation, 'isActive', 'get').mockReturnValue(true)
  // `navigator` belongs to the window and not to the services booted for each test, so the mock
  // would otherwise let later pages act without a click.
  onTestFinished(() => isActive.mockRestore())
  await frame.getByText('Next').click()
  expect((await next())[0]).toBe('Second')
  // This link is clicked by a script in `inner.html`, a frame within the page "Second", so
  // requests from inner frames count as well.
  await vi.waitFor(() => expect(handleLink).toHaveBeenLastCalledWith('https://in.org/'))
  // The two calls are "Web" and "Inner". "End" and "Next" stay within the package and must not be
  // handled as links of the web.
  expect(handleLink).toHaveBeenCalledTimes(2)
})

test('a page for a new window gets a screen, and the others stay in the frame', async () => {
  const go = vi.spyOn(qx.$qxNavigation, 'go').mockResolvedValue(true)
  // The page "Second" clicks a link in its frame by itself. Opened for real, that would take the focus.
  vi.spyOn(qx.$qxContentLinksHelper, 'handleLink').mockResolvedValue(true)
  const { next, frame } = show(await addressOf(`${folder}/ways.html`))
  await next()
  await frame.getByText('New').click()
  // The fragment has to survive the way through the request: the file's URL comes from the file
  // system, and "#end" is appended to it.
  const url = `${await addressOf(`${folder}/more/next.html`)}#end`
  await vi.waitFor(() =>
    expect(go.mock.calls).toEqual([
      ['site.iframe-view', { title: 'Page', url }, { animate: false }],
    ]),
  )
  // "_top" means the outermost frame of the package, not the application's window, so the page
  // replaces the one in the frame.
  await frame.getByText('Top').click()
  expect((await next())[0]).toBe('Second')
  expect(go).toHaveBeenCalledOnce()
})

test('drawings, in the page and in files of their own, have their pictures and links', async () => {
  const handleLink = vi.spyOn(qx.$qxContentLinksHelper, 'handleLink').mockResolvedValue(true)
  const openFile = vi.spyOn(qx.$qxUtil, 'openFile').mockResolvedValue()
  const { next, frame } = show(await addressOf(`${folder}/plot.html`))
  await next()
  const { address } = await assemblePage(qx, folder, 'plot.html')
  // `document.images` leaves out the `image` elements of a drawing, so the report cannot tell
  // whether this one is there. The markup can.
  expect(await (await fetch(address)).text()).toContain('<image xlink:href="data:image/svg+xml')
  await frame.getByText('Source').click()
  await vi.waitFor(() => expect(handleLink).toHaveBeenLastCalledWith('https://a.org/b'))
  // The drawing has three links, each 30 pixels high, so 15, 45 and 75 hit the middle of the
  // first, second and third.
  const clickPlot = (y: number) => frame.getByTitle('Plot').click({ position: { x: 9, y } })
  await clickPlot(15)
  await vi.waitFor(() => expect(handleLink).toHaveBeenLastCalledWith('https://a.org/c'))
  await clickPlot(45)
  // The link says "../notes.txt" and is resolved from the drawing's own folder, `img/`, not from
  // that of the page around it.
  await vi.waitFor(() => expect(openFile).toHaveBeenLastCalledWith(`${folder}/notes.txt`))
  await clickPlot(75)
  await vi.waitFor(() => expect(handleLink).toHaveBeenLastCalledWith('https://a.org/d'))
})

test('links lead from one inner frame to another, and may run scripts', async () => {
  const { next, frame } = show(await addressOf(`${folder}/course.html`))
  // Takes the "ready" report, which the page sends when its inner frames have loaded too. Before
  // that, the message of "Start" could find no listener.
  await next()
  await frame.getByText('Start').click()
  // "Start" makes the first inner frame click its link, whose target is the second one, "part".
  // That the new page has this name and its parent still has two frames shows that it was loaded
  // in place.
  expect(await next()).toEqual(['part', 2])
})

// The bytes C4 and C1 are "да" in KOI8-R. In the last case the letters "ö" and "ß" are single
// bytes, which is not valid UTF-8, and no encoding is named, so the reader has to fall back to the
// western one.
test.each([
  ['in UTF-8 without saying so', '<title>Größe</title>', 'Größe'],
  [
    'in the encoding that it names',
    bytesOf('<meta charset="koi8-r"><title>\xc4\xc1</title>'),
    'да',
  ],
  ['in that of old western pages', bytesOf('<title>Größe</title>'), 'Größe'],
])('a downloaded page is read %s', async (_, markup, title) => {
  const path = `${folder}/letters.html`
  // A Blob takes bytes as they are and writes strings as UTF-8. The script tag is plain ASCII, so
  // it reads the same in each of these encodings.
  await qx.$qxFS.writeFile(path, new Blob([markup, '<script src="run.js"></script>']))
  expect((await show(await addressOf(path)).next())[0]).toBe(title)
})

test('the scripts of a downloaded page are in its encoding', async () => {
  const markup =
    '<meta charset="koi8-r"><script src="old.js"></script><script src="run.js"></script>'
  await qx.$qxFS.writeFile(`${folder}/old.html`, markup)
  // The script names no encoding itself, so it must be read in the page's. It runs before the load
  // event, so the report already has the title that it sets.
  await qx.$qxFS.writeFile(`${folder}/old.js`, bytesOf('document.title = "\xc4\xc1"'))
  expect((await show(await addressOf(`${folder}/old.html`)).next())[0]).toBe('да')
})

test('a page of the web shows once it is there, or when the user has waited long enough', async () => {
  const spinner = () => document.querySelector('.qx-frame ion-spinner')
  const address = `${practiceSite.url}/info/library.html`
  await practiceSite.fault({ on: 'library.html', hold: true })
  show(address)
  await vi.waitFor(() => expect(document.querySelector('iframe')?.src).toBe(address))
  // The iframe has its address while the server still holds the answer back, so the spinner must
  // wait for the page and not for the element.
  expect(spinner()).not.toBeNull()
  await practiceSite.clearFaults()
  await vi.waitFor(() => expect(spinner()).toBeNull())
  // Removes the first frame, so that the queries below find only the second.
  document.body.replaceChildren()

  await practiceSite.fault({ on: 'library.html', hold: true })
  onTestFinished(() => practiceSite.clearFaults())
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // The scheme of a URL may be in capitals, and the address must still count as one of the web.
  show(address.replace('http:', 'HTTP:'))
  // The two steps enclose a limit of 15 seconds: the spinner is still there after 14.9 and gone
  // after 15.1.
  await vi.advanceTimersByTimeAsync(14_900)
  expect(spinner()).not.toBeNull()
  await vi.advanceTimersByTimeAsync(200)
  expect(spinner()).toBeNull()
  // Nothing has arrived of this page, so the user can try again.
  expect(document.querySelector('.qx-frame')!.textContent).toContain('Try again')
})

test('an address without a host is that of a page on the site', async () => {
  // The host comes from the site that the user is signed in to, so there has to be one before the
  // frame is shown.
  await signIn(qx)
  onTestFinished(() => forgetSites(qx))
  show('/info/library.html')
  const address = `${practiceSite.url}/info/library.html`
  await vi.waitFor(() => expect(document.querySelector('iframe')?.src).toBe(address))
})

test('what goes by the name of a document is shown as one in the desktop program', async () => {
  vi.spyOn(qx.$qxApp, 'isDesktop').mockReturnValue(true)
  // The query ends in ".pdf", though the path is that of an HTML page. On the desktop such an
  // address is fetched and becomes a blob: URL of the type PDF, to which the fragment "#page=2" is
  // added again.
  show(`${practiceSite.url}/info/canteen.html?a.pdf#page=2`)
  const frame = await vi.waitFor(() => document.querySelector('iframe') ?? Promise.reject())
  expect(frame.src).toMatch(/^blob:.+#page=2$/)
  expect((await (await fetch(frame.src)).blob()).type).toBe('application/pdf')
})

test('the spinner ends in time also for a document that has to be fetched first', async () => {
  vi.spyOn(qx.$qxApp, 'isDesktop').mockReturnValue(true)
  // The request never ends, so no iframe can load and end the spinner. Only the time limit can,
  // and it must therefore already run during the fetch.
  vi.spyOn(qx.$qxHttp, 'get').mockReturnValue(new Promise(() => {}) as never)
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { root } = show(`${practiceSite.url}/slow.pdf`)
  expect(root.querySelector('ion-spinner')).not.toBeNull()
  await vi.advanceTimersByTimeAsync(15_100)
  expect(root.querySelector('ion-spinner')).toBeNull()
})

test('a package has an origin of its own, where its scripts load files, and find an end above them', async () => {
  // Takes back the mocked `baseURI`, which keeps packages from getting an origin. Here the page is
  // to be served and not assembled.
  vi.restoreAllMocks()
  const package_ = {
    'quiz.html': '<!doctype html><body><script src="quiz.js"></script>',
    'title/index.html': 'Question 1',
    'quiz.js': `let outermost = window
      while (!outermost.API && outermost.parent !== outermost) outermost = outermost.parent
      for (let at = 0; at < outermost.frames.length; at++) if (outermost.frames[at].API) throw 'Found'
      outermost = window
      try { while (outermost.parent.document) outermost = outermost.parent } catch {}
      outermost.parent.location = 'none.html'
      while (outermost !== top) outermost = outermost.parent
      fetch('title/').then((file) => file.text()).then((title) => document.body.append(title))`,
  }
  for (const [name, text] of Object.entries(package_)) {
    await qx.$qxFS.writeFile(`${folder}/${name}`, text)
  }
  const { frame } = show(await addressOf(`${folder}/quiz.html`))
  // The outer frame holds a wrapper page, and the package's page is in a second frame of the same
  // title. The text is added by the last line of `quiz.js`, so it appears only if the search for
  // `API` in the windows above ended without an error and `fetch` found `index.html` for "title/".
  await page.frameLocator(frame.getByTitle('Page')).getByText('Question 1').click()
})

test('a missing file shows an error', async () => {
  const tell = vi.spyOn(qx.$qxUtil, 'showErrorModal')
  // `none.html` is not among the files of the package, so reading it fails, and the user has to be
  // told.
  show((await addressOf(`${folder}/index.html`)).replace('index', 'none'))
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith('qx.core.errorloadingcontent', true))
})
