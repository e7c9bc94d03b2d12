import { resolveObject, type Resolvable } from './resolve'
import type { Services } from './services'

export interface Handler {
  /** Whether the current site can use it; a failure counts as no. */
  isEnabled?(): unknown
}

/** What a registry has to know of the site that is signed in. */
export interface RegistrySite {
  id: string
  isFeatureDisabled(name: string): boolean
}

interface Registration<H> {
  source: Resolvable<H | (() => H)>
  priority: number
  handler?: H
}

export interface EnabledHandler<H> {
  key: string
  handler: H
  priority: number
}

/**
 * Handlers by name, made on first use, and the set of them that the current site can use. Each
 * `update` works that set out anew; only the newest one counts, and only for the site it began with.
 */
export abstract class HandlerRegistry<H extends Handler> {
  readonly #registrations = new Map<string, Registration<H>>()
  readonly #enabled = new Map<string, EnabledHandler<H>>()
  #newest = 0

  /** What the log calls a handler. */
  protected readonly kind: string = 'handler'

  constructor(protected readonly qx: Services) {}

  /** The site that is signed in, if any. */
  protected abstract site(): RegistrySite | undefined

  /** The name by which a site switches the handler off; none when sites cannot. */
  protected featureName(_key: string): string | undefined {
    return undefined
  }

  /** Called when a newest update is complete. */
  protected updated() {}

  /** Answers false, and keeps the first registration, when the key is taken. */
  register(key: string, source: Resolvable<H | (() => H)>, priority = 100): boolean {
    if (this.#registrations.has(key)) {
      console.log(`'${key}' is already registered as ${this.kind}.`)
      return false
    }
    console.debug(`Registered '${key}' as ${this.kind}.`)
    this.#registrations.set(key, { source, priority })
    return true
  }

  /** Works out which handlers the current site can use. Never fails. */
  async update(): Promise<true> {
    const run = ++this.#newest
    await Promise.all([...this.#registrations.keys()].map((key) => this.#decide(key, run)))
    if (run === this.#newest) this.updated()
    return true
  }

  async #decide(key: string, run: number) {
    const site = this.site()
    const enabled = !!site && (await this.#isUsable(key, site))
    const isCurrent = run === this.#newest && site && this.site()?.id === site.id
    if (!isCurrent) return
    const handler = enabled && this.getRegistered(key)
    if (handler) {
      this.#enabled.set(key, { key, handler, priority: this.#registrations.get(key)!.priority })
    } else {
      this.#enabled.delete(key)
    }
  }

  async #isUsable(key: string, site: RegistrySite): Promise<boolean> {
    const feature = this.featureName(key)
    if (feature && site.isFeatureDisabled(feature)) return false
    try {
      const handler = this.getRegistered(key)
      return !!handler && (handler.isEnabled ? !!(await handler.isEnabled()) : true)
    } catch {
      return false
    }
  }

  has(key: string): boolean {
    return this.#enabled.has(key)
  }

  /** The handler, when the current site can use it. */
  get(key: string): H | undefined {
    return this.#enabled.get(key)?.handler
  }

  /** The handler, whether or not the current site can use it. */
  getRegistered(key: string): H | undefined {
    const registration = this.#registrations.get(key)
    if (!registration) return undefined
    registration.handler ??= resolveObject(this.qx, registration.source, true) as H
    return registration.handler
  }

  /** What the current site can use, highest priority first. */
  enabled(): EnabledHandler<H>[] {
    return [...this.#enabled.values()].sort((a, b) => b.priority - a.priority)
  }
}
