/*
 * Runs downloads, uploads and plain requests against a real local HTTP server and a temporary
 * folder, so that sockets, streams and files behave as in use. Each test passes its site's
 * behaviour to `setUp` and stands in for the page with a call from `makeCall`. Failures are
 * checked by the `record` of the rejected error: its code tells an HTTP refusal, a lost connection
 * and an abort by the page apart.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Call } from '../server/calls.ts'
import { readAll } from './exchange.ts'
import { Files } from '../files/files.ts'
import { Folder } from '../files/folder.ts'
import { serve } from '../testing/serve.ts'
import { temporaryFolder } from '../testing/temporary-folder.ts'
import { Transfers } from './transfers.ts'

async function setUp(site: RequestListener) {
  const root = await temporaryFolder()
  const folder = new Folder(root)
  return { root, url: await serve(site), transfers: new Transfers(folder, new Files(folder)) }
}

async function* noContent() {}

/**
 * The options come before `report`, so a test always gets a mock there. Without a signal of its
 * own, the call is never aborted.
 */
function makeCall(options: Partial<Call> = {}) {
  const headers = { 'user-agent': 'Window' }
  const { signal } = new AbortController()
  return { content: noContent(), headers, signal, ...options, report: vi.fn<Call['report']>() }
}

test('a download goes to its file and reports its progress', async () => {
  const { root, url, transfers } = await setUp((request, response) => {
    response.setHeader('Content-Length', 6)
    // Echoes the header: `secret` is 6 bytes, so the size expected below also shows that the
    // header arrived.
    response.end(request.headers.authorization)
  })
  const call = makeCall()
  const headers = { Authorization: 'secret' }
  const { entry } = await transfers.download({ url, path: 'a/file.txt', headers }, call)
  expect(entry).toMatchObject({ path: `${root}a/file.txt`, size: 6 })
  expect(call.report).toHaveBeenLastCalledWith({ loaded: 6, total: 6 })
})

test('a download that fails leaves the file as it was', async () => {
  const { root, url, transfers } = await setUp((request, response) => {
    if (request.url === '/refused') return response.writeHead(404, 'Not here').end('an error page')
    // Promises 100 bytes but breaks the connection after 4, so this download fails in the middle
    // of the body, after a good status.
    response.writeHead(200, { 'Content-Length': 100 }).write('half', () => response.destroy())
  })
  writeFileSync(`${root}file.txt`, 'old')
  const download = (path: string) =>
    transfers.download({ url: url + path, path: 'file.txt' }, makeCall())

  const refusal = { code: 'HTTP', status: 404, statusText: 'Not here' }
  await expect(download('/refused')).rejects.toMatchObject({ record: refusal })
  await expect(download('/broken')).rejects.toMatchObject({ record: { code: 'CONNECTION' } })
  expect(readFileSync(`${root}file.txt`, 'utf8')).toBe('old')
})

test('a download ends when the page no longer waits', async () => {
  const { root, url, transfers } = await setUp((_, response) => response.write('a beginning'))
  const page = new AbortController()
  const call = makeCall({ signal: page.signal })
  // Aborts at the first progress report, thus once the transfer is under way. The site never ends
  // its response, so nothing else could end the download.
  call.report.mockImplementation(() => page.abort())
  const download = transfers.download({ url, path: 'file.txt' }, call)
  await expect(download).rejects.toMatchObject({ record: { code: 'ABORT' } })
  expect(existsSync(`${root}file.txt`)).toBe(false)
})

