import { debuglog } from 'node:util'

/** Prints with `NODE_DEBUG=kelvra`. */
const debug = debuglog('kelvra')

/** A rejection handler for a failure that is ignored on purpose: `work.catch(ignore('close it'))`. */
export function ignore(attempt: string): (failure: unknown) => undefined {
  return (failure) => {
    debug('Could not %s: %s', attempt, withoutQueries(failure))
  }
}

/** A failure as text, without the queries of the URLs that it quotes: these may hold a token. */
export function withoutQueries(failure: unknown): string {
  return String(failure).replace(/\?\S+/g, '')
}
