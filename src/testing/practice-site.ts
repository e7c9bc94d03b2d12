import { inject } from 'vitest'
import type { SiteKind } from '../../practice-site/content'
import type { Fault } from '../../practice-site/faults'
import type { LoggedRequest } from '../../practice-site/site'
import type { SiteState } from '../../practice-site/state'
import type {} from '../../practice-site/testing/context'

/** Changes at any depth; elements of lists by their id, `null` removes. */
export type Changes<T> = T extends (infer Element)[]
  ? T | Record<number, Changes<Element> | null>
  : T extends object
    ? { [Name in keyof T]?: Changes<T[Name]> | null }
    : T

/** A site of the platform that a test has for itself. */
export class PracticeSite {
  constructor(
    /** The address to type into the application. */
    readonly url: string,
  ) {}

  /** Back to how the site began, with no faults and nothing asked. */
  reset(): Promise<void> {
    return this.#tell('reset')
  }

  /** Lets something go wrong from now on. */
  fault(fault: Fault): Promise<void> {
    return this.#tell('fault', fault)
  }

  clearFaults(): Promise<void> {
    return this.#tell('clear-faults')
  }

  /** Makes every token worthless that the site gave out so far. */
  expireTokens(): Promise<void> {
    return this.#tell('expire-tokens')
  }

  /** What was asked so far, oldest first; only what holds the text in its address or function name. */
  async requests(about = ''): Promise<LoggedRequest[]> {
    const requests = await this.#tell<LoggedRequest[]>('requests')
    return requests.filter(({ address, called }) => `${address} ${called}`.includes(about))
  }

  /** Everything that the site knows now. */
  state(): Promise<SiteState> {
    return this.#tell('state')
  }

  change(changes: Changes<SiteState>): Promise<void> {
    return this.#tell('change', changes)
  }

  /** A token as the site gives it for a name and the password that everybody has. */
  async signIn(username = 'student'): Promise<{ token: string; privatetoken: string }> {
    const service = 'kelvra_mobile_app'
    const body = new URLSearchParams({ username, password: 'practice', service })
    return (await fetch(`${this.url}/login/token.php`, { method: 'POST', body })).json()
  }

  async #tell<T>(command: string, sent?: unknown): Promise<T> {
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
