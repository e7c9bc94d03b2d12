/*
 * Runs the desktop program in a headless browser and checks it from the inside: most scripts are
 * strings that the page evaluates, and their plain results come back to the test. Each test that
 * starts the program first gets a fresh home folder, so two starts within one test share their
 * data while separate tests do not. Most tests use a small page, built once beforehand, that
 * exposes just the clients of the main process; the others use the built application, some of them
 * in a plain browser. Local servers play the outside sites and often record what reached them.
 */
import { readFileSync, statSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { build } from 'vite'
import { beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { startPracticeSite } from '../practice-site/http/server.ts'
import { findBrowser } from '../scripts/browser.mjs'
import { ensureBuild, pageFolder } from '../scripts/build.mjs'
import { pageOrigin } from './server/addresses.ts'
import type { ProgramOptions } from './main.ts'
import { servePage } from './server/page-server.ts'
import { startHeadless, useHomeFolder } from './testing/program.ts'
import { serve } from './testing/serve.ts'
import { questionMark, temporaryFolder } from './testing/temporary-folder.ts'

/** A page that has only the clients of the main process, as `files`, `host` and `http`. */
let barePage: string

beforeAll(async () => {
  // The page is built once for the whole run, since no test changes it. It becomes a single
  // module, `page.js`, with the `@` alias resolved to `src/` as an absolute path.
  barePage = await mkdtemp(join(tmpdir(), 'qx-page-'))
  const source = fileURLToPath(new URL('../src/', import.meta.url))
  await build({
    configFile: false,
    logLevel: 'error',
    resolve: { alias: { '@': source } },
    // Some libraries read this variable, and a page has no `process`.
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      outDir: barePage,
      lib: { entry: `${source}testing/host-page.ts`, formats: ['es'], fileName: () => 'page.js' },
    },
  })
  // The empty `data:` icon keeps the browser from asking for a default icon, which this folder
  // does not have. Such a failed request could end up among the complaints that tests compare with
  // an empty list.
  const html = '<!doctype html><link rel="icon" href="data:,"><script type="module" src="page.js">'
  await writeFile(join(barePage, 'index.html'), `${html}</script>`)
  // Vitest calls a function that `beforeAll` returns once the tests of the file are done.
  return () => rm(barePage, { recursive: true })
})

/** A user who has never started the program. */
async function newUser(): Promise<string> {
  // Call this before `start`, because the program picks its folders while starting. What
  // `useHomeFolder` returns runs when the test ends. A test that starts the program twice calls
  // this once, so that both runs see the same files.
  const home = await temporaryFolder()
  onTestFinished(useHomeFolder(home))
  return home
}

/** The real program in the real browser, without a display. */
async function start(pageFolder: string, options: Partial<ProgramOptions> = {}) {
  // The array is returned while the listeners still add to it, so a test that reads it later also
  // sees what was reported after the start. Uncaught errors and console messages of the types
  // "error" and "warning" count.
  const complaints: string[] = []
  const program = await startHeadless({ pageFolder, ...options }, (context) => {
    context.on('weberror', (error) => complaints.push(String(error.error())))
    context.on('console', (message) => {
      if (['error', 'warning'].includes(message.type())) complaints.push(message.text())
    })
  })
  // Without a program there is nothing to close: another instance is running and has been given
  // the arguments.
  if (!program) return undefined
  // Tests of a restart also call `close` themselves, so it can run twice for one program.
  onTestFinished(program.close)
  // Module scripts run before the load event, so `host`, `http` and `files` exist on the bare page
  // from here on.
  await program.page.waitForLoadState()
  // The script is an expression. If it gives a promise, the call waits for it and returns the
  // settled value, which has to be serialisable.
  const run = <T = unknown>(script: string) => program.page.evaluate<T>(script)
  return { ...program, run, complaints }
}

async function startRunning(folder: string, options?: Partial<ProgramOptions>) {
  // Turns the `undefined` of a handed-over start into an error, so that tests can use the result
  // without a check.
  const program = await start(folder, options)
  if (!program) throw new Error('Another instance runs.')
  return program
}

async function listFiles(folder: string): Promise<string[]> {
  // `parentPath` is the folder that directly holds an entry, also deep in the tree, so joining it
  // with the name gives a usable path.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
}

test('the application opens without complaints and keeps its data over a restart', async () => {
  ensureBuild()
  await newUser()
  const first = await startRunning(pageFolder)
  // The text field appears once the application has rendered, so the check for complaints covers
  // its start and not a blank page.
  await first.page.getByRole('textbox').first().waitFor()
  expect(first.complaints).toEqual([])
  // The browser's preferences make the storage persistent. A permission granted over CDP only seems to do so.
  await first.page.context().clearPermissions()
  expect(await first.run('navigator.storage.persisted()')).toBe(true)
  const databases = 'indexedDB.databases().then((list) => list.map(({ name }) => name))'
  expect(await first.run(databases)).toContain('VariruZududa')
  // Opening an unknown database creates it, empty. Its name is the mark that the second run looks
  // for.
  await first.run(`new Promise((resolve) => {
    const opening = indexedDB.open('kept')
    opening.onsuccess = () => resolve()
  })`)
  await first.close()

  // The first run has to be closed by now: a second start beside it would hand over and return
  // nothing.
  const second = await startRunning(pageFolder)
  expect(await second.run(databases)).toContain('kept')
})

test('a failed start does not block the next one', async () => {
  await newUser()
  // The folder is empty, so `startHost` fails when it reads `frame-script.js`, after it has
  // already prepared the files folder and the secret key. The error names the missing file.
  const noPage = await temporaryFolder()
  await expect(start(noPage)).rejects.toThrow('frame-script.js')
  await startRunning(barePage)
})

test('nothing takes the main window to another origin', async () => {
  await newUser()
  // Notes each request that reaches the other site. A navigation has to be stopped before it is
  // sent, since one that is cancelled later would still show up here.
  const asked: string[] = []
  const site = await serve((request, response) => {
    asked.push(request.url!)
    response.end('A page')
  })
  const { page, run } = await startRunning(barePage)
  const submit = `{
    const form = Object.assign(document.createElement('form'), { action: '${site}/form', method: 'post' })
    document.body.append(form)
    form.submit()
  }`
  // `void` makes the script's value undefined. The two ways differ in kind: a script that sets the
  // address, and a form that posts.
  for (const leave of [`void (location.href = '${site}/script')`, submit]) {
    // Waiting starts before the page tries to leave, because the event could otherwise pass
    // unnoticed.
    const aborted = page.waitForEvent('requestfailed')
    await run(leave)
    await aborted
    expect(await run('location.origin')).toBe(pageOrigin)
  }
  // The counterpart: a frame may load the same site. That also proves the site reachable, so the
  // absence of `/script` and `/form` from the list means something.
  await run(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '${site}/frame' })
    frame.onload = resolve
    document.body.append(frame)
  })`)
  expect(asked).toEqual(['/frame'])
})

test('neither the page nor a text field takes a dropped file, which Chromium would open', async () => {
  await newUser()
  const { page, run } = await startRunning(barePage)
  // The text field covers the left half of the window. Of the two drop points below, x = 20 hits
  // the field and the one 20 pixels from the right edge hits the bare document.
  await run(`document.body.innerHTML = '<textarea style="position: fixed; inset: 0 50% 0 0">'`)
  await run(`window.seen = []; for (const name of ['dragover', 'dragleave', 'drop'])
    addEventListener(name, ({ type, target }) => seen.push(type + ' ' + target.localName))`)
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [join(barePage, 'index.html')], dragOperationsMask: 1 }
  for (const x of [20, (await run<number>('innerWidth')) - 20]) {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', { type, x, y: 20, data })
  }
  // A drop that the target does not accept ends as "dragleave". The comparison allows further
  // entries, such as the "dragover" events before it.
  const left = ['dragleave textarea', 'dragleave html']
  await expect.poll(() => run('seen')).toEqual(expect.arrayContaining(left))
})

test('an embedded page keeps its data, and cannot reach the main process', async () => {
  await newUser()
  // The frame belongs to another site than the page, so its cookie needs `SameSite=None; Secure`
  // to be kept. The request to the main process ends in a status if it is answered and in
  // "refused" if it fails; the test expects the latter.
  const player = `<script>
    localStorage.setItem('volume', '7')
    document.cookie = 'seen=1; SameSite=None; Secure'
    const answers = fetch('${pageOrigin}/host/freeSpace', { method: 'POST', credentials: 'include' })
      .then(({ status }) => status, () => 'refused')
    answers.then((answer) => parent.postMessage([localStorage.volume, document.cookie, answer], '*'))
  </script>`
  const site = await serve((_, response) => {
    response.setHeader('Content-Type', 'text/html')
    response.end(player)
  })
  const { run } = await startRunning(barePage)
  // The listener is in place before the frame is added, and skips messages that are not arrays.
  const seen = await run(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => Array.isArray(data) && resolve(data))
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${site}' }))
  })`)
  expect(seen).toEqual(['7', 'seen=1', 'refused'])
})

