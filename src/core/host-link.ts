import type { HostFacts, HostProgress } from '../../desktop/host-api.ts'
import { limitTo } from './util/promises'

/**
 * What the main process puts into its own window's document before the page is read. Whoever knows the
 * secret can make calls.
 */
export interface HostIntroduction {
  /** Gone once the application has taken it. */
  secret?: string
  facts: HostFacts
}

export interface HostCallOptions {
  /** What an operation writes or sends. */
  body?: XMLHttpRequestBodyInit
  signal?: AbortSignal
  onProgress?: (progress: HostProgress) => void
}

/** One line of an answer. */
interface Line {
  progress?: unknown
  error?: unknown
  result?: unknown
  /** Whether the rest of the answer is the result's `body`. */
  hasBody?: boolean
}

/**
 * The browser opens six connections to a name at most, and some calls wait long for a site. These take
 * turns over several names of the main process, so that they hold up neither each other nor files.
 */
const namesForLongCalls = 12
const longCalls = new Set(['download', 'http', 'listen', 'unzip', 'upload'])

/** The browser refuses requests when more than some hundred wait. */
const mostCalls = 100

const lineFeed = 10

/** Carries calls to the main process. */
export class HostLink {
  readonly #longInTurn = limitTo(mostCalls)
  readonly #inTurn = limitTo(mostCalls)
  #turn = 0

  constructor(private readonly secret: string) {}

  call(operation: string, input: unknown, options?: HostCallOptions): Promise<unknown> {
    const inTurn = longCalls.has(operation) ? this.#longInTurn : this.#inTurn
    return inTurn(() => this.#call(operation, input, options))
  }

  async #call(operation: string, input: unknown, options: HostCallOptions = {}): Promise<unknown> {
    const { body, signal, onProgress } = options
    try {
      const answer = await fetch(this.#address(operation), {
        method: 'POST',
        headers: this.#headers(input),
        body,
        signal,
      })
      if (!answer.ok) throw new Error(`The main process refuses "${operation}".`)
      // Reading step by step is for those who follow the steps.
      const whole = onProgress ? answer : new Response(await answer.arrayBuffer())
      return await readAnswer(whole.body!, onProgress as (progress: unknown) => void)
    } catch (error) {
      if (!(error instanceof Error)) throw error
      const code = signal?.aborted ? 'ABORT' : 'CONNECTION'
      throw { code, message: error.message }
    }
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
    this.#turn = (this.#turn + 1) % namesForLongCalls
    return `//${this.#turn}.${location.host}/host/${operation}`
  }

  #headers(input: unknown): Record<string, string> {
    return {
      'X-Host-Secret': this.secret,
      ...(input !== undefined && { 'X-Host-Input': encodeURIComponent(JSON.stringify(input)) }),
    }
  }
}

async function readAnswer(
  stream: ReadableStream<Uint8Array<ArrayBuffer>>,
  onProgress?: (progress: unknown) => void,
): Promise<unknown> {
  const reader = stream.getReader()
  let rest = new Uint8Array()
  for (;;) {
    const end = rest.indexOf(lineFeed)
    if (end < 0) {
      const { value, done } = await reader.read()
      if (done) throw new Error('The main process broke off.')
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

/** By hand, because a `Blob` asks another process for its bytes, which takes longer than most calls. */
function join(parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(parts.reduce((size, part) => size + part.length, 0))
  let end = 0
  for (const part of parts) {
    joined.set(part, end)
    end += part.length
  }
  return joined
}