test('a transfer ends when no byte has moved for a while, however long the whole takes', async () => {
  const site = vi.fn<RequestListener>()
  const { root, url, transfers } = await setUp(site)
  writeFileSync(`${root}essay.txt`, 'essay')
  // Only these two are faked, so that the test can skip the waiting while the sockets go on
  // working in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())

  const answer = transfers.http({ method: 'GET', url }, makeCall())
  await vi.waitFor(() => expect(site).toHaveBeenCalledOnce())
  const [, response] = site.mock.calls[0]
  // Lets the request resolve with its headers while the body is still empty.
  response.flushHeaders()
  const chunks = (await answer).body[Symbol.asyncIterator]()
  for (const byte of 'slow') {
    // Asks for the byte before the time passes, so that a reader is waiting during the silence.
    const received = chunks.next()
    // Four waits make 80 seconds, far more than the 31 that end a transfer below. This passes only
    // if each byte starts the wait anew.
    await vi.advanceTimersByTimeAsync(20_000)
    response.write(byte)
    expect((await received).done).toBe(false)
  }

  // Three kinds of silence: in the middle of a body, before a download's response and after an
  // upload. The handlers are attached at once, so that no rejection goes unhandled while the time
  // advances.
  const failures = [
    chunks.next(),
    transfers.download({ url, path: 'file.txt' }, makeCall()),
    transfers.upload({ url, path: 'essay.txt' }, makeCall()),
  ].map((transfer) => transfer.catch(({ record }) => record.code))
  await vi.waitFor(() => expect(site).toHaveBeenCalledTimes(3))
  // The download and the upload may arrive in either order, so the upload is found by its method.
  const [upload] = site.mock.calls
    .map(([request]) => request)
    .filter(({ method }) => method === 'POST')
  // Takes in the whole form first, so that the upload is waiting for the response and no longer
  // sending when the time advances.
  await text(upload)
  await vi.advanceTimersByTimeAsync(31_000)
  expect(await Promise.all(failures)).toEqual(['CONNECTION', 'CONNECTION', 'CONNECTION'])
})

test('an upload is a form that any site can read', async () => {
  let length: string | undefined
  const { root, url, transfers } = await setUp(async (request, response) => {
    length = request.headers['content-length']
    const { headers, method } = request
    // Lets the platform's own form parser read the body, independently of the code that wrote it.
    const form = await new Response(await text(request), {
      headers: { 'Content-Type': headers['content-type']! },
    }).formData()
    const file = form.get('photo') as File
    const content = [file.name, file.type, await file.text()]
    // Even a 500 has to resolve with its text, as the caller may need what the site says.
    response.writeHead(500).end(JSON.stringify([method, form.get('token'), ...content]))
  })
  writeFileSync(`${root}local.png`, 'a picture')
  const call = makeCall()
  // The file name has quotes and letters beyond ASCII. The `Ž` in the header lies outside Latin-1,
  // so `Headers` would throw if it were passed on unchanged.
  const response = await transfers.upload(
    {
      url,
      path: 'local.png',
      method: 'PUT',
      field: 'photo',
      name: 'Žluťoučký "kůň".png',
      headers: { Connection: 'close', 'Content-Disposition': 'form-data; filename="Ž"' },
      params: { token: 'abc' },
    },
    call,
  )
  expect(response).toMatchObject({ status: 500, bytesSent: 9 })
  // No type is passed in; `image/png` has to be worked out by the upload.
  const sent = ['PUT', 'abc', 'Žluťoučký "kůň".png', 'image/png', 'a picture']
  expect(JSON.parse(response.text)).toEqual(sent)
  // `a picture` is 9 bytes. The length of the request also covers the form around it, while
  // `bytesSent` and the progress count the file alone.
  expect(Number(length)).toBeGreaterThan(9)
  expect(call.report).toHaveBeenLastCalledWith({ loaded: 9, total: 9 })
})

test('a request carries the page’s body, and every response counts', async () => {
  const { url, transfers } = await setUp(async (request, response) => {
    const { 'user-agent': agent, 'content-type': type } = request.headers
    response.writeHead(429, { 'X-Site': 'yes' }).end(`${agent} ${type} ${await text(request)}`)
  })
  async function* content() {
    yield Buffer.from('a=1')
  }
  const call = makeCall({ content: content() })
  const headers = { 'Content-Type': 'application/x-form' }
  const response = await transfers.http({ method: 'POST', url, headers }, call)
  expect(response).toMatchObject({ status: 429, headers: { 'x-site': 'yes' } })
  // The agent comes from the page's call and the content type from the request's own headers, so
  // both sets must be joined.
  expect((await readAll(response.body)).toString()).toBe('Window application/x-form a=1')
})