test('a downloaded page learns no secret, and nothing from the page of another folder', async () => {
  await newUser()
  // A function can read the source of its caller: here that of the program's scripts in the inner page.
  const thief = `<script>
    const sources = []
    const spy = (value) => typeof value !== 'function' ? value : function spied(...input) {
      sources.push(String(spied.caller))
      return value(...input)
    }
    const key = Symbol.for('qx.package')
    window[key] = new Proxy(window[key], { get: (own, name) => spy(own[name]) })
    document.cookie = 'score=9; Domain=' + location.hostname.replace(/^[^.]+\\./, '')
  </script><iframe src="inner.html" onload="parent.postMessage(sources, '*')"></iframe>`
  // Reports the cookies it can see. The first page has set one for the parent domain, its host
  // name without the first label, which would reach the neighbour if the two folders' addresses
  // shared that domain.
  const neighbour = `<script>parent.postMessage([document.cookie], '*')</script>`
  const { run } = await startRunning(barePage)
  // Writes two pages into a folder, asks for the folder's address and shows `a.html` in a frame;
  // the first message from it is the result. `JSON.stringify` turns the markup into a string
  // literal for the script. Assigning `onmessage` replaces the handler of the previous call.
  const show = (folder: string, markup: string) =>
    run<string[]>(`host.call('writeFile', { path: '${folder}/inner.html' }, { body: 'Inner' })
      .then(() => host.call('writeFile', { path: '${folder}/a.html' }, { body: ${JSON.stringify(markup)} }))
      .then(() => host.call('contentAddress', '${folder}'))
      .then((address) => new Promise((resolve) => {
        onmessage = ({ data }) => resolve(data)
        document.body.append(Object.assign(document.createElement('iframe'), { src: address + 'a.html' }))
      }))`)
  const sources = await show('thief', thief)
  // Without this check the next one would also pass if the spy had never been called.
  expect(sources).not.toEqual([])
  expect(sources.filter((source) => source.includes('"secret"'))).toEqual([])
  expect(await show('neighbour', neighbour)).toEqual([''])
})

