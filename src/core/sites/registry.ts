import { ref, shallowReactive } from 'vue'
import {
  HandlerRegistry,
  type EnabledHandler,
  type Handler,
  type RegistrySite,
} from '@/kernel/handler-registry'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventRemoteAddonsLoaded,
  qxCoreEventSiteUpdated,
} from '@/core/events'

/**
 * Handlers for the site that is signed in. The set is worked out anew whenever somebody signs in, the
 * site changes or add-ons arrive from it. A subclass gives a name to what sites may switch off:
 *
 *   protected override featureName(key: string) {
 *     return `$qxSideMenuDelegate_${key}`
 *   }
 */
export abstract class SiteHandlerRegistry<H extends Handler> extends HandlerRegistry<H> {
  readonly #entries = shallowReactive<EnabledHandler<H>[]>([])
  readonly #isLoaded = ref(false)

  /** Whether the entries go when the user signs out, rather than when the next site's arrive. */
  protected readonly clearsAtLogout: boolean = false

  constructor(qx: Services) {
    super(qx)
    const update = () => void this.update()
    qx.$qxEvents.on(qxCoreEventLogin, update)
    qx.$qxEvents.on(qxCoreEventSiteUpdated, update)
    qx.$qxEvents.on(qxCoreEventRemoteAddonsLoaded, update)
    qx.$qxEvents.on(qxCoreEventLogout, () => {
      if (this.clearsAtLogout) this.clear()
    })
    // Nobody may have asked for this registry before somebody signed in.
    queueMicrotask(() => {
      if (this.site()) update()
    })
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

  protected override site(): RegistrySite | undefined {
    const site = this.qx.$qxSitesManager.getCurrentSite()
    return site && { id: site.getId(), isFeatureDisabled: (name) => site.isFeatureDisabled(name) }
  }

  protected override updated() {
    if (!this.site()) return
    this.#entries.splice(0, this.#entries.length, ...this.enabled())
    this.#isLoaded.value = true
  }
}
