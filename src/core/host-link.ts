import type { HostFacts, HostProgress } from '../../desktop/host-api.ts'
import { limitTo } from './util/promises'

/**
 * Injected by the main process as `window.qxHost` before any script runs. The secret authorises
 * calls.
 */
export interface HostIntroduction {
  /** Deleted once the application has read it. */
  secret?: string
  facts: HostFacts
}

export interface HostCallOptions {
  /** The payload that the operation writes or uploads. */
  body?: XMLHttpRequestBodyInit
  signal?: AbortSignal
  onProgress?: (progress: HostProgress) => void
}

/** One line of a response, which is newline-delimited JSON. */
interface Line {
  progress?: unknown
  error?: unknown
  result?: unknown
  /** Whether the remaining bytes are the result's `body`. */
  hasBody?: boolean
}

/**
 * Chromium allows six connections per host name. Long-running calls rotate over this many
 * subdomains, so that they block neither each other nor file requests.
 */
const subdomainCount = 12
const longCalls = new Set(['download', 'http', 'listen', 'unzip', 'upload'])

/** Chromium fails requests when several hundred are pending. */
const maxConcurrentCalls = 100

const lineFeed = 10

/** The HTTP transport for calls to the main process. */
export class HostLink {
  /** The latest call goes first, so that the user does not wait for a large download. */
  readonly #limitLong = limitTo(maxConcurrentCalls, 'latest')
  readonly #limitShort = limitTo(maxConcurrentCalls)
  #subdomain = 0

  constructor(private readonly secret: string) {}

  call(operation: string, input: unknown, options?: HostCallOptions): Promise<unknown> {
    const limit = longCalls.has(operation) ? this.#limitLong : this.#limitShort
    return limit(() => this.#call(operation, input, options))
  }

  async #call(operation: string, input: unknown, options: HostCallOptions = {}): Promise<unknown> {
    const { body, signal, onProgress } = options
    const request = { method: 'POST', headers: this.#headers(input), body, signal }
    // An `Error` is a network failure; the operation's own failures are plain records.
    const fail = (error: unknown): never => {
      if (!(error instanceof Error)) throw error
      throw { code: signal?.aborted ? 'ABORT' : 'CONNECTION', message: error.message }
    }
    const answer = await fetch(this.#address(operation), request).catch(fail)
    if (!answer.ok) throw new Error(`The main process refuses "${operation}".`)
    return readAnswer(answer, onProgress as (progress: unknown) => void).catch(fail)
  }

  callSync(operation: string, input: unknown, body?: XMLHttpRequestBodyInit): unknown {
    const call = new XMLHttpRequest()
    call.open('POST', `/host/${operation}`, false)
    for (const [name, value] of Object.entries(this.#headers(input))) {
      call.setRequestHeader(name, value)
    }
    call.send(body)
    let rest = call.responseText
    for (;;) {
      const end = rest.indexOf('\n')
      if (end < 0) throw new Error(`The main process refuses "${operation}".`)
      const line = JSON.parse(rest.slice(0, end)) as Line
      rest = rest.slice(end + 1)
      if (!line.progress) return settle(line, rest)
    }
  }

  #address(operation: string): string {
    if (!longCalls.has(operation)) return `/host/${operation}`
    this.#subdomain = (this.#subdomain + 1) % subdomainCount
    return `//${this.#subdomain}.${location.host}/host/${operation}`
  }

  #headers(input: unknown): Record<string, string> {
    return {
      'X-Host-Secret': this.secret,
      ...(input !== undefined && { 'X-Host-Input': encodeURIComponent(JSON.stringify(input)) }),
    }
  }
}

async function readAnswer(
  answer: Response,
  onProgress?: (progress: unknown) => void,
): Promise<unknown> {
  // Stream the body only when the caller wants progress.
  const whole = onProgress ? answer : new Response(await answer.arrayBuffer())
  const reader = whole.body!.getReader()
  let rest = new Uint8Array()
  for (;;) {
    const end = rest.indexOf(lineFeed)
    if (end < 0) {
      const { value, done } = await reader.read()
      if (done) throw new Error('The main process closed the connection.')
      rest = join([rest, value])
      continue
    }
    const line = JSON.parse(new TextDecoder().decode(rest.subarray(0, end))) as Line
    rest = rest.subarray(end + 1)
    if (line.progress) {
      onProgress?.(line.progress)
      continue
    }
    return settle(line, await readBytes(rest, reader))
  }
}

function settle({ error, result, hasBody }: Line, body: unknown): unknown {
  if (error) throw error
  return hasBody ? { ...(result as object), body } : result
}

async function readBytes(
  start: Uint8Array<ArrayBuffer>,
  reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>,
): Promise<ArrayBuffer> {
  const parts = [start]
  for (;;) {
    const { value, done } = await reader.read()
    if (done) return join(parts).buffer
    parts.push(value)
  }
}

/**
 * Concatenated by hand: reading a `Blob` needs an IPC round trip that is slower than most calls.
 */
function join(parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(parts.reduce((size, part) => size + part.length, 0))
  let end = 0
  for (const part of parts) {
    joined.set(part, end)
    end += part.length
  }
  return joined
}
