/*
 * Writes an answer to the HTTP response, whole or as a byte range, and applies the faults that
 * concern the transfer. The headers go out first, then pieces reads the body bit by bit, and
 * finally the response is ended or broken off.
 */
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { Answer, Content } from './answer.ts'
import type { Fault } from './faults.ts'

const pieceSize = 256 * 1024

/** Several pieces a second let a slow transfer look like one. */
const slowPiecesPerSecond = 20

/**
 * Bytes from start up to, but not including, end.
 */
interface Span {
  start: number
  end: number
}

/** Sends an answer, or the part of it that the request asks for. */
export async function send(
  response: ServerResponse,
  { status, headers, body, speed: usualSpeed }: Answer,
  { cut, damaged, speed = usualSpeed }: Fault = {},
): Promise<void> {
  const { req: request } = response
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
    // Content-Length still announces the full span, so half the bytes and a destroyed connection
    // look like a broken transfer.
    const last = cut ? start + Math.floor((end - start) / 2) : end
    const source = pieces(damaged ? damage(body) : body, { start, end: last }, speed)
    // The pipeline must leave the response open, since the choice between destroying and ending it
    // comes afterwards.
    await pipeline(Readable.from(source), response, { end: false })
  }
  if (cut) response.destroy()
  else response.end()
}

async function* pieces(body: Content, { start, end }: Span, speed?: number) {
  // A speed of 1,000,000 gives pieces of 50,000 bytes, one every 50 ms.
  const size = speed ? Math.max(1, Math.ceil(speed / slowPiecesPerSecond)) : pieceSize
  for (let at = start; at < end; at += size) {
    yield body.read(at, Math.min(at + size, end))
    if (speed) await wait(1000 / slowPiecesPerSecond)
  }
}

/**
 * For 100 bytes, "bytes=10-19" gives 10 to 20, "bytes=-5" gives 95 to 100, and "bytes=100-" is
 * beyond. A header in another form, such as several ranges, is ignored and the whole file sent.
 */
function readRange(header: string | undefined, size: number): Span | 'beyond' | undefined {
  const [, from = '', to = ''] = header?.match(/^bytes=(\d*)-(\d*)$/) ?? []
  if (!from && !to) return undefined
  const start = from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(size, Number(to) + 1) : size
  return start < end ? { start, end } : 'beyond'
}

/** Every bit turned over: as long as the file, and nothing like it. */
function damage({ size, read }: Content): Content {
  return { size, read: (start, end) => read(start, end).map((byte) => ~byte) }
}
