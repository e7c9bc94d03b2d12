import { ref, shallowReactive } from 'vue'
import { Latest } from '@/kernel/latest'
import { isProgrammingError, logFailure } from '@/kernel/log'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventRemoteAddonsLoaded,
  qxCoreEventSiteBack,
  qxCoreEventSiteUpdated,
} from '@/core/events'
import { isAnswer } from '@/core/util/failures'
import { within } from '@/core/util/promises'
import type { Site } from './site'

/** A feature's contribution to an extension point, such as the side menu. */
export interface Handler {
  /**
   * Whether the current site can use it; yes when absent. A refusal of the site counts as no. Any other
   * failure decides nothing, and the handler is asked again once the site answers.
   */
  isEnabled?(): unknown
}

/** Milliseconds that an empty list waits for all checks. Entries whose checks take longer are added later. */
const firstCheckTimeout = 1500

interface Registration<H> {
  source: HandlerSource<H>
  priority: number
  /** Resolved on first use. */
  handler?: H
}

export interface EnabledHandler<H> {
  key: string
  handler: H
  priority: number
}

/**
 * Handlers by name, and which of them the current site can use. That is recomputed on login, on a
 * site update and when remote add-ons have loaded; only the newest recomputation counts, and only for
 * the site it began with. A subclass names the features that sites may disable:
 *
 *   protected override featureName(key: string) {
 *     return `$qxSideMenuDelegate_${key}`
 *   }
 *
 * Some subclasses also have methods under the names that remote add-ons call, such as `updateNavHandlers`.
 */
export class HandlerRegistry<H extends Handler> {
  readonly #registrations = new Map<string, Registration<H>>()
  readonly #enabled = new Map<string, EnabledHandler<H>>()
  readonly #entries = shallowReactive<EnabledHandler<H>[]>([])
  readonly #isLoaded = ref(false)
  readonly #latest = new Latest()
  readonly #unloggedKeys: string[] = []
  /** Handlers whose check has failed without an answer of the site. */
  readonly #undecided = new Set<string>()
  #newestUpdate: Promise<void> = Promise.resolve()
  /** Whether the newest recomputation still counts. */
  #isCurrent = () => false
  /** The site that the enabled handlers belong to. */
  #siteId?: string

  /** What the log calls a handler. */
  protected readonly kind: string = 'handler'

  /** Whether the entries are cleared at logout, rather than replaced at the next login. */
  protected readonly clearsAtLogout: boolean = false

  constructor(protected readonly qx: Services) {
    const update = () => void this.updateHandlers()
    qx.$qxEvents.on(qxCoreEventLogin, update)
    qx.$qxEvents.on(qxCoreEventSiteUpdated, update)
    qx.$qxEvents.on(qxCoreEventRemoteAddonsLoaded, update)
    qx.$qxEvents.on(qxCoreEventSiteBack, () => void this.#askUndecided())
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      if (this.clearsAtLogout) this.clearSiteHandlers()
    })
    // Services are created lazily, so the login event may already have passed.
    queueMicrotask(() => {
      if (this.#site) update()
    })
  }

  /** The name by which a site switches the handler off; none when sites cannot. */
  protected featureName(_key: string): string | undefined {
    return undefined
  }

  /** Registers a handler. Returns false, and keeps the first one, when the key is taken. */
  register(key: string, source: HandlerSource<H>, priority = 100): boolean {
    if (this.#registrations.has(key)) {
      this.#log.warn(`'${key}' is already registered as ${this.kind}.`)
      return false
    }
    this.#logRegistration(key)
    this.#registrations.set(key, { source, priority })
    return true
  }

  /**
   * Recomputes which handlers the current site can use. Every call starts a recomputation of its own;
   * one that is superseded resolves when the newest has finished. Never rejects.
   */
  async updateHandlers(): Promise<true> {
    let awaited: Promise<void> | undefined
    this.#newestUpdate = this.#recompute().catch((error) =>
      this.#log.error('Update failed.', error),
    )
    while (awaited !== this.#newestUpdate) await (awaited = this.#newestUpdate)
    return true
  }

