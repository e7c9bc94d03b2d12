import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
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

function makeCall(options: Partial<Call> = {}) {
  const headers = { 'user-agent': 'Window' }
  const { signal } = new AbortController()
  return { content: noContent(), headers, signal, ...options, report: vi.fn<Call['report']>() }
}

test('a download goes to its file and tells how far it is', async () => {
  const { root, url, transfers } = await setUp((request, answer) => {
    answer.setHeader('Content-Length', 6)
    answer.end(request.headers.authorization)
  })
  const call = makeCall()
  const headers = { Authorization: 'secret' }
  const { entry } = await transfers.download({ url, path: 'a/file.txt', headers }, call)
  expect(entry).toMatchObject({ path: `${root}a/file.txt`, size: 6 })
  expect(call.report).toHaveBeenLastCalledWith({ loaded: 6, total: 6 })
})

test('a download that fails leaves the file as it was', async () => {
  const { root, url, transfers } = await setUp((request, answer) => {
    if (request.url === '/refused') return answer.writeHead(404, 'Not here').end('an error page')
    answer.writeHead(200, { 'Content-Length': 100 }).write('half', () => answer.destroy())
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
  const { root, url, transfers } = await setUp((_, answer) => answer.write('a beginning'))
  const page = new AbortController()
  const call = makeCall({ signal: page.signal })
  call.report.mockImplementation(() => page.abort())
  const download = transfers.download({ url, path: 'file.txt' }, call)
  await expect(download).rejects.toMatchObject({ record: { code: 'ABORT' } })
  expect(existsSync(`${root}file.txt`)).toBe(false)
})

test('an upload is a form that any site can read', async () => {
  let length: string | undefined
  const { root, url, transfers } = await setUp(async (request, answer) => {
    length = request.headers['content-length']
    const { headers, method } = request
    const form = await new Response(await text(request), {
      headers: { 'Content-Type': headers['content-type']! },
    }).formData()
    const file = form.get('photo') as File
    const content = [file.name, file.type, await file.text()]
    answer.writeHead(500).end(JSON.stringify([method, form.get('token'), ...content]))
  })
  writeFileSync(`${root}local.png`, 'a picture')
  const call = makeCall()
  const answer = await transfers.upload(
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
  expect(answer).toMatchObject({ status: 500, bytesSent: 9 })
  const sent = ['PUT', 'abc', 'Žluťoučký "kůň".png', 'image/png', 'a picture']
  expect(JSON.parse(answer.text)).toEqual(sent)
  expect(Number(length)).toBeGreaterThan(9)
  expect(call.report).toHaveBeenLastCalledWith({ loaded: 9, total: 9 })
})

test('a request carries the page’s body, and every answer counts', async () => {
  const { url, transfers } = await setUp(async (request, answer) => {
    const { 'user-agent': agent, 'content-type': type } = request.headers
    answer.writeHead(429, { 'X-Site': 'yes' }).end(`${agent} ${type} ${await text(request)}`)
  })
  async function* content() {
    yield Buffer.from('a=1')
  }
  const call = makeCall({ content: content() })
  const headers = { 'Content-Type': 'application/x-form' }
  const answer = await transfers.http({ method: 'POST', url, headers }, call)
  expect(answer).toMatchObject({ status: 429, headers: { 'x-site': 'yes' } })
  expect((await readAll(answer.body)).toString()).toBe('Window application/x-form a=1')
})

test('a site that does not answer is a lost connection', async () => {
  const { url, transfers } = await setUp(() => {})
  const request = transfers.http({ method: 'GET', url, timeout: 20 }, makeCall())
  await expect(request).rejects.toMatchObject({ record: { code: 'CONNECTION' } })
})
