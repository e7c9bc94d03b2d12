import { debuglog } from 'node:util'

/** Prints with `NODE_DEBUG=kelvra`. */
const debug = debuglog('kelvra')

/** A rejection handler for a failure that is ignored on purpose: `work.catch(ignore('close it'))`. */
export function ignore(attempt: string): (failure: unknown) => undefined {
  return (failure) => {
    // Playwright's messages quote URLs, whose query may hold a token.
    debug('Could not %s: %s', attempt, String(failure).replace(/\?\S+/g, ''))
  }
}
