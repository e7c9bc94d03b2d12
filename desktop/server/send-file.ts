import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import parseRange from 'range-parser'
import { mimeType } from './mime-types.ts'

/** Sends a file, with ETag revalidation and the range requests that media players need. */
export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  type = mimeType(path),
): Promise<void> {
  const stats = await stat(path)
  if (!stats.isFile()) throw Object.assign(new Error('There is no such file.'), { code: 'ENOENT' })

  const { size } = stats
  const tag = `"${size.toString(36)}-${stats.mtimeMs.toString(36)}"`
  response.setHeader('ETag', tag)
  // The browser may cache the file, but has to revalidate it.
  response.setHeader('Cache-Control', 'no-cache')
  response.setHeader('Accept-Ranges', 'bytes')
  response.setHeader('Content-Type', type)
  if (request.headers['if-none-match'] === tag) {
    response.writeHead(304).end()
    return
  }

  const { range, 'if-range': condition = tag } = request.headers
  const part = condition === tag ? readRange(range, size) : undefined
  if (part === 'unsatisfiable') {
    response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
    return
  }
  const { start, end } = part ?? { start: 0, end: size - 1 }
  if (part) response.setHeader('Content-Range', `bytes ${start}-${end}/${size}`)
  response.writeHead(part ? 206 : 200, { 'Content-Length': end - start + 1 })
  if (request.method === 'HEAD' || end < start) response.end()
  else await pipeline(createReadStream(path, { start, end }), response)
}

/** A single byte range, both ends included. Malformed and multipart ranges get the whole file. */
function readRange(header: string | undefined, size: number) {
  if (!header?.startsWith('bytes=')) return undefined
  const ranges = parseRange(size, header)
  if (ranges === -1) return 'unsatisfiable'
  return ranges !== -2 && ranges.length === 1 ? ranges[0] : undefined
}
