import type { HostError } from './host-api.ts'

/** An error that reaches the page as a `HostError`. */
export class Failure extends Error {
  constructor(readonly record: HostError) {
    super(record.message)
  }
}

export function refuse(message: string): Failure {
  return new Failure({ code: 'EACCES', message })
}

export function toHostError(error: unknown): HostError {
  if (error instanceof Failure) return error.record
  const { code, message } = error as NodeJS.ErrnoException
  return { code: typeof code === 'string' ? code : 'FAILED', message: message || String(error) }
}
