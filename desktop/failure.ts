import type { HostError } from './host-api.ts'
import { withoutQueries } from './log.ts'

/** An error that reaches the page as a `HostError`. */
export class Failure extends Error {
  constructor(readonly record: HostError) {
    super(record.message)
  }
}

export function refuse(message: string): Failure {
  return new Failure({ code: 'EACCES', message })
}

/** The errors that a bug in the program throws. Libraries throw others, and Node's errors have a code. */
const faults = [RangeError, ReferenceError, SyntaxError, TypeError]

export function toHostError(error: unknown): HostError {
  if (error instanceof Failure) return error.record
  const { code, message, stack } = error as NodeJS.ErrnoException
  if (typeof code === 'string') return { code, message }
  if (faults.some((kind) => error instanceof kind)) console.error(withoutQueries(stack))
  return { code: 'FAILED', message: message || String(error) }
}