test('the page reads, writes and asks sites through the main process', async () => {
  await newUser()
  // `/slow` sends its headers and then nothing, so a download from it stays open until it is
  // aborted. Other addresses get four bytes that are not valid UTF-8, among them a line feed and a
  // zero.
  const site = await serve((request, response) => {
    if (request.url === '/slow') return response.writeHead(200).flushHeaders()
    response.setHeader('Content-Type', 'text/plain; charset=iso-8859-1')
    response.end(Buffer.from([0xfc, 0x0a, 0x00, 0xff]))
  })
  const { run, complaints } = await startRunning(barePage)

  // Reading from `start: 1` leaves out the first 10, while `size` remains that of the whole file:
  // 4, then the bytes 0, 255 and 10.
  const bytes = `host.call('writeFile', { path: 'a/b.bin' }, { body: new Uint8Array([10, 0, 255, 10]) })
    .then(() => host.call('readFile', { path: 'a/b.bin', start: 1 }))
    .then(({ body, size }) => [size, ...new Uint8Array(body)])`
  expect(await run(bytes)).toEqual([4, 0, 255, 10])
  expect(await run(`host.callSync('stat', 'a/b.bin').size`)).toBe(4)
  const missing = `host.call('stat', 'none').catch(({ code }) => code)`
  expect(await run(missing)).toBe('ENOENT')
  // As many files as a large course has.
  const many = `Promise.all(Array.from({ length: 2000 }, () => host.call('stat', 'a')))
    .then(({ length }) => length)`
  expect(await run(many)).toBe(2000)

  // Compares two views of the same download: the bytes that the last progress step reports, and
  // the size of the file as the page gets it from `/files/`.
  const download = `(async () => {
    const steps = []
    await host.call('download', { url: '${site}', path: 'c.bin' }, { onProgress: (step) => steps.push(step) })
    return [steps.at(-1).loaded, (await (await fetch('/files/c.bin')).blob()).size]
  })()`
  expect(await run(download)).toEqual([4, 4])
  const abort = `host.call('download', { url: '${site}/slow', path: 'd' }, { signal: AbortSignal.timeout(50) })
    .catch(({ code }) => code)`
  expect(await run(abort)).toBe('ABORT')

  // 0xfc and 0xff are "ü" and "ÿ" in ISO-8859-1, so the text comes out right only if the charset
  // in the response's header is used.
  expect(await run(`http.get('${site}').then(({ data }) => data)`)).toBe('ü\n\0ÿ')
  const blob = `http.get('${site}', { responseType: 'blob' }).then(({ data }) => data.size)`
  expect(await run(blob)).toBe(4)
  expect(await run(`http.requestSync({ url: '${site}', method: 'POST', data: {} }).status`)).toBe(
    200,
  )
  // The connection is expected to fail, and the `http` client reports that as status 0, where
  // `host.call` would reject with a code.
  expect(await run(`http.get('http://127.0.0.1:9').catch(({ status }) => status)`)).toBe(0)
  expect(await run(`http.get('page.js').then(({ status }) => status)`)).toBe(200)
  // Covers the failed calls above as well: an expected failure leaves nothing in the console.
  expect(complaints).toEqual([])
})

