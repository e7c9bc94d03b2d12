import { ignore, logFailure } from '@/kernel/log'
import { createSiteBoundRequest } from './site-bound-request'
import { param } from './util/form'
import { IdleTimeout } from './util/idle-timeout'
import { limitTo } from './util/promises'

export interface HttpRequest {
  method?: 'GET' | 'POST' | 'HEAD'
  url: string
  /** An object is form-encoded; a string or a Blob is sent as it is. */
  data?: object | string
  headers?: Record<string, string>
  /** Milliseconds for the whole request. Without it, only a request that comes to a standstill ends. */
  timeout?: number
  /** A longer response is given up. */
  maxBytes?: number
  responseType?: 'text' | 'blob'
  /** Marks a POST that changes nothing, so that the desktop may send it again. */
  isIdempotent?: boolean
}

/** A request with its body encoded. */
export interface RawRequest extends Omit<HttpRequest, 'data'> {
  method: NonNullable<HttpRequest['method']>
  headers: Record<string, string>
  body?: string | Blob
}

export interface RawAnswer {
  /** 0 when there was no response. */
  status: number
  statusText: string
  /** Header names in lower case. */
  headers: Record<string, string>
  body: unknown
}

export interface HttpAnswer<T = unknown> extends Omit<RawAnswer, 'body'> {
  data: T
}

/** Sends requests: XMLHttpRequest in a browser, the main process on the desktop. */
export interface Transport {
  send(request: RawRequest): Promise<RawAnswer>
  sendSync(request: RawRequest): RawAnswer
}

const formType = 'application/x-www-form-urlencoded;charset=utf-8'

/**
 * The HTTP client. Rejects with the response when its status is not 2xx, which includes 0 for no
 * response.
 */
export class Http {
  transport: Transport = browserTransport

  get<T>(url: string, options: Partial<HttpRequest> = {}): Promise<HttpAnswer<T>> {
    return this.request<T>({ ...options, url })
  }

  post<T>(
    url: string,
    data: object | string,
    options: Partial<HttpRequest> = {},
  ): Promise<HttpAnswer<T>> {
    return this.request<T>({ ...options, method: 'POST', url, data })
  }

  async request<T>(request: HttpRequest): Promise<HttpAnswer<T>> {
    try {
      return toAnswer<T>(await this.transport.send(toRaw(request)))
    } catch (failure) {
      // Logged here, since callers take every failure for a response, and would drop an `Error`.
      logFailure('A request failed', failure)
      throw failure
    }
  }

  /** Synchronous; throws what `request` rejects with. */
  requestSync<T>(request: HttpRequest): HttpAnswer<T> {
    return toAnswer<T>(this.transport.sendSync(toRaw(request)))
  }
}

function toRaw({ data, headers = {}, method = 'GET', ...request }: HttpRequest): RawRequest {
  return {
    ...request,
    method,
    headers: { ...(method === 'POST' && { 'Content-Type': formType }), ...headers },
    body: typeof data === 'object' && !(data instanceof Blob) ? param(data) : data,
  }
}

function toAnswer<T>({ body, ...answer }: RawAnswer): HttpAnswer<T> {
  const data = parseAnswer(body, answer.headers['content-type'] ?? '') as T
  const parsed = { ...answer, data }
  if (answer.status < 200 || answer.status > 299) throw parsed
  return parsed
}

/**
 * Parses a body that looks like JSON, whatever its content type. Returns anything else unchanged.
 */
export function parseAnswer(body: unknown, contentType: string): unknown {
  if (typeof body !== 'string') return body
  const text = body.replace(/^\)\]\}',?\n/, '').trim()
  if (!text || (!contentType.startsWith('application/json') && !looksLikeJson(text, contentType))) {
    return body
  }
  try {
    return JSON.parse(text)
  } catch {
    return body
  }
}

function looksLikeJson(text: string, contentType: string): boolean {
  return !contentType.includes('text/rtf') && /^(\[[^]*\]|\{(?!\{)[^]*\})$/.test(text)
}

/**
 * The number of concurrent requests to one origin. Chromium fails requests when a thousand are pending, and
 * sends only a few at a time, while the timeouts of the others already run.
 */
const maxConcurrent = 30

/** The limits by origin. The latest request goes first, so that nobody waits for a large download. */
const limits = new Map<string, ReturnType<typeof limitTo>>()

function limitOf(url: string) {
  const origin = URL.parse(url, document.baseURI)?.origin ?? ''
  const limit = limits.get(origin) ?? limitTo(maxConcurrent, 'latest')
  limits.set(origin, limit)
  return limit
}

const browserTransport: Transport = {
  send: (request) => limitOf(request.url)(() => sendInBrowser(request)),
  sendSync: (request) => {
    const call = open(request, false)
    try {
      call.send(request.body)
    } catch (error) {
      // The caller sees a network error as status 0.
      ignore('send a synchronous request')(error)
    }
    return read(call)
  },
}

function sendInBrowser(request: RawRequest): Promise<RawAnswer> {
  return new Promise((resolve) => {
    const call = open(request, true)
    const idle = new IdleTimeout()
    idle.signal.addEventListener('abort', () => call.abort())
    call.timeout = request.timeout ?? 0
    call.responseType = request.responseType ?? 'text'
    call.onprogress = ({ loaded }) => {
      idle.restart()
      if (loaded > (request.maxBytes ?? Infinity)) call.abort()
    }
    call.onloadend = () => {
      idle.stop()
      resolve(read(call))
    }
    call.send(request.body)
  })
}

function open({ method, url, headers }: RawRequest, isAsync: boolean): XMLHttpRequest {
  const call = method === 'POST' ? createSiteBoundRequest(url) : new XMLHttpRequest()
  call.open(method, url, isAsync)
  for (const [name, value] of Object.entries(headers)) call.setRequestHeader(name, value)
  return call
}

function read(call: XMLHttpRequest): RawAnswer {
  const lines = call.getAllResponseHeaders().trim().split(/\r?\n/).filter(Boolean)
  const headers = lines.map((line) => [
    line.slice(0, line.indexOf(':')).toLowerCase(),
    line.slice(line.indexOf(':') + 1).trim(),
  ])
  return {
    status: call.status,
    statusText: call.statusText,
    headers: Object.fromEntries(headers),
    body: call.response,
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxHttp: Http
  }
}
