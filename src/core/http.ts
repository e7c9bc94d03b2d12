import { param } from './util/form'

export interface HttpRequest {
  method?: 'GET' | 'POST' | 'HEAD'
  url: string
  /** A record is sent as a form, a text or a file as it is. */
  data?: object | string
  headers?: Record<string, string>
  /** Milliseconds; none waits as long as the browser does. */
  timeout?: number
  responseType?: 'text' | 'blob'
}

/** A request whose body is ready to travel. */
export interface RawRequest extends Omit<HttpRequest, 'data'> {
  method: NonNullable<HttpRequest['method']>
  headers: Record<string, string>
  body?: string | Blob
}

export interface RawAnswer {
  /** 0 when no answer came. */
  status: number
  statusText: string
  /** Header names in lower case. */
  headers: Record<string, string>
  body: unknown
}

export interface HttpAnswer<T = unknown> extends Omit<RawAnswer, 'body'> {
  data: T
}

/** Carries requests: the browser's own, or one that the desktop program offers. */
export interface Transport {
  send(request: RawRequest): Promise<RawAnswer>
  sendSync(request: RawRequest): RawAnswer
}

const formType = 'application/x-www-form-urlencoded;charset=utf-8'

/**
 * Talks to sites. Rejects with the answer itself when its status is not a success, or when there is
 * none (`status` 0).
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
    return judge<T>(await this.transport.send(toRaw(request)))
  }

  /** Blocks the page until the answer is there; throws what `request` rejects with. */
  requestSync<T>(request: HttpRequest): HttpAnswer<T> {
    return judge<T>(this.transport.sendSync(toRaw(request)))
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

function judge<T>({ body, ...answer }: RawAnswer): HttpAnswer<T> {
  const data = parseAnswer(body, answer.headers['content-type'] ?? '') as T
  const judged = { ...answer, data }
  if (answer.status < 200 || answer.status > 299) throw judged
  return judged
}

/** Reads texts that look like JSON whatever their type says; leaves everything else untouched. */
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

const browserTransport: Transport = {
  send: (request) =>
    new Promise((resolve) => {
      const call = open(request, true)
      call.timeout = request.timeout ?? 0
      call.responseType = request.responseType ?? 'text'
      call.onloadend = () => resolve(read(call))
      call.send(request.body)
    }),
  sendSync: (request) => {
    const call = open(request, false)
    try {
      call.send(request.body)
    } catch {
      // A lost connection shows as status 0.
    }
    return read(call)
  },
}

function open({ method, url, headers }: RawRequest, isAsync: boolean): XMLHttpRequest {
  const call = new XMLHttpRequest()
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