test('a later start hands its address over, and other windows and frames get nothing', async () => {
  await newUser()
  const site = await serve((request, response) => {
    if (request.url === '/end')
      response.writeHead(302, { Location: 'variruzududa://token=1' }).end()
    else response.setHeader('Content-Type', 'text/html').end('<title>A site</title>')
  })
  const { run, context, page: window } = await startRunning(barePage)
  // Another program that listens under the page's own name would get its cookies.
  const neighbour = `http://variruzududa.localhost:${new URL(site).port}`
  // `no-cors` rules out a missing CORS header as the reason, so the rejection means that the
  // request itself was blocked.
  await expect(run(`fetch('${neighbour}', { mode: 'no-cors' })`)).rejects.toThrow('fetch')

  // The listener that throws is registered first, to show that the ones after it still get the
  // message.
  await run(`host.on('qxAppLaunched', () => { throw new Error('A faulty listener') })
    window.heard = [], host.on('qxAppLaunched', (url) => heard.push(url))
    host.on('window', ({ name, url }) => heard.push(name + ' ' + url.replace('${site}', '')))`)
  // Empties the list as it reads it, so an address is seen once. The later checks read `heard`
  // directly and leave the entries in place, because events of several steps gather there.
  const heard = () => run<string[]>('heard.splice(0)')

  // The home folder is the same, so this start finds the first one running, passes its argument on
  // and returns nothing.
  expect(await start(barePage, { args: ['variruzududa://token=2'] })).toBeUndefined()
  await vi.waitFor(async () => expect(await heard()).toEqual(['variruzududa://token=2']))

  await run(`host.call('openWindow', { id: 'w', url: '${site}/page' })`)
  await vi.waitFor(() => expect(run('heard')).resolves.toContain('loadstop /page'))
  // `qxHost` must not exist in a site's window, and `opener` must be null so that the site has no
  // reference to the main window.
  const script = `host.call('runScript', { id: 'w', code: '[document.title, typeof qxHost, opener]' })`
  expect(await run(script)).toEqual(['A site', 'undefined', null])
  // The site answers `/end` with a redirect to the custom scheme, the way a login page returns its
  // token. The page hears of it as a "loadstart" with that address.
  await run(`host.call('runScript', { id: 'w', code: 'void (location.href = "/end")' })`)
  await vi.waitFor(() =>
    expect(run('heard')).resolves.toContain('loadstart variruzududa://token=1'),
  )
  await run(`host.call('closeSecondaryWindows')`)
  await vi.waitFor(() =>
    expect(run('heard')).resolves.toContainEqual(expect.stringMatching(/^exit/)),
  )
  expect(context.pages()).toHaveLength(1)

  const page = `<script>parent.postMessage([typeof qxHost, location.origin], '*')</script>
    <a href="https://a.org/">Away</a>`
  const frame = `host.call('writeFile', { path: 'p/index.html' }, { body: ${JSON.stringify(page)} })
    .then(() => host.call('contentAddress', 'p'))
    .then((address) => new Promise((resolve) => {
      onmessage = ({ data }) => resolve(data)
      document.body.append(Object.assign(document.createElement('iframe'), { src: address + 'index.html' }))
    }))`
  const [secrets, origin] = await run<string[]>(frame)
  expect(secrets).toBe('undefined')
  expect(origin).not.toBe(await run('location.origin'))
  // Not awaited yet, since the promise settles only after the click. It also replaces the
  // `onmessage` handler that received the frame's first message.
  const asked = run('new Promise((resolve) => (onmessage = ({ data }) => resolve(data)))')
  await window.frameLocator('iframe').getByText('Away').click()
  // The frame does not follow the link itself: the address goes to the page in a message.
  expect(await asked).toEqual({ qxFrame: { link: 'https://a.org/' } })
})

