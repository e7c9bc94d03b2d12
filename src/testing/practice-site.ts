import { inject } from 'vitest'
import type { SiteKind } from '../../practice-site/content'
import type { Fault } from '../../practice-site/http/faults'
import type { LoggedRequest } from '../../practice-site/site'
import type { SiteState } from '../../practice-site/state'
import type {} from '../../practice-site/testing/context'

/** A deep patch: array elements are addressed by id, and `null` deletes. */
export type Changes<T> = T extends (infer Element)[]
  ? T | Record<number, Changes<Element> | null>
  : T extends object
    ? { [Name in keyof T]?: Changes<T[Name]> | null }
    : T

/** Controls a test's own practice site over HTTP. */
export class PracticeSite {
  constructor(
    /** The address to type into the application. */
    readonly url: string,
  ) {}

  /** Restores the initial state, and clears the faults and the request log. */
  reset(): Promise<void> {
    return this.#control('reset')
  }

  fault(fault: Fault): Promise<void> {
    return this.#control('fault', fault)
  }

  clearFaults(): Promise<void> {
    return this.#control('clear-faults')
  }

  /** Invalidates all tokens issued so far. */
  expireTokens(): Promise<void> {
    return this.#control('expire-tokens')
  }

  /** The request log, oldest first, filtered by a part of the URL or function name. */
  async requests(about = ''): Promise<LoggedRequest[]> {
    const requests = await this.#control<LoggedRequest[]>('requests')
    return requests.filter(({ address, called }) => `${address} ${called}`.includes(about))
  }

  /** A snapshot of the site's state. */
  state(): Promise<SiteState> {
    return this.#control('state')
  }

  change(changes: Changes<SiteState>): Promise<void> {
    return this.#control('change', changes)
  }

  /** Requests a token with the shared password. */
  async signIn(username = 'student'): Promise<{ token: string; privatetoken: string }> {
    const service = 'kelvra_mobile_app'
    const body = new URLSearchParams({ username, password: 'practice', service })
    return (await fetch(`${this.url}/login/token.php`, { method: 'POST', body })).json()
  }

  async #control<T>(command: string, sent?: unknown): Promise<T> {
    const body = sent === undefined ? undefined : JSON.stringify(sent)
    const answer = await fetch(`${this.url}/control/${command}`, { method: 'POST', body })
    if (!answer.ok)
      throw new Error(`The practice site refused "${command}": ${await answer.text()}`)
    return answer.json()
  }
}

/** Opens one more site, for tests that need several. */
export async function openPracticeSite(kind: SiteKind = 'college'): Promise<PracticeSite> {
  const address = `${inject('practiceServer')}/control/open`
  const answer = await fetch(address, { method: 'POST', body: JSON.stringify({ kind }) })
  return new PracticeSite((await answer.json()).url)
}

/** The test file's own site. */
export const practiceSite = await openPracticeSite()
