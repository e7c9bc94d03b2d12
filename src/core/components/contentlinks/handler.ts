import { extractUrlParams } from '@/core/util/urls'

/** A link's query parameters, as raw strings that are not URL-decoded. */
export type LinkParams = ReturnType<typeof extractUrlParams>

/** Something that the application can do with a link. */
export interface LinkAction {
  /** Language key of the action's name. */
  message: string
  /** An icon for `IonIcon`. */
  icon: string
  /** The ids of the sites in which the action is available. */
  sites: string[]
  /** Runs the action in a site, by default the current one. */
  action(siteId?: string): unknown
}

/** An action as handlers return it: message, icon and sites have defaults. */
export type OfferedAction = Pick<LinkAction, 'action'> & Partial<LinkAction>

/** The methods that a handler can override. */
export interface LinkOperations {
  /** The actions for the accounts in which the handler is enabled. */
  getActions(
    siteIds: string[],
    url: string,
    params: LinkParams,
    courseId?: number,
  ): OfferedAction[] | Promise<OfferedAction[]>
  /** Whether the URL matches this handler. */
  handles(url: string): boolean
  /** The address of the site that a link belongs to. */
  getHandlerUrl(url: string): string | undefined
  /** Whether the handler can act in an account; a failure counts as no. */
  isEnabled(siteId: string, url: string, params: LinkParams, courseId?: number): unknown
}

/** Recognises the links to one kind of page and says what to do with them. */
export class ContentLinkHandler implements LinkOperations {
  constructor(
    /** May match anywhere in the URL. What precedes the match is the site URL. */
    readonly pattern?: RegExp,
    /** Sites that switch this feature off are left out. */
    readonly featureName = '',
    /** Asks for every account whether it is enabled; otherwise the first account's answer applies to all. */
    readonly checkAllSites = false,
    operations: Partial<LinkOperations> = {},
  ) {
    Object.assign(this, operations)
  }

  getActions(
    ..._link: Parameters<LinkOperations['getActions']>
  ): OfferedAction[] | Promise<OfferedAction[]> {
    return []
  }

  handles(url: string): boolean {
    return !!this.pattern && url.search(this.pattern) >= 0
  }

  getHandlerUrl(url: string): string | undefined {
    const start = this.pattern ? url.search(this.pattern) : -1
    return start < 0 ? undefined : url.slice(0, start)
  }

  isEnabled(..._link: Parameters<LinkOperations['isEnabled']>): unknown {
    return true
  }
}

/**
 * Makes the handlers of every feature:
 *
 *   const index = qx.$qxContentLinkHandlerFactory.createChild(
 *     /\/badges\/mybadges\.php/, '$qxUserDelegate_qxaBadges', false,
 *     { getActions: () => [{ action: (siteId) => links.goInSite('site.userbadges', {}, siteId) }] },
 *   )
 */
export class ContentLinkHandlerFactory {
  /** A string pattern is compiled as a regular expression. */
  createChild(
    pattern?: RegExp | string,
    featureName?: string,
    checkAllSites?: boolean,
    operations?: Partial<LinkOperations>,
  ): ContentLinkHandler {
    const expression = typeof pattern === 'string' ? new RegExp(pattern) : pattern
    return new ContentLinkHandler(expression, featureName, !!checkAllSites, operations)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxContentLinkHandlerFactory: ContentLinkHandlerFactory
  }
}