test('a window can forget who is signed in to sites, but not the page’s own cookie', async () => {
  await newUser()
  const cookies: string[] = []
  const site = await serve((request, response) => {
    // A late answer to a request for the icon would sign the user in again.
    if (request.url !== '/') return response.writeHead(404).end()
    cookies.push(request.headers.cookie ?? '')
    // The first cookie has no lifetime and so lasts for the session; the second is persistent.
    // `clearsSession` should remove just the first.
    const known = ['session=maya', 'language=es; Max-Age=9999']
    response.writeHead(200, { 'Set-Cookie': known, 'Content-Type': 'text/html' }).end('A site')
  })
  const { run } = await startRunning(barePage)
  await run(`host.call('writeFile', { path: 'a.txt' }, { body: 'A file' })`)
  // Earlier windows stay open, so each gets an unused id. `splice` returns the Cookie header of
  // this visit and leaves the list empty, so that the next call waits for a request of its own.
  const open = async (options: string) => {
    await run(`host.call('openWindow', { id: crypto.randomUUID(), url: '${site}', ${options} })`)
    await vi.waitFor(() => expect(cookies).not.toEqual([]))
    return cookies.splice(0)[0]
  }
  expect(await open('')).toBe('')
  expect(await open('')).toBe('session=maya; language=es')
  expect(await open('clearsSession: true')).toBe('language=es')
  // The page can still fetch a file after the clearing, so its own access was not removed along
  // with the session cookies.
  expect(await run(`fetch('/files/a.txt').then((answer) => answer.text())`)).toBe('A file')
})