test('a response without end fails once it is too long', async () => {
  const { url, transfers } = await setUp((_, response) => response.write('0123456789'))
  // Ten bytes arrive where nine are allowed. The request itself resolves; the failure comes while
  // the body is read.
  const { body } = await transfers.http({ method: 'GET', url, maxBytes: 9 }, makeCall())
  await expect(readAll(body)).rejects.toMatchObject({ record: { code: 'CONNECTION' } })
})

test('a request to a silent site times out, also after a garbage collection', async () => {
  setFlagsFromString('--expose-gc')
  // The flag affects only contexts created after it is set, so `gc` is fetched from a new one.
  const collectGarbage = runInNewContext('gc') as () => void
  // Collects while the request is pending and never answers. A timeout signal that could be
  // collected would leave the request hanging.
  const { url, transfers } = await setUp(() => collectGarbage())
  const request = transfers.http({ method: 'GET', url, timeout: 300 }, makeCall())
  await expect(request).rejects.toMatchObject({ record: { code: 'CONNECTION' } })
})

test.each([
  { method: 'GET', outcome: 200, arrivals: 2 },
  { method: 'POST', isIdempotent: true, outcome: 200, arrivals: 2 },
  { method: 'POST', outcome: 'CONNECTION', arrivals: 1 },
])('when the socket closes without a response: %j', async ({ outcome, arrivals, ...request }) => {
  const site = vi.fn<RequestListener>((_, response) => response.end())
  // Only the first request loses its socket; a second one, if sent, gets a 200.
  site.mockImplementationOnce(({ socket }) => socket.destroy())
  const { url, transfers } = await setUp(site)
  const result = await transfers.http({ ...request, url }, makeCall()).then(
    ({ status }) => status,
    ({ record }) => record.code,
  )
  expect(result).toBe(outcome)
  expect(site).toHaveBeenCalledTimes(arrivals)
})

test.each([301, 302, 303, 307, 308])('a POST follows a %i only within its site', async (status) => {
  const foreignHost = vi.fn<RequestListener>((_, response) => response.end())
  const foreign = await serve(foreignHost)
  const { root, url, transfers } = await setUp(async (request, response) => {
    const body = await text(request)
    // Tells which method arrived and whether the token was still in the body.
    if (request.url === '/here') return response.end(`${request.method} ${body.includes('secret')}`)
    response.writeHead(status, { Location: request.url === '/away' ? foreign : '/here' }).end()
  })
  writeFileSync(`${root}a.txt`, 'essay')
  const post = (path: string) => {
    // This stream can be read only once, yet a redirected POST has to send the same body again.
    const content = Readable.from([Buffer.from('wstoken=secret')])
    return transfers.http({ method: 'POST', url: url + path }, makeCall({ content }))
  }
  const upload = (path: string) =>
    transfers.upload({ url: url + path, path: 'a.txt', params: { token: 'secret' } }, makeCall())

  // A redirect to the other server is not followed but returned, with its own status.
  expect([await post('/away'), await upload('/away')]).toMatchObject([{ status }, { status }])
  expect(foreignHost).not.toHaveBeenCalled()
  // A 303 asks for a GET without the body; the others repeat the POST with it.
  const arrived = status === 303 ? 'GET false' : 'POST true'
  expect(await text((await post('/moved')).body)).toBe(arrived)
  expect((await upload('/moved')).text).toBe(arrived)
})

test('a captive portal’s page is not stored in place of a file', async () => {
  const { root, url, transfers } = await setUp((request, response) => {
    if (request.url !== '/portal') return response.writeHead(302, { Location: '/portal' }).end()
    response.setHeader('Content-Type', 'text/html; charset=utf-8').end('Accept our terms')
  })
  const download = (path: string) => transfers.download({ url: `${url}/${path}`, path }, makeCall())
  // The redirect ends in a successful HTML page, which does not fit a name ending in `.pdf`.
  await expect(download('notes.pdf')).rejects.toMatchObject({ record: { code: 'CONNECTION' } })
  expect(existsSync(`${root}notes.pdf`)).toBe(false)
  // The same page is accepted here, since HTML is what this name promises.
  await download('notes.html')
})
