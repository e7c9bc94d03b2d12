import { eyeOutline } from 'ionicons/icons'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { filterEnabledSites } from '@/core/util/promises'
import { extractUrlParams } from '@/core/util/urls'
import type { ContentLinkHandler, LinkAction, LinkParams } from './handler'

interface Registration {
  source: HandlerSource<ContentLinkHandler>
  priority: number
  handler?: ContentLinkHandler
}

/** Finds out what the application can do with a link, and in which accounts. */
export class ContentLinksDelegate {
  readonly #registrations = new Map<string, Registration>()

  constructor(private readonly qx: Services) {}

  /** Answers false, and keeps the first registration, when the name is taken. */
  registerLinkHandler(
    name: string,
    handler: HandlerSource<ContentLinkHandler>,
    priority = 100,
  ): boolean {
    if (this.#registrations.has(name)) {
      console.log(`$qxContentLinksDelegateProvider: Handler '${name}' already registered.`)
      return false
    }
    this.#registrations.set(name, { source: handler, priority })
    return true
  }

  /**
   * The actions of every handler that knows the link, the lowest priority number first. `username`
   * leaves only the accounts of that user.
   */
  async getActionsFor(
    url: string | undefined,
    courseId?: number,
    username?: string,
  ): Promise<LinkAction[]> {
    if (!url) return []
    const siteIds = await this.qx.$qxSitesManager.getSiteIdsFromUrl(url, true, username)
    const params = extractUrlParams(url)
    const offers = [...this.#registrations.values()]
      .map((registration) => ({ registration, handler: this.#make(registration) }))
      .filter(({ handler }) => handler.handles(url))
      .map(async ({ registration, handler }) => ({
        priority: registration.priority,
        actions: await this.#ask(handler, siteIds, url, params, courseId),
      }))
    const outcomes = await Promise.allSettled(offers)
    return outcomes
      .flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
      .sort((a, b) => a.priority - b.priority)
      .flatMap(({ actions }) => actions)
  }

  /** The address of the site that a link belongs to, as the first handler that knows it says. */
  getSiteUrl(url: string | undefined): string | undefined {
    if (!url) return undefined
    for (const registration of this.#registrations.values()) {
      const siteUrl = this.#make(registration).getHandlerUrl(url)
      if (siteUrl) return siteUrl
    }
    return undefined
  }

  #make(registration: Registration): ContentLinkHandler {
    registration.handler ??= resolveObject(this.qx, registration.source, true) as ContentLinkHandler
    return registration.handler
  }

  async #ask(
    handler: ContentLinkHandler,
    siteIds: string[],
    url: string,
    params: LinkParams,
    courseId?: number,
  ): Promise<LinkAction[]> {
    const canAct = async (siteId: string) => {
      const { featureName } = handler
      const { $qxSitesManager: sites } = this.qx
      if (featureName && (await sites.isFeatureDisabled(featureName, siteId))) return false
      return handler.isEnabled(siteId, url, params, courseId)
    }
    const enabled = await filterEnabledSites(siteIds, canAct, handler.checkAllSites)
    if (!enabled.length) return []
    const actions = await handler.getActions(enabled, url, params, courseId)
    return actions.map((action) => ({
      ...action,
      message: action.message || 'qx.core.view',
      icon: action.icon || eyeOutline,
      sites: action.sites ?? enabled,
    }))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxContentLinksDelegate: ContentLinksDelegate
  }
}
