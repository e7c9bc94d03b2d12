import { Headers, fetch, type RequestInit, type Response } from 'undici'
import type { Bytes, Call } from '../server/calls.ts'
import { Failure } from '../failure.ts'
import type { HostAnswer } from '../host-api.ts'
import { findRoute } from './site-route.ts'

const route = findRoute()

/** Sends a request; only an answer of the site counts as success, whatever its status. */
export async function send(url: string, call: Call, options: RequestInit): Promise<Response> {
  try {
    return await fetch(url, { dispatcher: route, signal: call.signal, ...options })
  } catch (error) {
    throw toFailure(error, call)
  }
}

/** The body of an answer; a connection that breaks on the way is a failure, not its end. */
export async function* receive(response: Response, call: Call): Bytes {
  try {
    yield* response.body ?? []
  } catch (error) {
    throw toFailure(error, call)
  }
}

function toFailure(error: unknown, { signal }: Call): Failure {
  if (signal.aborted) return new Failure({ code: 'ABORT', message: 'The request was ended.' })
  // The reason, never the address: it may carry a token.
  const reason = ((error as Error).cause as NodeJS.ErrnoException | undefined)?.code
  return new Failure({ code: 'CONNECTION', message: reason ?? 'The site does not answer.' })
}

export function describe({ status, statusText, headers }: Response): HostAnswer {
  return { status, statusText, headers: Object.fromEntries(headers) }
}

/** Later headers replace earlier ones, whatever their case. */
export function joinHeaders(...records: (Record<string, string> | undefined)[]): Headers {
  const headers = new Headers()
  for (const [name, value] of records.flatMap((record) => Object.entries(record ?? {}))) {
    // The connection is this program's own matter. Headers carry bytes, so other letters go as UTF-8.
    if (name.toLowerCase() !== 'connection') {
      headers.set(name, /[^\0-\xff]/.test(value) ? Buffer.from(value).toString('latin1') : value)
    }
  }
  return headers
}

/** Milliseconds between two reports: more would slow the transfer, and nobody sees more. */
const reportInterval = 50

/** Reports how much of something has passed. */
export async function* count(content: Bytes, total: number, call: Call): Bytes {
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

export async function readAll(content: Bytes): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  for await (const chunk of content) chunks.push(chunk)
  return Buffer.concat(chunks)
}
