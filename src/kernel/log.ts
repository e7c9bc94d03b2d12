// The type checks for Node do not include the file that is augmented below unless something imports it.
import type {} from './services'

type Level = 'debug' | 'info' | 'warn' | 'error'

/** Writes messages to the console. One made by `getInstance` of `Log` puts a name before them. */
export type Logger = Record<Level, (message: unknown, ...more: unknown[]) => void>

export class Log implements Logger {
  readonly #loggers = new Map<string, Logger>()

  debug = (message: unknown, ...more: unknown[]) => console.debug(message, ...more)
  info = (message: unknown, ...more: unknown[]) => console.info(message, ...more)
  warn = (message: unknown, ...more: unknown[]) => console.warn(message, ...more)
  error = (message: unknown, ...more: unknown[]) => console.error(message, ...more)

  /** The logger of a service or screen, such as "$qxSitesManager". */
  getInstance(name: string): Logger {
    const known = this.#loggers.get(name)
    if (known) return known
    const write =
      (level: Level) =>
      (message: unknown, ...more: unknown[]) =>
        this[level](`${name}: ${message}`, ...more)
    const logger = {
      debug: write('debug'),
      info: write('info'),
      warn: write('warn'),
      error: write('error'),
    }
    this.#loggers.set(name, logger)
    return logger
  }
}

/** An error that the program foresees, such as a missing file, and not a fault in the program. */
export class ExpectedError extends Error {}

/** DOMExceptions that correct calls cause. Any other, such as a DataCloneError, is a fault in the program. */
const expectedExceptions = new Set([
  'AbortError',
  'ConstraintError',
  'EncodingError',
  // Removing a folder that is not empty raises this.
  'InvalidModificationError',
  'NetworkError',
  'NotAllowedError',
  'NotReadableError',
  'QuotaExceededError',
  'TimeoutError',
  'UnknownError',
])

/**
 * Whether a failure is a fault in the program. Failures of sites and users are texts or records, not errors.
 */
export function isProgrammingError(failure: unknown): failure is Error {
  if (failure instanceof DOMException) return !expectedExceptions.has(failure.name)
  return failure instanceof Error && !(failure instanceof ExpectedError)
}

/** The errors logged so far: several handlers may report the same one. */
const logged = new WeakSet<Error>()

/** Logs a failure that is not passed on: programming errors once, as errors, others only for debugging. */
export function logFailure(context: string, failure: unknown) {
  const isNewFault = isProgrammingError(failure) && !logged.has(failure)
  if (isNewFault) logged.add(failure)
  console[isNewFault ? 'error' : 'debug'](`${context}:`, failure)
}

/**
 * A rejection handler for a failure that is ignored on purpose: `work.catch(ignore('log the view'))`.
 * What `instead` returns takes the place of the result.
 */
export function ignore(attempt: string): (failure: unknown) => undefined
export function ignore<T>(attempt: string, instead: () => T): (failure: unknown) => T
export function ignore(attempt: string, instead?: () => unknown) {
  return (failure: unknown) => {
    logFailure(`Could not ${attempt}`, failure)
    return instead?.()
  }
}

declare module './services' {
  interface Services {
    $qxLog: Log
  }
}
