import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pageOrigin, readHost } from './addresses.ts'
import { answerCall } from './answer-call.ts'
import type { Operations } from './calls.ts'
import type { Channels } from './channels.ts'
import type { ContentSites } from './content-sites.ts'
import { toHostError } from '../failure.ts'
import { Folder } from '../files/folder.ts'
import { contentType } from './mime-types.ts'
import { sendFile } from './send-file.ts'

export const filesCookie = 'qx-files'

/** Documents that could run scripts in the application's name. */
const isActive = /\.(x?html?|xht|svg|xml)$/i

const emptyPage = '<!doctype html><title>Kelvra</title><link rel="icon" href="data:,">'

interface Parts {
  pageFolder: string
  files: Folder
  content: ContentSites
  channels: Channels
  operations: Operations
}

/**
 * Serves the page, the application's files, downloaded pages and the page's calls.
 *
 * Two secrets of this run keep everybody else out. Calls need `secret`, which only the document of the
 * main window knows. Files are fetched by the browser itself, for images and players, and need the
 * cookie `filesCookie`, which it sends for the page's own requests only.
 */
export class HostServer {
  readonly secret = randomBytes(32).toString('base64url')
  readonly cookie = randomBytes(32).toString('base64url')
  readonly #page: Folder
  readonly #server: Server

  constructor(private readonly parts: Parts) {
    this.#page = new Folder(parts.pageFolder)
    // Inputs of calls travel in a header.
    this.#server = createServer({ maxHeaderSize: 1 << 20 }, (request, answer) => {
      this.#answer(request, answer).catch((error) => fail(answer, error))
    })
    this.#server.keepAliveTimeout = 10 * 60_000
  }

  async listen(port = 0): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(port, '127.0.0.1', resolve)
    })
    return (this.#server.address() as AddressInfo).port
  }

  async close(): Promise<void> {
    const isClosed = new Promise((resolve) => this.#server.close(resolve))
    this.#server.closeAllConnections()
    await isClosed
  }

  async #answer(request: IncomingMessage, answer: ServerResponse): Promise<void> {
    const destination = readHost(request.headers.host)
    if (!destination) return end(answer, 421)
    const path = decodeURIComponent((request.url ?? '/').split(/[?#]/)[0])

    if (destination.kind === 'content') {
      const folder = this.parts.content.find(destination.label)
      if (!folder) return end(answer, 404)
      answer.setHeader('Content-Security-Policy', `frame-ancestors 'self' ${pageOrigin}`)
      const place = await folder.locate(`.${path}`)
      return sendFile(request, answer, place, await contentType(place))
    }
    if (path.startsWith('/host/')) return this.#answerCall(request, answer, path.slice(6))
    if (destination.kind === 'calls') return end(answer, 404)
    if (path.startsWith('/files/')) return this.#sendOwnFile(request, answer, path.slice(7))
    return this.#sendPage(request, answer, path)
  }

  /**
   * The window opens before its secrets are in place and shows an empty page until then. So does every
   * window that a page of the web opens here: without this server the application would find no account.
   */
  async #sendPage(request: IncomingMessage, answer: ServerResponse, path: string): Promise<void> {
    answer.setHeader('Content-Security-Policy', "frame-ancestors 'self'")
    const place = await this.#page.locate(path === '/' ? 'index.html' : `.${path}`)
    const isDocument = /\.html$/i.test(place)
    if (!isDocument || this.#hasCookie(request)) return sendFile(request, answer, place)
    answer.setHeader('Cache-Control', 'no-store')
    answer.setHeader('Content-Type', 'text/html').end(emptyPage)
  }

  async #sendOwnFile(request: IncomingMessage, answer: ServerResponse, path: string) {
    const from = request.headers['sec-fetch-site']
    const isOurs = (from === 'same-origin' || from === 'none') && this.#hasCookie(request)
    if (!isOurs) return end(answer, 403)
    const place = await this.parts.files.locate(path)
    if (isActive.test(place)) answer.setHeader('Content-Security-Policy', 'sandbox')
    return sendFile(request, answer, place)
  }

  async #answerCall(request: IncomingMessage, answer: ServerResponse, operation: string) {
    if (request.headers.origin !== pageOrigin) return end(answer, 403)
    answer.setHeader('Access-Control-Allow-Origin', pageOrigin)
    if (request.method === 'OPTIONS') {
      answer.setHeader('Access-Control-Allow-Headers', 'content-type, x-host-secret, x-host-input')
      answer.setHeader('Access-Control-Max-Age', '7200')
      return end(answer, 204)
    }
    const secret = request.headers['x-host-secret']
    if (request.method !== 'POST' || !isSame(secret, this.secret)) return end(answer, 403)

    answer.setHeader('Cache-Control', 'no-store')
    answer.setHeader('Content-Type', 'text/plain; charset=utf-8')
    if (operation === 'listen') return this.parts.channels.connect(answer)
    if (!Object.hasOwn(this.parts.operations, operation)) return end(answer, 404)
    return answerCall(request, answer, this.parts.operations[operation as keyof Operations])
  }

  #hasCookie(request: IncomingMessage): boolean {
    const cookies = request.headers.cookie?.split('; ') ?? []
    const ours = cookies.find((cookie) => cookie.startsWith(`${filesCookie}=`))
    return isSame(ours?.slice(filesCookie.length + 1), this.cookie)
  }
}

function isSame(given: unknown, secret: string): boolean {
  return (
    typeof given === 'string' &&
    given.length === secret.length &&
    timingSafeEqual(Buffer.from(given), Buffer.from(secret))
  )
}

function end(answer: ServerResponse, status: number) {
  answer.writeHead(status).end()
}

const statuses: Record<string, number> = { ENOENT: 404, ENOTDIR: 404, EISDIR: 404, EACCES: 403 }

function fail(answer: ServerResponse, error: unknown) {
  if (answer.headersSent) answer.destroy()
  else end(answer, error instanceof URIError ? 400 : (statuses[toHostError(error).code] ?? 500))
}
