/*
 * Connects one HTTP request to one operation: input and forwarded headers are read from the
 * request, the operation runs, and its progress, result or error is written back as lines. The
 * status does not tell success from failure, since progress may have been sent long before an
 * operation fails.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { Bytes, Call, Operations } from './calls.ts'
import { toHostError } from '../failure.ts'

type Operation = (input: unknown, call: Call) => unknown

/**
 * Runs one call of the page. The response is newline-delimited JSON: a line per progress report,
 * then one with the result or error. A binary result follows as raw bytes.
 */
export async function answerCall(
  request: IncomingMessage,
  response: ServerResponse,
  operation: Operations[keyof Operations],
): Promise<void> {
  const waiting = new AbortController()
  // `close` also follows a complete response, when there is nothing left to abort.
  response.on('close', () => waiting.abort())
  const write = (line: object) => response.write(`${JSON.stringify(line)}\n`)
  try {
    // `readInput` runs inside the `try`, so malformed input is answered with an error line as
    // well.
    const result = await (operation as Operation)(readInput(request), {
      content: request,
      headers: readHeaders(request),
      signal: waiting.signal,
      report: (progress) => write({ progress }),
    })
    const { body, ...record } = (result ?? {}) as { body?: Bytes }
    if (!body) {
      // Writes `result`, not `record`, which would take a string apart. For an operation without a
      // result the line is `{}`, as JSON drops `undefined`.
      write({ result })
      response.end()
      return
    }
    write({ result: record, hasBody: true })
    await pipeline(body, response)
  } catch (error) {
    // If the page has left or `pipeline` has failed, the response is destroyed and can take no
    // error line.
    if (response.destroyed) return
    write({ error: toHostError(error) })
    response.end()
  }
}

function readInput({ headers }: IncomingMessage): unknown {
  // Percent-encoded because header values cannot carry arbitrary Unicode text.
  const text = headers['x-host-input']
  return typeof text === 'string' ? JSON.parse(decodeURIComponent(text)) : undefined
}

function readHeaders({ headers }: IncomingMessage): Record<string, string> {
  const names = ['user-agent', 'accept-language', 'content-type'] as const
  return Object.fromEntries(names.flatMap((name) => (headers[name] ? [[name, headers[name]]] : [])))
}