  async #recompute(): Promise<void> {
    const isLatest = this.#latest.begin()
    const siteId = this.#site?.getId()
    const isCurrent = () => isLatest() && this.#site?.getId() === siteId
    this.#isCurrent = isCurrent
    this.#undecided.clear()
    const deciding = this.#decideAll([...this.#registrations.keys()])
    const show = () => siteId && isCurrent() && this.#showEnabled()
    if (!this.isLoaded && !(await within(firstCheckTimeout, deciding))) show()
    await deciding
    show()
  }

  async #askUndecided() {
    await this.#newestUpdate
    const isCurrent = this.#isCurrent
    const keys = [...this.#undecided]
    await this.#decideAll(keys)
    if (isCurrent() && this.#undecided.size < keys.length) this.#showEnabled()
  }

  #showEnabled() {
    this.#siteId = this.#site?.getId()
    // Equal priorities keep the order of registration, not that in which the checks answered.
    const enabled = [...this.#registrations.keys()]
      .flatMap((key) => this.#enabled.get(key) ?? [])
      .sort((a, b) => b.priority - a.priority)
    this.#entries.splice(0, this.#entries.length, ...enabled)
    this.#isLoaded.value = true
    this.onUpdated()
  }

  /** Called when `entries` have been recomputed for the current site. */
  protected onUpdated() {}

  /**
   * What the current site can use, highest priority first. The array is reactive and updated in place,
   * so a screen may hold on to it.
   */
  get entries(): readonly EnabledHandler<H>[] {
    return this.#entries
  }

  /** Whether the entries are those of the current site; screens wait until then. */
  get isLoaded(): boolean {
    return this.#isLoaded.value
  }

  /** Resolves once `entries` are complete, for callers that read them only once. */
  async whenLoaded(): Promise<void> {
    if (!this.isLoaded) await this.updateHandlers()
  }

  clearSiteHandlers() {
    this.#enabled.clear()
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

  async #decideAll(keys: string[]) {
    const isCurrent = this.#isCurrent
    await Promise.all(keys.map((key) => this.#decide(key, isCurrent)))
  }

  async #decide(key: string, isCurrent: () => boolean) {
    const site = this.#site
    if (!site) return
    const isUsable = await this.#isUsable(key, site)
    if (!isCurrent()) return
    if (isUsable === undefined) this.#undecided.add(key)
    else this.#undecided.delete(key)
    // A handler that this site had enabled stays enabled until the site says no.
    const isEnabled = isUsable ?? (this.#siteId === site.getId() && this.#enabled.has(key))
    const handler = isEnabled && this.getRegistered(key)
    const { priority = 0 } = this.#registrations.get(key) ?? {}
    if (handler) this.#enabled.set(key, { key, handler, priority })
    else this.#enabled.delete(key)
  }

  /** Whether the site lets its user have this handler; undefined when the site did not say. */
  async #isUsable(key: string, site: Site): Promise<boolean | undefined> {
    const feature = this.featureName(key)
    if (feature && site.isFeatureDisabled(feature)) return false
    try {
      const handler = this.getRegistered(key)
      return !!handler && (!handler.isEnabled || !!(await handler.isEnabled()))
    } catch (failure) {
      logFailure(`Could not check whether '${key}' is enabled`, failure)
      // A handler may also say no by rejecting with nothing.
      const isNo = failure === undefined || isAnswer(failure) || isProgrammingError(failure)
      return isNo ? false : undefined
    }
  }

  /** Logs many registrations in one line: a console call for each would slow the start down. */
  #logRegistration(key: string) {
    const isFirst = this.#unloggedKeys.push(key) === 1
    if (!isFirst) return
    queueMicrotask(() => this.#log.debug(`Registered ${this.#unloggedKeys.splice(0).join(', ')}.`))
  }

  get #log() {
    return this.qx.$qxLog.getInstance(`${this.kind} registry`)
  }

  get #site(): Site | undefined {
    return this.qx.$qxSitesManager.getCurrentSite()
  }
}
