import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pageOrigin, readHost } from './addresses.ts'
import { answerCall } from './answer-call.ts'
import type { Operations } from './calls.ts'
import type { Channels } from './channels.ts'
import type { ContentSites } from './content-sites.ts'
import { toHostError } from '../failure.ts'
import type { Folder } from '../files/folder.ts'
import { contentType, mimeType } from './mime-types.ts'
import { isContentPage, type PageFiles } from './page-files.ts'
import { sendFile } from './send-file.ts'

export const filesCookie = 'qx-files'

/** MIME types of documents that could run scripts on the application's origin. */
const activeType = /html|xml|xsl|multipart/

interface Parts {
  page: PageFiles
  files: Folder
  content: ContentSites
  channels: Channels
  operations: Operations
}

/**
 * Serves the page, the application's files, downloaded pages and the host API on loopback.
 *
 * Two secrets per run keep everybody else out. API calls need `secret`, which only the main window's
 * document knows. Files are loaded by the browser itself, for images and media, and need the
 * SameSite cookie `filesCookie`.
 */
export class HostServer {
  /**
   * 32 random bytes give 43 characters of base64url, which need no escaping in a header or a
   * cookie.
   */
  readonly secret = randomBytes(32).toString('base64url')
  readonly cookie = randomBytes(32).toString('base64url')
  readonly #server: Server

  constructor(private readonly parts: Parts) {
    // Allows a large header, in which a call's input travels.
    this.#server = createServer({ maxHeaderSize: 1 << 20 }, (request, response) => {
      // Node does not handle the promise of a request listener, so a rejection must be caught here
      // or the request would stay unanswered.
      this.#handle(request, response).catch((error) => fail(response, error))
    })
    this.#server.keepAliveTimeout = 10 * 60_000
  }

  async listen(port = 0): Promise<number> {
    // Port 0 lets the system pick a free port, so the real one is read from the address
    // afterwards. A port already in use rejects through `error`.
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject).listen(port, '127.0.0.1', resolve)
    })
    return (this.#server.address() as AddressInfo).port
  }

  async close(): Promise<void> {
    // The callback of `close` waits for open connections, so these are cut next; a long response
    // would otherwise hold up the end.
    const isClosed = new Promise((resolve) => this.#server.close(resolve))
    this.#server.closeAllConnections()
    await isClosed
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const destination = readHost(request.headers.host)
    if (!destination) return end(response, 421)
    // The query is cut off before decoding, so an encoded question mark stays in the name:
    // `/files/a%3Fb?x=1` becomes `/files/a?b`. A malformed escape throws a URIError, which `fail`
    // answers with 400.
    const path = decodeURIComponent((request.url ?? '/').split(/[?#]/)[0])

    if (destination.kind === 'content') {
      const folder = this.parts.content.find(destination.label)
      // A service worker of the package's own could answer for the wrapper pages.
      if (!folder || request.headers['service-worker']) return end(response, 404)
      response.setHeader('Content-Security-Policy', `frame-ancestors 'self' ${pageOrigin}`)
      if (isContentPage(path)) return this.parts.page.send(request, response, path)
      // A trailing slash stands for the index page: `/unit/` is looked up as `./unit/index.html`.
      const resolved = await folder.locate(`.${path.replace(/\/$/, '/index.html')}`)
      const type = await contentType(resolved)
      // Matches both `iframe` and `frame`. Any other request for the same address gets the PDF
      // itself.
      const isFramed = request.headers['sec-fetch-dest']?.endsWith('frame')
      if (isFramed && type === 'application/pdf')
        return this.parts.page.send(request, response, '/qx-content/pdf.html')
      return sendFile(request, response, resolved, type)
    }
    if (path.startsWith('/host/')) return this.#handleCall(request, response, path.slice(6))
    if (destination.kind === 'calls') return end(response, 404)
    if (path.startsWith('/files/')) return this.#sendOwnFile(request, response, path.slice(7))
    return this.parts.page.send(request, response, path)
  }

  async #sendOwnFile(request: IncomingMessage, response: ServerResponse, path: string) {
    const from = request.headers['sec-fetch-site']
    // `none` means that the user started the request, as by typing the address. A missing header
    // is refused, even with the cookie.
    const isOurs = (from === 'same-origin' || from === 'none') && this.#hasCookie(request)
    // The page's policy trusts scripts of its own origin, which must not include downloaded ones.
    const isScript = /script|worker|worklet/.test(request.headers['sec-fetch-dest'] ?? '')
    if (!isOurs || isScript) return end(response, 403)
    const resolved = await this.parts.files.locate(path)
    if (activeType.test(mimeType(resolved)))
      response.setHeader('Content-Security-Policy', 'sandbox')
    return sendFile(request, response, resolved)
  }

  async #handleCall(request: IncomingMessage, response: ServerResponse, operation: string) {
    if (request.headers.origin !== pageOrigin) return end(response, 403)
    response.setHeader('Access-Control-Allow-Origin', pageOrigin)
    // Browsers send a preflight without the secret, so it has to be answered before the secret is
    // checked.
    if (request.method === 'OPTIONS') {
      response.setHeader(
        'Access-Control-Allow-Headers',
        'content-type, x-host-secret, x-host-input',
      )
      response.setHeader('Access-Control-Max-Age', '7200')
      return end(response, 204)
    }
    const secret = request.headers['x-host-secret']
    if (request.method !== 'POST' || !isSame(secret, this.secret)) return end(response, 403)

    response.setHeader('Cache-Control', 'no-store')
    response.setHeader('Content-Type', 'text/plain; charset=utf-8')
    if (operation === 'listen') return this.parts.channels.connect(response)
    // Keeps inherited names such as `constructor` from counting as operations.
    if (!Object.hasOwn(this.parts.operations, operation)) return end(response, 404)
    return answerCall(request, response, this.parts.operations[operation as keyof Operations])
  }

  #hasCookie(request: IncomingMessage): boolean {
    const cookies = request.headers.cookie?.split('; ') ?? []
    const ours = cookies.find((cookie) => cookie.startsWith(`${filesCookie}=`))
    return isSame(ours?.slice(filesCookie.length + 1), this.cookie)
  }
}

/**
 * A missing header arrives as undefined and counts as different.
 */
function isSame(given: unknown, secret: string): boolean {
  return (
    typeof given === 'string' &&
    given.length === secret.length &&
    timingSafeEqual(Buffer.from(given), Buffer.from(secret))
  )
}

function end(response: ServerResponse, status: number) {
  response.writeHead(status).end()
}

const statuses: Record<string, number> = { ENOENT: 404, ENOTDIR: 404, EISDIR: 404, EACCES: 403 }

function fail(response: ServerResponse, error: unknown) {
  // Once the headers are out, the status cannot change; cutting the connection shows the browser
  // that the body is incomplete.
  if (response.headersSent) response.destroy()
  else end(response, error instanceof URIError ? 400 : (statuses[toHostError(error).code] ?? 500))
}
