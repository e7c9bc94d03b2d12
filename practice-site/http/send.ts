/*
 * Writes an answer to the connection and applies the faults that concern transmission. Silence and
 * loss come first, since they bypass the normal headers; then the range is settled, the headers
 * are written, and the body is streamed in pieces read on demand. A fault's speed takes precedence
 * over that of the answer.
 */
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import parseRange from 'range-parser'
import type { Answer, Content } from './answer.ts'
import type { Fault } from './faults.ts'

const pieceSize = 256 * 1024

/** Small, frequent chunks give a throttled transfer smooth progress. */
const slowPiecesPerSecond = 20

/**
 * `end` is exclusive, as in `Content.read`.
 */
interface Span {
  start: number
  end: number
}

/** Sends a response, honouring a Range header. */
export async function send(
  response: ServerResponse,
  { status, headers, body, speed: usualSpeed }: Answer,
  { cut, lose, silent, damaged, speed = usualSpeed }: Fault = {},
): Promise<void> {
  // The response is left open on purpose; closing the server ends it.
  if (silent) return
  // Not a bare reset: Chromium would silently resend the request on a new connection.
  if (lose) return void response.socket?.end('HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n')
  const { req: request } = response
  // Error pages and other statuses are sent whole, whatever range was asked for.
  const range = status === 200 ? readRange(request.headers.range, body.size) : undefined
  if (range === 'beyond') {
    response.writeHead(416, { 'Content-Range': `bytes */${body.size}` }).end()
    return
  }
  const { start, end } = range ?? { start: 0, end: body.size }
  response.writeHead(range ? 206 : status, {
    ...headers,
    'Content-Length': end - start,
    ...(range && { 'Content-Range': `bytes ${start}-${end - 1}/${body.size}` }),
  })
  if (request.method !== 'HEAD') {
    // `Content-Length` still promises the full span: of 1000 bytes, 500 are sent before the
    // connection is destroyed, so the client can notice the loss.
    const last = cut ? start + Math.floor((end - start) / 2) : end
    const source = pieces(damaged ? damage(body) : body, { start, end: last }, speed)
    // `end: false` leaves the response open, so that the lines below can choose between breaking
    // and finishing it.
    await pipeline(Readable.from(source), response, { end: false })
  }
  if (cut) response.destroy()
  else response.end()
}

async function* pieces(body: Content, { start, end }: Span, speed?: number) {
  // At 50,000 bytes per second, a piece has 2,500 bytes and is followed by a pause of 50 ms.
  const size = speed ? Math.max(1, Math.ceil(speed / slowPiecesPerSecond)) : pieceSize
  for (let at = start; at < end; at += size) {
    yield body.read(at, Math.min(at + size, end))
    if (speed) await wait(1000 / slowPiecesPerSecond)
  }
}

function readRange(header: string | undefined, size: number): Span | 'beyond' | undefined {
  if (!header?.startsWith('bytes=')) return undefined
  const ranges = parseRange(size, header)
  if (ranges === -1) return 'beyond'
  // A malformed header or several ranges get the whole body.
  if (ranges === -2 || ranges.length > 1) return undefined
  // The parser's end is inclusive: `bytes=0-99` becomes 0 to 100.
  return { start: ranges[0].start, end: ranges[0].end + 1 }
}

/** Inverts every byte. */
function damage({ size, read }: Content): Content {
  return { size, read: (start, end) => read(start, end).map((byte) => ~byte) }
}
