/*
 * Tests the host server over real HTTP connections, mostly for what it refuses. Before each test a
 * new server starts on temporary folders with sample files and a single mocked operation, `stat`.
 * `ask` chooses the site by the Host header, and `ours` and `call` supply the headers that the
 * server expects for files and for calls; tests spoil one of these at a time and check the status.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { request, type IncomingHttpHeaders, type IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Operations } from './calls.ts'
import { Channels } from './channels.ts'
import { ContentSites } from './content-sites.ts'
import { Failure } from '../failure.ts'
import { Folder } from '../files/folder.ts'
import { PageFiles } from './page-files.ts'
import { HostServer, filesCookie } from './server.ts'
import { temporaryFolder } from '../testing/temporary-folder.ts'

const page = 'variruzududa.localhost'
const origin = `http://${page}`

let server: HostServer
let content: ContentSites
let port: number
const stat = vi.fn()

beforeEach(async () => {
  const [pageFolder, files] = [await temporaryFolder(), await temporaryFolder()]
  writeFileSync(`${pageFolder}index.html`, 'the application')
  mkdirSync(`${pageFolder}qx-content`)
  writeFileSync(`${pageFolder}qx-content/pdf.html`, 'a link to the PDF')
  writeFileSync(`${files}film.mp4`, '0123456789')
  writeFileSync(`${files}plan.pdf`, 'the PDF')
  mkdirSync(`${files}guide`)
  writeFileSync(`${files}guide/index.html`, 'the guide')
  writeFileSync(`${files}page.html`, '<script>steal()</script>')
  writeFileSync(`${files}new.html`, 'Größe')
  writeFileSync(`${files}plain.html`, '<meta charset="latin1"><script src="old.js"></script>')
  // In Latin-1 the `ö` and `ß` are single bytes that do not form valid UTF-8, which the charset
  // test relies on.
  writeFileSync(`${files}old.html`, '<meta charset="latin1">Größe', 'latin1')
  writeFileSync(`${files}older.html`, '<p>Größe', 'latin1')
  writeFileSync(`${files}old.js`, 'title = "Größe"', 'latin1')
  const folder = new Folder(files)
  content = new ContentSites(folder, 'key')
  // The cast is needed because the other operations are left out; a test can call `stat` only.
  const operations = { stat } as unknown as Operations
  server = new HostServer({
    page: new PageFiles(pageFolder),
    files: folder,
    content,
    channels: new Channels(),
    operations,
  })
  port = await server.listen()
  onTestFinished(() => server.close())
})

/** A request as a browser, or somebody who pretends to be one, would send it. */
async function ask(host: string, path: string, headers: IncomingHttpHeaders = {}, method = 'GET') {
  // Connects to the port directly, so the host names need not resolve. `headers` comes last and
  // could replace the host.
  const call = request({ port, path, method, headers: { host, ...headers } })
  call.end()
  const response = await new Promise<IncomingMessage>((resolve, reject) =>
    call.on('response', resolve).on('error', reject),
  )
  return { status: response.statusCode, headers: response.headers, body: await text(response) }
}

/**
 * Functions, because cookie and secret belong to the server of the current test and do not exist
 * when the file is loaded.
 */
const ours = () => ({ cookie: `${filesCookie}=${server.cookie}`, 'sec-fetch-site': 'same-origin' })
const call = () => ({ origin, 'x-host-secret': server.secret })

test('a call needs the secret and the page’s own origin', async () => {
  stat.mockImplementation((path: string) => ({ name: path }))
  // The input is JSON, quotes included, and then percent-encoded, as `readInput` expects.
  const input = { 'x-host-input': encodeURIComponent('"übung"') }
  const response = await ask(page, '/host/stat', { ...call(), ...input }, 'POST')
  expect(response).toMatchObject({ status: 200, body: '{"result":{"name":"übung"}}\n' })

  // Forgets the accepted call above but keeps the implementation, so the check at the end counts
  // only the refused ones.
  stat.mockClear()
  // Each entry has one thing wrong or absent. The false secret has the right length, so its
  // content must decide. `null` is the origin that browsers send for sandboxed documents.
  const strangers = [
    { ...call(), 'x-host-secret': 'x'.repeat(server.secret.length) },
    { origin },
    { ...call(), origin: 'http://variruzududa-content.localhost' },
    { ...call(), origin: 'null' },
    { 'x-host-secret': server.secret },
  ]
  for (const headers of strangers) {
    expect(await ask(page, '/host/stat', headers, 'POST')).toMatchObject({ status: 403, body: '' })
  }
  // The secret and origin are right here; the unknown host alone leads to the refusal.
  expect(await ask('evil.example', '/host/stat', call(), 'POST')).toMatchObject({ status: 421 })
  expect(stat).not.toHaveBeenCalled()
  // Plain objects inherit `toString`, so a lookup that did not check for own entries would find a
  // function.
  expect(await ask(page, '/host/toString', call(), 'POST')).toMatchObject({ status: 404 })
})

test('a failed call answers with its error record', async () => {
  stat.mockRejectedValue(new Failure({ code: 'HTTP', message: '404', status: 404 }))
  // A label before the page's host selects the server's `calls` kind, which accepts calls too.
  const { body } = await ask(`3.${page}`, '/host/stat', call(), 'POST')
  expect(JSON.parse(body)).toEqual({ error: { code: 'HTTP', message: '404', status: 404 } })
})

