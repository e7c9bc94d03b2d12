import type { Services } from '@/kernel/services'
import type { Comment } from './wire'

const commentsFunction = 'core_comment_get_comments'

type Id = number | string

/** Identifies the comments of one item, for `QxComments` and for the screen that lists them. */
export interface CommentArea {
  /** Such as "module". */
  contextLevel: string
  /** For a module, its course module id. */
  instanceId: Id
  /** The plug-in that owns the comments, such as "mod_data". */
  component: string
  itemId: Id
  area?: string | null
  page?: Id | null
}

type AreaArguments = [
  contextLevel: string,
  instanceId: Id,
  component: string,
  itemId: Id,
  area?: string | null,
  page?: Id | null,
  siteId?: string,
]

export function toArguments(named: CommentArea): AreaArguments {
  const { contextLevel, instanceId, component, itemId, area, page } = named
  return [contextLevel, instanceId, component, itemId, area, page]
}

const instancePrefix = (contextLevel: string, instanceId: Id) =>
  `qxComments:comments:${contextLevel}:${instanceId}`

const cacheKey = (...[contextLevel, instanceId, component, itemId, area, page]: AreaArguments) =>
  [instancePrefix(contextLevel, instanceId), component, itemId, area ?? '', page || 0].join(':')

/** Reads what people have commented on the items of activities. */
export class Comments {
  constructor(private readonly qx: Services) {}

  /** One page of comments. Rejects, without a message, when the site's answer has no list. */
  async getComments(...named: AreaArguments): Promise<Comment[]> {
    const [contextlevel, instanceId, component, itemId, area, page, siteId] = named
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const params = {
      contextlevel,
      instanceid: Number(instanceId),
      component,
      itemid: Number(itemId),
      ...(area && { area }),
      ...(Number(page) > 0 && { page: Number(page) }),
    }
    const preSets = { cacheKey: cacheKey(...named) }
    return (await site.read(commentsFunction, params, preSets)).comments ?? Promise.reject()
  }

  async invalidateCommentsData(...named: AreaArguments): Promise<void> {
    const [, , , , , , siteId] = named
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKey(cacheKey(...named))
  }

  /** Compares the beginnings of cache keys, so instance 5 covers instance 55, too. */
  async invalidateCommentsByInstance(contextLevel: string, instanceId: Id, siteId?: string) {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    await site.invalidateWsCacheForKeyStartingWith(instancePrefix(contextLevel, instanceId))
  }

  async isPluginEnabled(siteId?: string): Promise<boolean> {
    return (await this.qx.$qxSitesManager.getSite(siteId)).wsAvailable(commentsFunction)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxComments: Comments
  }
}
