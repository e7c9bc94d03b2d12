import { extractUrlParams } from '@/core/util/urls'

/** The parameters of a link's address as they stand in it, neither decoded nor read. */
export type LinkParams = ReturnType<typeof extractUrlParams>

/** Something that the application can do with a link. */
export interface LinkAction {
  /** Language key of the action's name. */
  message: string
  /** The picture beside the name, as `IonIcon` takes it. */
  icon: string
  /** The accounts in which it can be done, by site id. */
  sites: string[]
  /** Does it in an account, without one in the current. */
  action(siteId?: string): unknown
}

/** An action as handlers give it: name, picture and accounts have defaults. */
export type OfferedAction = Pick<LinkAction, 'action'> & Partial<LinkAction>

/** What a handler replaces of the base to do its own work. */
export interface LinkOperations {
  /** The actions for the accounts in which the handler is enabled. */
  getActions(
    siteIds: string[],
    url: string,
    params: LinkParams,
    courseId?: number,
  ): OfferedAction[] | Promise<OfferedAction[]>
  /** Whether the handler is asked at all. */
  handles(url: string): boolean
  /** The address of the site that a link belongs to. */
  getHandlerUrl(url: string): string | undefined
  /** Whether the handler can act in an account; a failure counts as no. */
  isEnabled(siteId: string, url: string, params: LinkParams, courseId?: number): unknown
}

/** Recognises the links to one kind of page and says what to do with them. */
export class ContentLinkHandler implements LinkOperations {
  constructor(
    /** Found anywhere in the address. The part before it is the site's address. */
    readonly pattern?: RegExp,
    /** Sites that switch this feature off are left out. */
    readonly featureName = '',
    /** Asks every account; else the first one speaks for all. */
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
  /** A pattern that is a text is read as a regular expression. */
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