test('only a fault in the program is printed', async () => {
  const printed = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => printed.mockRestore())
  const missing = Object.assign(new Error('No such file'), { code: 'ENOENT' })
  // An error with a system code and a plain `Error` are expected in normal use; a `TypeError`
  // points to a mistake in the code.
  const failures = [missing, new Error('The window is closed.'), new TypeError('x is undefined')]
  for (const failure of failures) {
    stat.mockRejectedValueOnce(failure)
    await ask(page, '/host/stat', call(), 'POST')
  }
  // Comparing the whole list of calls also proves that the first two failures printed nothing.
  expect(printed.mock.calls).toEqual([[expect.stringContaining('TypeError: x is undefined')]])
})

test('files are for the page’s own requests', async () => {
  expect(await ask(page, '/files/film.mp4', ours())).toMatchObject({
    status: 200,
    body: '0123456789',
  })
  // A cookie alone is not enough: the browser's fetch metadata must name the same origin, and even
  // then a file may not be loaded as a script.
  const strangers = [
    {},
    { ...ours(), cookie: `${filesCookie}=wrong` },
    { ...ours(), 'sec-fetch-site': 'same-site' },
    { ...ours(), 'sec-fetch-site': 'cross-site' },
    { ...ours(), 'sec-fetch-dest': 'script' },
  ]
  for (const headers of strangers) {
    expect(await ask(page, '/files/film.mp4', headers)).toMatchObject({ status: 403, body: '' })
  }
  // Encoded slashes reach the server as part of the path and become separators only on decoding.
  // Leaving the folder gives 403, an absent file 404, and `%ff`, which is not valid UTF-8, 400.
  expect(await ask(page, '/files/..%2F..%2Fetc%2Fhostname', ours())).toMatchObject({ status: 403 })
  expect(await ask(page, '/files/none.png', ours())).toMatchObject({ status: 404 })
  expect(await ask(page, '/files/%ff', ours())).toMatchObject({ status: 400 })
})

test('a downloaded page runs no scripts in the application’s name', async () => {
  // The variants with a trailing slash and an encoded dot must not lose the sandbox header,
  // whatever else they are answered with.
  for (const path of ['/files/page.html', '/files/page.html/', '/files/page.html/%2e']) {
    const { headers } = await ask(page, path, ours())
    expect(headers['content-security-policy']).toBe('sandbox')
  }

  // Opening the empty path makes the whole files folder a site. Without this call its host would
  // be unknown.
  const address = new URL(await content.open(''))
  const shown = await ask(address.host, '/page.html')
  expect(shown).toMatchObject({ status: 200, body: '<script>steal()</script>' })
  expect(shown.headers['content-security-policy']).toBe(`frame-ancestors 'self' ${origin}`)
  // Labels are hexadecimal, so one that starts with `x` cannot belong to any folder.
  const guessed = address.host.replace(/^./, 'x')
  expect(await ask(guessed, '/page.html')).toMatchObject({ status: 404 })
  // Even the right secret and origin do not make calls available on a content host.
  expect(await ask(address.host, '/host/stat', call(), 'POST')).toMatchObject({ status: 404 })
})

// The same PDF address has two answers: a frame gets the page with a link, while a fetch, whose
// destination is `empty`, gets the file itself.
test.each([
  ['/guide/', 'iframe', 'the guide'],
  ['/plan.pdf', 'iframe', 'a link to the PDF'],
  ['/plan.pdf', 'empty', 'the PDF'],
])('a package gets for %s in an "%s" %s', async (path, destination, body) => {
  const { host } = new URL(await content.open(''))
  expect(await ask(host, path, { 'sec-fetch-dest': destination })).toMatchObject({ body })
})

// `new.html` is valid UTF-8. `plain.html` holds only ASCII but declares Latin-1, so its own
// declaration is left to count; this matters for `old.js`, which has no charset and takes that of
// the page loading it. `older.html` declares nothing and is not valid UTF-8, so it gets
// windows-1252.
test('a downloaded text is called UTF-8 only when it is', async () => {
  const { host } = new URL(await content.open(''))
  const typeOf = async (path: string) => (await ask(host, path)).headers['content-type']
  expect(await typeOf('/new.html')).toBe('text/html;charset=utf-8')
  expect(await typeOf('/plain.html')).toBe('text/html')
  expect(await typeOf('/old.html')).toBe('text/html')
  expect(await typeOf('/older.html')).toBe('text/html;charset=windows-1252')
  expect(await typeOf('/old.js')).toBe('text/javascript')
})

test.each([
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
  ['lines=1-2', 200, '0123456789', undefined],
])('range requests: %s', async (range, status, body, contentRange) => {
  // The file's ten digits equal their offsets, so the body shows which bytes were sent. `-2` means
  // the last two, 8 and 9; an end of 99 is cut to 9; a start of 10 lies just past the end and
  // gives 416; an unknown unit is ignored.
  const response = await ask(page, '/files/film.mp4', { ...ours(), range })
  expect(response).toMatchObject({ status, body })
  expect(response.headers['content-range']).toBe(contentRange)
})

test('the page is served, but into no frame', async () => {
  const response = await ask(page, '/', ours())
  expect(response).toMatchObject({ status: 200, body: 'the application' })
  expect(response.headers['content-security-policy']).toBe("frame-ancestors 'none'")
  // Sending the ETag back must give 304, so the browser can keep its copy.
  const again = await ask(page, '/', { ...ours(), 'if-none-match': response.headers.etag })
  expect(again).toMatchObject({ status: 304 })
  expect(await ask(page, '/..%2f..%2fetc/hostname', ours())).toMatchObject({ status: 403 })
})