test('a site cannot lead its window into a second copy of the application', async () => {
  await newUser()
  const site = await serve((_, response) => response.writeHead(302, { Location: pageOrigin }).end())
  const { run, context } = await startRunning(barePage)
  await run(`host.call('openWindow', { id: 'w', url: '${site}' })`)
  const [, other] = context.pages()
  // "complete" is part of the comparison because `files` is also undefined while a page is still
  // loading. Without it the test could pass before any script had a chance to run.
  const state = () => other.evaluate('[origin, document.readyState, typeof files]')
  await vi.waitFor(async () => expect(await state()).toEqual([pageOrigin, 'complete', 'undefined']))
})

test('files are stored in the user’s folder and show on the page after a restart', async () => {
  const home = await newUser()
  // The name holds characters with a meaning in URLs. "%25" is literal here: decoding once too
  // often would turn it into "%" and miss the file.
  const path = `sites/1/Übung 100%25 #1${questionMark}.svg`
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" />'
  const first = await startRunning(barePage)
  const written = `files.writeFile('${path}', '${picture}').then(({ fullPath }) => fullPath)`
  const folder = `${home}Documents/com.kelvra.variruzududa/`
  expect(await first.run(written)).toBe(folder + path)
  // The mask drops the bits for the file type. What is left gives the owner full access and others
  // none; Windows has no such modes.
  if (process.platform !== 'win32') expect(statSync(folder).mode & 0o777).toBe(0o700)
  // The `files` client reports a missing file with the number 1, unlike `host.call`, which gives
  // "ENOENT".
  expect(await first.run(`files.getFile('none').catch(({ code }) => code)`)).toBe(1)
  await first.close()

  const second = await startRunning(barePage)
  const width = `(async () => {
    const image = new Image()
    image.src = (await files.getFile('${path}')).toURL()
    await image.decode()
    return image.naturalWidth
  })()`
  // 64 is the width in the SVG, so the picture was found under its address and also decoded as an
  // image.
  expect(await second.run(width)).toBe(64)
})

test('the address of a picture, a window or a download, with the token in it, does not stay on the disk', async () => {
  const home = await newUser()
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" />'
  const site = await serve((request, response) => {
    if (request.url?.startsWith('/c.docx')) {
      return response.setHeader('Content-Type', 'application/octet-stream').end('An essay')
    }
    // `max-age` allows the browser to cache the picture, and a cache on the disk would store the
    // address with it.
    response.writeHead(200, { 'Content-Type': 'image/svg+xml', 'Cache-Control': 'max-age=600' })
    response.end(picture)
  })
  const { run, close } = await startRunning(barePage)
  await run(`Object.assign(new Image(), { src: '${site}/a.svg?token=q1w2e3r4' }).decode()`)
  await run(`new Promise((resolve) => {
    host.on('window', ({ name }) => name === 'loadstop' && resolve())
    host.call('openWindow', { id: 'w', url: '${site}/b.svg?token=q1w2e3r4' })
  })`)
  await run(`host.call('closeWindow', 'w')`)
  // This response is no page but a download, so the test waits for its file instead of a
  // "loadstop".
  await run(`host.call('openWindow', { id: 'x', url: '${site}/c.docx?token=q1w2e3r4' })`)
  await expect.poll(() => listFiles(home)).toContainEqual(expect.stringMatching(/c\.docx$/))
  await close()
  // Latin-1 maps every byte to one character, so the token can be found in binary files too, such
  // as the browser's databases.
  const hasToken = (file: string) => readFileSync(file, 'latin1').includes('q1w2e3r4')
  // Read after the program has closed, so that whatever the browser writes on exit is searched as
  // well.
  expect((await listFiles(home)).filter(hasToken)).toEqual([])
})

