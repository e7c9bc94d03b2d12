type Level = 'debug' | 'info' | 'warn' | 'error'

/** A logger that prefixes its messages with a name. */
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

/** A rejection handler for a failure that is ignored on purpose: `work.catch(ignore('log the view'))`. */
export function ignore(attempt: string): (failure: unknown) => undefined {
  return (failure) => void console.debug(`Could not ${attempt}:`, failure)
}

declare module './services' {
  interface Services {
    $qxLog: Log
  }
}
