import type { Fault } from './http/faults.ts'
import type { SiteState } from './state.ts'

/** An entry of the request log. */
export interface LoggedRequest {
  method: string
  /** Relative to the site, with its query. */
  address: string
  /** The function that was called, if any, with its parameters. */
  called?: string
  parameters?: unknown
  headers: Record<string, string>
  status: number
}

/** A site of the platform that lives in memory. */
export class PracticeSite {
  state: SiteState
  faults: Fault[] = []
  requests: LoggedRequest[] = []
  /** For a test in Node: decides the fault of each request, which waits for it. */
  intercept?: (request: LoggedRequest) => Promise<Fault>
  #held: (() => void)[] = []

  constructor(
    /** Without a slash at its end. */
    readonly url: string,
    private readonly makeState: (url: string) => SiteState,
    /** Faults that are part of the site. */
    private readonly usualFaults: Fault[] = [],
  ) {
    this.state = makeState(url)
    this.clearFaults()
  }

  /** Signs everybody out everywhere. */
  expireTokens() {
    for (const user of this.state.users) user.tokenGeneration += 1
    this.state.sessions = {}
  }

  /** Removes all injected faults, and lets the requests that they hold go on. */
  clearFaults() {
    this.faults = structuredClone(this.usualFaults)
    for (const release of this.#held.splice(0)) release()
  }

  faultsCleared(): Promise<void> {
    return new Promise((resolve) => this.#held.push(resolve))
  }

  /** Restores the initial state. The initial tokens stay valid. */
  reset() {
    this.state = this.makeState(this.url)
    this.clearFaults()
    this.requests = []
  }
}