test('a plain browser opens the page and each of its screens without the server', async () => {
  ensureBuild()
  const server = await servePage(pageFolder, 0)
  const { port } = server.address() as AddressInfo
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  // The connection breaks off in the middle of the first start.
  await page.route('**/config.json', (route) => route.abort(), { times: 1 })
  await page.goto(`http://localhost:${port}`)
  await page.getByRole('button', { name: 'Try again' }).click()
  // The service worker has to control the page before the server falls silent, or the reload would
  // wait for an answer that never comes.
  await expect.poll(() => page.evaluate('!!navigator.serviceWorker.controller')).toBe(true)

  // From here on the server takes requests, and never answers.
  server.removeAllListeners('request')
  await page.reload()
  await page.getByRole('textbox').waitFor()
  // Requests without an answer keep their connections open, and `close` would wait for them.
  server.closeAllConnections()
  server.close()
  // Changing the hash loads no document, but the login screen may need further scripts, which now
  // have to come from what the service worker stored.
  await page.evaluate(`location.hash = '#/qx_login/cred?siteurl=http%3A%2F%2F127.0.0.1%3A9'`)
  await page.getByRole('textbox', { name: 'Password' }).waitFor()
})

test('a window opens only http and https', async () => {
  await newUser()
  const { run, context } = await startRunning(barePage)
  for (const url of ['file:///etc/hostname', 'chrome://version', 'data:text/html,1']) {
    // The id can be the same each time, because no window comes into being.
    const open = `host.call('openWindow', { id: 'w', url: '${url}' }).catch(({ code }) => code)`
    expect(await run(open)).toBe('EACCES')
  }
  expect(context.pages()).toHaveLength(1)
})

test('a frame opens no window without a click', async () => {
  await newUser()
  let report: string | undefined
  const site = await serve((request, response) => {
    if (request.url?.startsWith('/opened')) report = request.url
    response.setHeader('Content-Type', 'text/html')
    // The frame's script calls `open` as soon as it loads, without a click, and puts the outcome
    // in the address of a request: "false" when it got no window.
    response.end(`<script>fetch('/opened?' + !!open('about:blank'))</script>`)
  })
  const { run } = await startRunning(barePage)
  await run(`document.body.innerHTML = '<iframe src="${site}"></iframe>'`)
  await expect.poll(() => report).toBe('/opened?false')
})

test('the browser’s own shortcuts and menu are disabled, except for editing', async () => {
  await newUser()
  const { run, page } = await startRunning(barePage)
  // Notes just the events that no other listener has cancelled. A key press is noted by its key, a
  // context menu by the element under the pointer, as it has no `key`. Modifier keys fire a
  // "keydown" of their own and are skipped.
  await run(`document.body.innerHTML = '<p>Text</p><input>', window.passed = []
    const note = ({ defaultPrevented, key, target }) =>
      defaultPrevented || /^(Control|Meta|Shift)$/.test(key) || passed.push(key ?? target.localName)
    for (const type of ['keydown', 'contextmenu']) addEventListener(type, note)`)
  for (const key of ['t', 'n', 'Shift+Delete', 'c'])
    await page.keyboard.press(`ControlOrMeta+${key}`)
  await page.keyboard.press('F1')
  for (const name of ['p', 'input']) await page.locator(name).click({ button: 'right' })
  // Copying and the menu of a text field get through; the other shortcuts, F1 and the menu on
  // plain text do not.
  expect(await run('passed')).toEqual(['c', 'input'])
})

test('pages of the browser itself close at once, by whatever way they were opened', async () => {
  await newUser()
  const { context, page } = await startRunning(barePage)
  // A session with the browser itself also lists targets that are not ordinary pages, such as the
  // developer tools.
  const browser = await context.browser()!.newBrowserCDPSession()
  const { targetInfo } = await (await context.newCDPSession(page)).send('Target.getTargetInfo')
  const openIds = async () =>
    (await browser.send('Target.getTargets')).targetInfos.map(({ targetId }) => targetId)
  const opened = [
    await browser.send('Target.createTarget', { url: 'chrome://version' }),
    // Opens the developer tools, as "Inspect" in the editing menu does.
    await browser.send('Target.openDevTools', { targetId: targetInfo.targetId }),
  ]
  for (const { targetId } of opened) await expect.poll(openIds).not.toContain(targetId)
  // The main window is a target too, and must survive the closing of the others.
  expect(await openIds()).toContain(targetInfo.targetId)
})

