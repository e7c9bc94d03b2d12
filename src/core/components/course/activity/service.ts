import type { Services } from '@/kernel/services'
import type { ModuleService } from '@/core/components/contentlinks/helper'
import { unfiltered } from '@/core/sites/calls/requests'
import type { Site } from '@/core/sites/site'
import type { CallParams, PreSets, Subject } from '@/core/sites/types'
import type { Answer } from '@/core/sites/wire'
import { failWrite } from '@/core/util/failures'
import { rejectNotListed } from '@/core/util/refusal'
import { allPromises } from '@/core/util/promises'
import { withNumbers } from '@/core/util/records'
import { typeOf } from './names'

export interface Reading {
  /** The current site when absent. */
  siteId?: string
  /**
   * Use "never" for every read whose answer may make us delete the user's work, and "fallback" for what
   * another device may have changed a moment ago. "at-once" is for a screen that updates: it gets what is on the
   * device, and loads again if the site then has something else.
   */
  cache?: 'any-age' | 'at-once' | 'fallback' | 'never'
  /**
   * `false` for texts that are edited, or compared with what was sent: the site's display filters change
   * words too. Such an answer is not cached, unless the service has another cache key for it.
   */
  filter?: boolean
}

const cachePreSets = {
  'any-age': { omitExpires: true },
  'at-once': { whileAsking: true },
  fallback: { getFromCache: false },
  never: { getFromCache: false, emergencyCache: false },
} satisfies Record<string, PreSets>

/** The base of the service that talks to the site for one type of activity, whose record is `T`. */
export abstract class ActivityService<T extends object> implements ModuleService {
  abstract readonly component: string
  /** The functions that a site must have for this type of activity to be enabled. */
  protected readonly needs: string[] = []
  /** The record's times, which some sites send as text. */
  protected readonly times: readonly string[] = []
  /** What the user's work changes besides the activity itself. Graded activities add "grades". */
  protected readonly contributesTo: readonly Subject[] = ['completion', 'timeline']

  constructor(protected readonly qx: Services) {}

  /** Reads the activities of this type in a course. */
  protected abstract list(courseId: number, how?: Reading): Promise<T[] | undefined>

  /** Invalidates every cached answer about one module. */
  protected abstract invalidateAnswers(
    moduleId: number,
    courseId: number,
    siteId: string,
  ): Promise<unknown>

  isPluginEnabled(siteId?: string): Promise<boolean> {
    return this.offers(this.needs, siteId)
  }

  /** Invalidates a module's cached answers and its downloaded files. */
  async invalidateContent(moduleId: number, courseId: number, siteId?: string): Promise<void> {
    const id = (await this.site(siteId)).getId()
    await allPromises([
      this.invalidateAnswers(moduleId, courseId, id),
      this.qx.$qxFilepool.invalidateFilesByComponent(id, this.component, moduleId),
    ])
  }

  /** Whether the site has all of these functions. */
  protected async offers(functions: string[], siteId?: string): Promise<boolean> {
    const site = await this.site(siteId)
    return functions.every((name) => site.wsAvailable(name))
  }

  /** The course's first activity with this id in a field. Rejects if there is none. */
  protected async find(courseId: number, field: keyof T, id: number, how?: Reading): Promise<T> {
    const activities = await this.list(courseId, how)
    const found = activities?.find((each) => Number(each[field]) === Number(id))
    return found ? withNumbers(found, ...(this.times as (keyof T)[])) : rejectNotListed()
  }

  protected async read<Name extends string>(
    method: Name,
    data: CallParams,
    cacheKey: string,
    { siteId, cache, filter = true }: Reading = {},
    preSets?: PreSets,
  ): Promise<Answer<Name>> {
    const site = await this.site(siteId)
    return site.read(method, data, {
      cacheKey,
      ...(!filter && unfiltered),
      ...preSets,
      ...(cache && cachePreSets[cache]),
    })
  }

  /** Reads the one member of an answer that counts. */
  protected async readMember<Name extends string, Member extends keyof Answer<Name> & string>(
    method: Name,
    member: Member,
    data: CallParams,
    cacheKey: string,
    how?: Reading,
    preSets?: PreSets,
  ): Promise<Answer<Name>[Member]> {
    return (await this.read(method, data, cacheKey, how, preSets))[member]
  }

  /** Calls a function such as `mod_page_get_pages_by_courses`, which has its `pages`, for one course. */
  protected readList<Name extends string, Member extends keyof Answer<Name> & string>(
    method: Name,
    member: Member,
    courseId: number,
    how?: Reading,
    preSets?: PreSets,
  ): Promise<Answer<Name>[Member]> {
    const data = { courseids: [courseId] }
    return this.readMember(method, member, data, this.listKeyOf(courseId), how, preSets)
  }

  /** The cache key of `readList`, such as "qxaModPage:page:2". */
  protected listKeyOf(courseId: number): string {
    return `${this.component}:${typeOf(this.component)}:${courseId}`
  }

  /** The subjects that are out of date after the user's work has been sent. */
  get changes(): readonly Subject[] {
    return [this.component, ...this.contributesTo]
  }

  /** Sends the user's work. Fails with a `WriteFailure`, which tells a refusal from every other failure. */
  protected write<Name extends string>(
    method: Name,
    data: CallParams,
    siteId?: string,
    preSets?: PreSets,
  ): Promise<Answer<Name>> {
    return this.report(method, data, siteId, { changes: this.changes, ...preSets })
  }

  /** Like `write`, for a call that changes nothing that is shown, such as the log of a view. */
  protected async report<Name extends string>(
    method: Name,
    data: CallParams,
    siteId?: string,
    preSets?: PreSets,
  ): Promise<Answer<Name>> {
    return this.site(siteId)
      .then((site) => site.write(method, data, preSets))
      .catch(failWrite)
  }

  protected async invalidate(cacheKeys: string[], siteId?: string): Promise<void> {
    await (await this.site(siteId)).invalidateMultipleWsCacheForKey(cacheKeys)
  }

  protected async invalidatePrefix(prefix: string, siteId?: string): Promise<void> {
    await (await this.site(siteId)).invalidateWsCacheForKeyStartingWith(prefix)
  }

  protected async userId(siteId?: string): Promise<number> {
    return (await this.site(siteId)).getUserId()
  }

  protected site(siteId?: string): Promise<Site> {
    return this.qx.$qxSitesManager.getSite(siteId)
  }
}
