/*
 * Checks how `Http` encodes requests, parses answers and limits what a browser sends at once. Most
 * tests put a recording transport in place of the real one; the last keeps the browser transport
 * and mocks `XMLHttpRequest` beneath it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { boot } from '@/kernel/module'
import { Http, parseAnswer, type RawAnswer, type RawRequest } from './http'

// The content type alone does not decide: JSON labelled as HTML is parsed once its `)]}',` prefix
// is cut off, while RTF and a template such as `{{a}}` stay text. Text that fails to parse comes
// back unchanged.
test.each([
  [')]}\',\n{"a":1}', 'text/html', { a: 1 }],
  ['[1, 2]\n', '', [1, 2]],
  ['[1, 2]', 'text/rtf', '[1, 2]'],
  ['{{a}}', 'text/html', '{{a}}'],
  ['7', 'application/json; charset=utf-8', 7],
  [' plain text ', 'text/html', ' plain text '],
  ["{'broken': }", 'application/json', "{'broken': }"],
])('reads the body %j of type %j', (body, type, expected) => {
  expect(parseAnswer(body, type)).toEqual(expected)
})

function makeHttp(answer: Partial<RawAnswer>) {
  const sent: RawRequest[] = []
  const { $qxHttp: http } = boot([{ name: 'test', services: { $qxHttp: Http } }])
  const send = (request: RawRequest): RawAnswer => {
    sent.push(request)
    return { status: 200, statusText: '', headers: {}, body: '', ...answer }
  }
  http.transport = { send: async (request) => send(request), sendSync: send }
  return { http, sent }
}

test('form-encodes objects, and sends strings and files as they are', async () => {
  const { http, sent } = makeHttp({})
  await http.post('http://site.test/', { a: [1, null], b: 'x y' })
  await http.post('http://site.test/', '[{"index":0}]')
  const file = new File(['essay'], 'essay.txt')
  await http.post('http://site.test/', file)
  // The null element leaves nothing between the two ampersands.
  expect(sent.map(({ body }) => body)).toEqual(['a%5B0%5D=1&&b=x%20y', '[{"index":0}]', file])
  expect(sent[0].headers['Content-Type']).toMatch(/^application\/x-www-form-urlencoded/)
})

test('an error status rejects with the parsed body', async () => {
  const { http } = makeHttp({ status: 503, body: '{"error":"busy"}' })
  await expect(http.get('http://site.test/')).rejects.toMatchObject({
    status: 503,
    data: { error: 'busy' },
  })
})

test('of many requests a browser gets a few at a time', async () => {
  let pending = 0
  let most = 0
  const send = vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(function (
    this: XMLHttpRequest,
  ) {
    most = Math.max(most, ++pending)
    setTimeout(() => {
      pending--
      // The mocked `send` fires no events, so the handler is called by hand. The status is still
      // 0, which makes each request reject; hence `allSettled` below.
      this.onloadend?.(new ProgressEvent('loadend'))
    })
  })
  onTestFinished(() => send.mockRestore())
  // Each request has its own `Http`, so the test passes only if the limit is shared between
  // instances.
  const requests = Array.from({ length: 1500 }, () => new Http().get('http://site.test/'))
  await Promise.allSettled(requests)
  expect(send).toHaveBeenCalledTimes(1500)
  expect(most).toBeLessThan(100)
})