/** The built application with the practice site's student as a demo account. */
async function openBuilt(form: string) {
  ensureBuild()
  const site = await startPracticeSite()
  onTestFinished(site.close)
  const student = { url: site.url, username: 'student', password: 'practice' }
  // Both forms get the practice site through the configuration, so the built files stay as they
  // are.
  const configOverrides = { demo_sites: { student } }
  if (form === 'the desktop program') {
    await newUser()
    return (await startRunning(pageFolder, { configOverrides })).page
  }
  const server = await servePage(pageFolder, 0, configOverrides)
  // `close` returns the server, which allows the chained call. That call ends the connections that
  // would keep the server open.
  onTestFinished(() => server.close().closeAllConnections())
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  // Service workers are blocked so that requests go out from the page itself, where `page.route`
  // can intercept them.
  const page = await browser.newPage({ serviceWorkers: 'block' })
  await page.goto(`http://localhost:${(server.address() as AddressInfo).port}`)
  return page
}

describe.each(['the desktop program', 'a plain browser'])('in %s', (form) => {
  test('a demo account signs in by its name, and the site’s add-on runs', async () => {
    const page = await openBuilt(form)
    await page.getByText('type student').waitFor()
    await page.getByRole('textbox').fill('student')
    await page.keyboard.press('Enter')
    // "attached" is enough: the add-on's text has to be in the document but need not be visible.
    await page.getByText('Pond watch').first().waitFor({ state: 'attached' })
  })

  test('markup that gets past the sanitiser runs no script', async () => {
    const page = await openBuilt(form)
    const site = await serve((_, response) => response.end('top.ran = true'))
    await page.getByRole('textbox').waitFor()
    // Five pieces, each of which should cause one violation: the `onerror` attribute, the inline
    // script, the external script, the object and the base address.
    const markup = `<img src="data:," onerror="ran = true"><script>ran = true</script>
      <script src="${site}"></script><object data="${site}"></object><base href="${site}">`
    // Scripts from `createContextualFragment` run when they are inserted, unlike those set through
    // `innerHTML`. So the policy is what has to stop them here.
    await page.evaluate(`window.blocked = []
      addEventListener('securitypolicyviolation', (event) => blocked.push(event.effectiveDirective))
      document.body.append(document.createRange().createContextualFragment(${JSON.stringify(markup)}))`)
    // Sorted, because the violations may arrive in another order. "script-src-elem" appears twice,
    // for the inline and the external script.
    await expect
      .poll(() => page.evaluate('blocked.toSorted().join(" ")'))
      .toBe('base-uri object-src script-src-attr script-src-elem script-src-elem')
    expect(await page.evaluate('window.ran')).toBeUndefined()
  })

  test('a frame that redirects to the application gets no second copy', async () => {
    const page = await openBuilt(form)
    await page.getByRole('textbox').waitFor()
    const site = await serve((_, response) =>
      response.writeHead(302, { Location: page.url() }).end(),
    )
    // `contentDocument` is null for a document that the page may not reach, which makes the title
    // undefined. A second copy of the application would share the page's origin and give its
    // title.
    const framed = `new Promise((resolve) => {
      const frame = Object.assign(document.createElement('iframe'), { src: '${site}' })
      frame.onload = () => resolve(frame.contentDocument?.title)
      document.body.append(frame)
    })`
    expect(await page.evaluate(framed)).toBeUndefined()
  })
})

test('the application does not start in a frame when its server sends no frame-ancestors', async () => {
  const page = await openBuilt('a plain browser')
  // Serves the application's page from the disk without the server's headers, so its own check is
  // what remains to keep it out of the frame.
  await page.route('**/?framed', async (route) => {
    await route.fulfill({ contentType: 'text/html', path: join(pageFolder, 'index.html') })
  })
  await page.goto(new URL('blank.html', page.url()).href)
  // The wait begins before the frame exists, as the error could otherwise come too early to be
  // caught.
  const refusal = page.waitForEvent('pageerror')
  await page.evaluate(`document.body.innerHTML = '<iframe src="/?framed"></iframe>'`)
  expect((await refusal).message).toContain('does not start in a frame')
})
