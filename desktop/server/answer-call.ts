import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { Bytes, Call, Operations } from './calls.ts'
import { toHostError } from '../failure.ts'

type Operation = (input: unknown, call: Call) => unknown

/**
 * Runs one call of the page. The answer is a line of JSON for every progress and one for the result or
 * the error; bytes that belong to the result follow it.
 */
export async function answerCall(
  request: IncomingMessage,
  answer: ServerResponse,
  operation: Operations[keyof Operations],
): Promise<void> {
  const waiting = new AbortController()
  answer.on('close', () => waiting.abort())
  const write = (line: object) => answer.write(`${JSON.stringify(line)}\n`)
  try {
    const result = await (operation as Operation)(readInput(request), {
      content: request,
      headers: readHeaders(request),
      signal: waiting.signal,
      report: (progress) => write({ progress }),
    })
    const { body, ...record } = (result ?? {}) as { body?: Bytes }
    if (!body) {
      write({ result })
      answer.end()
      return
    }
    write({ result: record, hasBody: true })
    await pipeline(body, answer)
  } catch (error) {
    if (answer.destroyed) return
    write({ error: toHostError(error) })
    answer.end()
  }
}

function readInput({ headers }: IncomingMessage): unknown {
  const text = headers['x-host-input']
  return typeof text === 'string' ? JSON.parse(decodeURIComponent(text)) : undefined
}

function readHeaders({ headers }: IncomingMessage): Record<string, string> {
  const names = ['user-agent', 'accept-language', 'content-type'] as const
  return Object.fromEntries(names.flatMap((name) => (headers[name] ? [[name, headers[name]]] : [])))
}
