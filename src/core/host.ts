import type { Services } from '@/kernel/services'

/**
 * What the desktop program's main process puts into its own window before the page is read. Other
 * windows and frames do not have it.
 */
export interface HostBridge {
  call(operation: string, input?: unknown): Promise<unknown>
  callSync(operation: string, input?: unknown): unknown
  on(channel: string, listener: (message: unknown) => void): () => void
}

/** The desktop program's main process, as the page sees it. In a plain browser there is none. */
export class Host {
  readonly #bridge = (window as { qxHost?: HostBridge }).qxHost

  constructor(_qx: Services) {}

  get isAvailable(): boolean {
    return !!this.#bridge
  }

  /** Has the main process do something; rejects with its error record. */
  async call<T>(operation: string, input?: unknown): Promise<T> {
    return this.#require().call(operation, input) as Promise<T>
  }

  /** The same, blocking the page until the answer is there. */
  callSync<T>(operation: string, input?: unknown): T {
    return this.#require().callSync(operation, input) as T
  }

  /** Hears what the main process sends on a channel. */
  on<T>(channel: string, listener: (message: T) => void): () => void {
    return this.#bridge?.on(channel, listener as (message: unknown) => void) ?? (() => {})
  }

  #require(): HostBridge {
    if (!this.#bridge) throw new Error('There is no main process outside the desktop program.')
    return this.#bridge
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxHost: Host
  }
}
