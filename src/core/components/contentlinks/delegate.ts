import { eyeOutline } from 'ionicons/icons'
import { resolveObject, type HandlerSource } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { filterEnabledSites, settleAll } from '@/core/util/promises'
import { extractUrlParams } from '@/core/util/urls'
import type { ContentLinkHandler, LinkAction, LinkParams } from './handler'

interface Registration {
  source: HandlerSource<ContentLinkHandler>
  priority: number
  handler?: ContentLinkHandler
}

/** The registry of link handlers: finds the actions for a URL and the accounts they work in. */
export class ContentLinksDelegate {
  readonly #registrations = new Map<string, Registration>()

  constructor(private readonly qx: Services) {}

  /** Registers a handler for links. Returns false, and changes nothing, when the name is taken. */
  registerLinkHandler(
    name: string,
    handler: HandlerSource<ContentLinkHandler>,
    priority = 100,
  ): boolean {
    if (this.#registrations.has(name)) {
      this.qx.$qxLog
        .getInstance('$qxContentLinksDelegate')
        .warn(`Handler '${name}' already registered.`)
      return false
    }
    this.#registrations.set(name, { source: handler, priority })
    return true
  }

  /**
   * The actions of all matching handlers, lowest priority number first. `username` restricts them
   * to that user's accounts.
   */
  async getActionsFor(
    url: string | undefined,
    courseId?: number,
    username?: string,
  ): Promise<LinkAction[]> {
    if (!url) return []
    const siteIds = await this.getAccountsOf(url, true, username)
    const params = extractUrlParams(url)
    const offers = [...this.#registrations.values()]
      .map((registration) => ({ registration, handler: this.#resolve(registration) }))
      .filter(({ handler }) => handler.handles(url))
      .map(async ({ registration, handler }) => ({
        priority: registration.priority,
        actions: await this.#actionsOf(handler, siteIds, url, params, courseId),
      }))
    const outcomes = await settleAll(offers)
    return outcomes
      .flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []))
      .sort((a, b) => a.priority - b.priority)
      .flatMap(({ actions }) => actions)
  }

  /** The accounts that a link belongs to. With `prefersCurrent`, only the current one if it is among them. */
  getAccountsOf(url: string, prefersCurrent: boolean, username?: string): Promise<string[]> {
    const siteUrl = this.getSiteUrl(url)
    return this.qx.$qxSitesManager.getSiteIdsFromUrl(url, prefersCurrent, username, siteUrl)
  }

  /** The site URL that a link starts with. The shortest match, since the query may contain another URL. */
  getSiteUrl(url: string | undefined): string | undefined {
    if (!url) return undefined
    return [...this.#registrations.values()]
      .flatMap((registration) => this.#resolve(registration).getHandlerUrl(url) || [])
      .toSorted((a, b) => a.length - b.length)
      .at(0)
  }

  #resolve(registration: Registration): ContentLinkHandler {
    registration.handler ??= resolveObject(this.qx, registration.source, true) as ContentLinkHandler
    return registration.handler
  }

  async #actionsOf(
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
      // Counts a logged-out account, which cannot ask its site. The link is looked up again after sign-in.
      if ((await sites.getSite(siteId)).isLoggedOut()) return true
      // A handler that was not made by `ContentLinkHandlerFactory` may lack `isEnabled`.
      return !handler.isEnabled || handler.isEnabled(siteId, url, params, courseId)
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
