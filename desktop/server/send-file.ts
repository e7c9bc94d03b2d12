import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { mimeType } from './mime-types.ts'

/** Answers with a file or the part of it that was asked for, as players need it. */
export async function sendFile(
  request: IncomingMessage,
  answer: ServerResponse,
  path: string,
  type = mimeType(path),
): Promise<void> {
  const stats = await stat(path)
  if (!stats.isFile()) throw Object.assign(new Error('There is no such file.'), { code: 'ENOENT' })

  const { size } = stats
  const tag = `"${size.toString(36)}-${stats.mtimeMs.toString(36)}"`
  answer.setHeader('ETag', tag)
  // The browser keeps a copy and asks each time whether it still holds.
  answer.setHeader('Cache-Control', 'no-cache')
  answer.setHeader('Accept-Ranges', 'bytes')
  answer.setHeader('Content-Type', type)
  if (request.headers['if-none-match'] === tag) {
    answer.writeHead(304).end()
    return
  }

  const { range, 'if-range': condition = tag } = request.headers
  const part = condition === tag ? readRange(range, size) : undefined
  if (part && part.start > part.end) {
    answer.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
    return
  }
  const { start, end } = part ?? { start: 0, end: size - 1 }
  if (part) answer.setHeader('Content-Range', `bytes ${start}-${end}/${size}`)
  answer.writeHead(part ? 206 : 200, { 'Content-Length': end - start + 1 })
  if (request.method === 'HEAD' || end < start) answer.end()
  else await pipeline(createReadStream(path, { start, end }), answer)
}

/** One range of bytes, both ends included; one that cannot be met ends before it starts. */
function readRange(text: string | undefined, size: number) {
  const [, from, to] = text?.match(/^bytes=(\d*)-(\d*)$/) ?? []
  if (!from && !to) return undefined
  if (!from) return { start: Math.max(0, size - Number(to)), end: size - 1 }
  return { start: Number(from), end: to ? Math.min(Number(to), size - 1) : size - 1 }
}
