import { Headers, fetch, type RequestInit, type Response } from 'undici'
import { staysOnSite } from '../../src/core/util/redirects.ts'
import type { Bytes, Call } from '../server/calls.ts'
import { Failure } from '../failure.ts'
import type { HostAnswer } from '../host-api.ts'
import { createDispatcher } from './site-route.ts'

let dispatcher: ReturnType<typeof createDispatcher> | undefined
/** Made at the first request, not while the program starts. */
const getDispatcher = () => (dispatcher ??= createDispatcher())

type SendOptions = RequestInit & { isIdempotent?: boolean }

/** What a keep-alive socket fails with when the server has closed it just before its reuse. */
const staleSocketCodes = ['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']
/** How often a request is sent again after a stale socket: the pool's next socket may be just as old. */
const maxResends = 2

/**
 * Sends a request. Resolves for any HTTP status; rejects with a `Failure` when there is no response. After a
 * stale socket only an idempotent request is sent again: the site may have handled the first one.
 */
export async function send(url: string, call: Call, options: SendOptions): Promise<Response> {
  const { method = 'GET', isIdempotent = ['GET', 'HEAD'].includes(method), ...request } = options
  for (let resends = 0; ; resends++) {
    try {
      return await fetch(url, {
        dispatcher: getDispatcher(),
        signal: call.signal,
        method,
        ...request,
      })
    } catch (error) {
      const failure = toFailure(error, call)
      const isStale = staleSocketCodes.includes(failure.message)
      if (!isStale || !isIdempotent || resends === maxResends) throw failure
    }
  }
}

/**
 * Makes undici's first request, which reads the trusted certificates and compiles the HTTP parser. Both are
 * slow. Otherwise the page's first call to the site would pay for that, and start-up waits for that call.
 */
export async function warmUp(loopbackPort: number): Promise<void> {
  const response = await fetch(`http://127.0.0.1:${loopbackPort}/`, { dispatcher: getDispatcher() })
  await response.arrayBuffer()
}

/** Not by AbortSignal.any: Node 20 garbage-collects a timeout signal inside it, which then never fires. */
export function withTimeout(signal: AbortSignal, milliseconds: number): AbortSignal {
  const controller = new AbortController()
  const timer = setTimeout(abort, milliseconds)
  function abort() {
    clearTimeout(timer)
    controller.abort()
  }
  if (signal.aborted) abort()
  else signal.addEventListener('abort', abort)
  return controller.signal
}

const maxRedirects = 5

/**
 * Sends a request with a body, which holds the token or a password. Redirects are followed only within
 * the site; any other comes back as the response. `body` is called again for each hop.
 *
 * Browsers turn a POST into a GET also after a 301 or 302. But these come from sites that have moved, for example
 * to https, and want the POST there.
 */
export async function sendWithinSite(
  url: string,
  call: Call,
  { body, ...options }: Omit<SendOptions, 'body'> & { body(): RequestInit['body'] },
): Promise<Response> {
  let request: SendOptions = { ...options, body: body(), redirect: 'manual' }
  for (let hops = 0; ; hops++) {
    const response = await send(url, call, request)
    const next = redirectTarget(response)
    if (!next || hops === maxRedirects || !staysOnSite(url, next)) return response
    await response.body?.cancel()
    url = next.href
    if (response.status === 303) request = toGet(request)
    else if (request.method !== 'GET') request = { ...request, body: body() }
  }
}

function redirectTarget({ status, headers, url }: Response): URL | undefined {
  const location = [301, 302, 303, 307, 308].includes(status) && headers.get('location')
  return location && URL.canParse(location, url) ? new URL(location, url) : undefined
}

function toGet(request: RequestInit): RequestInit {
  const headers = new Headers(request.headers)
  for (const name of ['content-length', 'content-type']) headers.delete(name)
  return { ...request, method: 'GET', headers, body: undefined }
}

/** Streams a response body. A broken connection is a failure, not the end of the stream. */
export async function* receive(response: Response, call: Call): Bytes {
  try {
    yield* response.body ?? []
  } catch (error) {
    throw toFailure(error, call)
  }
}

function toFailure(error: unknown, { signal }: Call): Failure {
  if (signal.aborted) return new Failure({ code: 'ABORT', message: 'The request was ended.' })
  // Only the error code: the message may quote a URL with a token.
  const reason = ((error as Error).cause as NodeJS.ErrnoException | undefined)?.code
  return new Failure({ code: 'CONNECTION', message: reason ?? 'The site does not answer.' })
}

export function describe({ status, statusText, headers }: Response): HostAnswer {
  return { status, statusText, headers: Object.fromEntries(headers) }
}

/** Joins header records. Later headers replace earlier ones, whatever their case. */
export function joinHeaders(...records: (Record<string, string> | undefined)[]): Headers {
  const headers = new Headers()
  for (const [name, value] of records.flatMap((record) => Object.entries(record ?? {}))) {
    // undici manages Connection itself. Header values are Latin-1, so send other text as UTF-8
    // bytes.
    if (name.toLowerCase() !== 'connection') {
      headers.set(name, /[^\0-\xff]/.test(value) ? Buffer.from(value).toString('latin1') : value)
    }
  }
  return headers
}

/** Milliseconds between two progress reports. */
const reportInterval = 50

/** Passes a stream through and reports its progress. */
export async function* withProgress(content: Bytes, total: number, call: Call): Bytes {
  let loaded = 0
  let reported = 0
  for await (const chunk of content) {
    loaded += chunk.length
    if (performance.now() - reported > reportInterval) {
      call.report({ loaded, total })
      reported = performance.now()
    }
    yield chunk
  }
  call.report({ loaded, total })
}

/** Passes a stream through until it gets too long, and then fails. */
export async function* withLimit(content: Bytes, maxBytes = Infinity): Bytes {
  let size = 0
  for await (const chunk of content) {
    size += chunk.length
    if (size > maxBytes) throw new Failure({ code: 'CONNECTION', message: 'Too long a response.' })
    yield chunk
  }
}

export async function readAll(content: Bytes): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  for await (const chunk of content) chunks.push(chunk)
  return Buffer.concat(chunks)
}
