import { ref, shallowReactive } from 'vue'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventRemoteAddonsLoaded,
  qxCoreEventSiteUpdated,
} from '@/core/events'
import type { Site } from './site'

/** What a feature adds to a place that others can add to, such as the side menu. */
export interface Handler {
  /** Whether the current site can use it; yes when absent, no when it fails. */
  isEnabled?(): unknown
}

interface Registration<H> {
  source: HandlerSource<H>
  priority: number
  /** Made on first use. */
  handler?: H
}

export interface EnabledHandler<H> {
  key: string
  handler: H
  priority: number
}

/**
 * Handlers by name, and which of them the current site can use. That is worked out anew whenever
 * somebody signs in, the site changes or add-ons arrive from it; only the newest working-out counts,
 * and only for the site it began with. A subclass names what sites may switch off:
 *
 *   protected override featureName(key: string) {
 *     return `$qxSideMenuDelegate_${key}`
 *   }
 */
export class HandlerRegistry<H extends Handler> {
  readonly #registrations = new Map<string, Registration<H>>()
  readonly #enabled = new Map<string, EnabledHandler<H>>()
  readonly #entries = shallowReactive<EnabledHandler<H>[]>([])
  readonly #isLoaded = ref(false)
  #latestUpdate = 0

  /** What the log calls a handler. */
  protected readonly kind: string = 'handler'

  /** Whether the entries go when the user signs out, rather than when the next site's arrive. */
  protected readonly clearsAtLogout: boolean = false

  constructor(protected readonly qx: Services) {
    const update = () => void this.update()
    qx.$qxEvents.on(qxCoreEventLogin, update)
    qx.$qxEvents.on(qxCoreEventSiteUpdated, update)
    qx.$qxEvents.on(qxCoreEventRemoteAddonsLoaded, update)
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      if (this.clearsAtLogout) this.clear()
    })
    // Nobody may have asked for this registry before somebody signed in.
    queueMicrotask(() => {
      if (this.#site) update()
    })
  }

  /** The name by which a site switches the handler off; none when sites cannot. */
  protected featureName(_key: string): string | undefined {
    return undefined
  }

  /** Answers false, and keeps the first registration, when the key is taken. */
  register(key: string, source: HandlerSource<H>, priority = 100): boolean {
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
    const update = ++this.#latestUpdate
    await Promise.all(
      [...this.#registrations].map(([key, { priority }]) => this.#decide(key, priority, update)),
    )
    if (update !== this.#latestUpdate || !this.#site) return true
    const enabled = [...this.#enabled.values()].sort((a, b) => b.priority - a.priority)
    this.#entries.splice(0, this.#entries.length, ...enabled)
    this.#isLoaded.value = true
    return true
  }

  /**
   * What the current site can use, highest priority first. It is one and the same list for the whole
   * run, so that a screen which holds it sees it change.
   */
  get entries(): readonly EnabledHandler<H>[] {
    return this.#entries
  }

  /** Whether the entries are those of the current site; screens wait until then. */
  get isLoaded(): boolean {
    return this.#isLoaded.value
  }

  clear() {
    this.#entries.length = 0
    this.#isLoaded.value = false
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

  async #decide(key: string, priority: number, update: number) {
    const site = this.#site
    if (!site) return
    const handler = await this.#findUsable(key, site)
    const isCurrent = update === this.#latestUpdate && this.#site?.getId() === site.getId()
    if (!isCurrent) return
    if (handler) this.#enabled.set(key, { key, handler, priority })
    else this.#enabled.delete(key)
  }

  async #findUsable(key: string, site: Site): Promise<H | undefined> {
    const feature = this.featureName(key)
    if (feature && site.isFeatureDisabled(feature)) return undefined
    try {
      const handler = this.getRegistered(key)
      const isEnabled = !handler?.isEnabled || (await handler.isEnabled())
      return isEnabled ? handler : undefined
    } catch {
      return undefined
    }
  }

  get #site(): Site | undefined {
    return this.qx.$qxSitesManager.getCurrentSite()
  }
}
