/*
 * Reads a glossary's settings, entries and categories from the site, adds entries to it and
 * reports views. Each read is stored under a key that the matching invalidation builds again, so
 * both must go on using the same helper. Entry lists are read through `getEntries`, one page at a
 * time, and the methods that walk a whole list build on it. Entries pass through `toEntry` after
 * each read, so the cache holds them as the site writes them. Adding an entry also amends three
 * cached lists in that same form.
 */
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { withTimes } from '@/core/filepool/ids'
import { siteTime } from '@/core/sites/time'
import type { Amendments } from '@/core/sites/types'
import { decodeHTML, escapeHTML, replaceNewLines, toPlainLines } from '@/core/text/markup'
import { confirmWrite, toWriteFailure, wordsFor } from '@/core/util/failures'
import { allPromises, collect } from '@/core/util/promises'
import { objectToArrayOfObjects, withNumbers } from '@/core/util/records'
import {
  qxaModGlossaryComponent,
  qxaModGlossaryLimitCategoriesNum,
  qxaModGlossaryLimitEntriesNum,
} from './constants'
import {
  listCacheKey,
  standardLists,
  withEntryInOrder,
  withNewestEntry,
  type EntryList,
} from './lists'
import type { Category, Entry, EntryOptions, EntryPage, GlossaryRecord } from './wire'

/**
 * Keys of answers that are not entry lists; the keys of those come from `listCacheKey`.
 */
const cacheKeys = {
  categories: (glossaryId: number) => `qxaModGlossary:categories:${glossaryId}`,
  entry: (entryId: number) => `qxaModGlossary:getEntry:${entryId}`,
}

/** The message with which some sites refuse a definition that has markup: they take plain text only. */
const invalidParameter = 'Invalid parameter value detected'

export interface NewEntry {
  glossaryid: number
  concept: string
  definition: string
  options: EntryOptions
}

/** Talks to the site about glossaries. Screens add entries through `$qxaModGlossarySync`, which can wait. */
export class Glossary extends ActivityService<GlossaryRecord> {
  readonly component = qxaModGlossaryComponent
  protected override readonly needs = ['mod_glossary_get_glossaries_by_courses']

  /**
   * Adding has a function of its own, which `needs` leaves out, so this can be false where
   * glossaries can still be read.
   */
  isPluginEnabledForEditing(): boolean {
    return !!this.qx.$qxSite.wsAvailable('mod_glossary_add_entry')
  }

  /**
   * Gives the records without the conversion of flags that `list` makes.
   */
  getCourseGlossaries(courseId: number, how?: Reading): Promise<GlossaryRecord[]> {
    return this.readList('mod_glossary_get_glossaries_by_courses', 'glossaries', courseId, how)
  }

  /**
   * `moduleId` is matched with `coursemodule`, whereas `getGlossaryById` matches the glossary's
   * own id. The two numbers are not interchangeable.
   */
  getGlossary(courseId: number, moduleId: number, how?: Reading): Promise<GlossaryRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  getGlossaryById(courseId: number, glossaryId: number, how?: Reading): Promise<GlossaryRecord> {
    return this.find(courseId, 'id', glossaryId, how)
  }

  /** The page of a list that begins at the offset `from`. */
  async getEntries(id: number, list: EntryList, from: number, how?: Reading): Promise<EntryPage> {
    const { by, query, params } = list
    // Spreading an undefined or empty query adds nothing, so a list without one sends no `query`
    // parameter.
    const data = { id, ...(query && { query }), ...params }
    const page = { from, limit: qxaModGlossaryLimitEntriesNum }
    const method = `mod_glossary_get_entries_by_${by}` as const
    // Offset and limit go into the request but not into the key, so invalidating this one key
    // reaches all pages of the list.
    const key = listCacheKey(id, list)
    const answer = await this.read(method, { ...data, ...page }, key, how)
    return { ...answer, entries: answer.entries.map(toEntry) }
  }

  /** Reads a list page by page, and no further than the caller iterates. */
  async *eachEntry(glossaryId: number, list: EntryList, how?: Reading): AsyncGenerator<Entry> {
    // The total is unknown until a page has come, so `count` starts at 1 to let the first request
    // through. With a limit of 25 and a count of 60, the offsets 0, 25 and 50 are read, and 75
    // ends the loop. An empty list costs one request.
    for (let from = 0, count = 1; from < count; from += qxaModGlossaryLimitEntriesNum) {
      const page = await this.getEntries(glossaryId, list, from, how)
      count = page.count
      yield* page.entries
    }
  }

  fetchAllEntries(glossaryId: number, list: EntryList, how?: Reading): Promise<Entry[]> {
    return collect(this.eachEntry(glossaryId, list, how))
  }

  async getAllCategories(id: number, how?: Reading): Promise<Category[]> {
    const [limit, key] = [qxaModGlossaryLimitCategoriesNum, cacheKeys.categories(id)]
    const categories: Category[] = []
    // The same walk as in `eachEntry`, but gathered before returning: a failure on any page
    // rejects the call, so categories are not returned in part.
    for (let from = 0, count = 1; from < count; from += limit) {
      const data = { id, from, limit }
      const page = await this.read('mod_glossary_get_categories', data, key, how)
      count = page.count
      categories.push(...page.categories)
    }
    return categories
  }

  async getEntry(id: number, how?: Reading): Promise<Entry> {
    const key = cacheKeys.entry(id)
    const method = 'mod_glossary_get_entry_by_id'
    return toEntry(await this.readMember(method, 'entry', { id }, key, how))
  }

  /** Adds an entry, and resolves with its id. `attachId` is the draft area of its attachments. */
  async addEntryOnline(entry: NewEntry, attachId?: number, siteId?: string): Promise<number> {
    const { glossaryid, concept, definition } = entry
    // Without a draft area, or with an `attachId` of 0, the option `attachmentsid` is left out
    // altogether.
    const given = { ...entry.options, ...(attachId && { attachmentsid: attachId }) }
    const options = objectToArrayOfObjects(given, 'name', 'value')
    const data = { glossaryid, concept, definition, definitionformat: 1, options }
    try {
      // Runs before the write, so the time in the cached copy is from just before sending. It
      // gives back a function, because the entry's id is known only from the answer.
      const amends = await this.#foresee(entry, siteId)
      const answer = await this.write('mod_glossary_add_entry', data, siteId, { amends })
      return await confirmWrite(answer, 'entryid')
    } catch (failure) {
      const { error, wserror } = toWriteFailure(failure)
      // A `<` that is still in the plain text is a character to show, not a tag. It has to be
      // escaped before the line breaks become `<br>`, or those tags would be escaped as well: the
      // lines "a < b" and "c" become "a &lt; b<br>c".
      const text = toPlainLines(definition).replaceAll('<', '&lt;')
      const cleaned = replaceNewLines(text, '<br>')
      // Only a refusal by the site with exactly this message leads to a second attempt; other
      // failures are thrown on as they came. A definition that cleaning leaves unchanged is not
      // sent again either, as the same request would meet the same refusal.
      if (!wserror || wordsFor(error) !== invalidParameter || cleaned === definition) throw failure
      // The whole method runs again, so the copy that `#foresee` puts into the cache has the
      // cleaned definition too.
      return this.addEntryOnline({ ...entry, definition: cleaned }, attachId, siteId)
    }
  }

  /** Adds the new entry to the cached lists, so that it shows at once. Its attachments have no URLs yet. */
  async #foresee({ glossaryid, concept, definition }: NewEntry, siteId?: string) {
    const site = await this.site(siteId)
    // Without site info the author's name is empty and the picture undefined, and the entry is
    // still added.
    const { fullname = '', userpictureurl } = site.getInfo() ?? {}
    const now = siteTime(this.qx, site)
    return ({ entryid: id }: { entryid?: number }): Amendments => {
      // Without an id there is no entry to list, and an empty object amends no key.
      if (!id) return {}
      const author = { userid: site.getUserId(), userfullname: fullname, userpictureurl }
      const times = { timecreated: now, timemodified: now }
      // Escaped because `toEntry` decodes it when the list is read from the cache: "a &lt; b" is
      // stored for "a < b" and comes out as typed. Stored as it is, a concept that contains
      // "&amp;" would come out as "&".
      const text = { concept: escapeHTML(concept), definition }
      const entry = { id, glossaryid, ...text, ...author, ...times, approved: 1, attachment: false }
      // The lists by author and by category are not amended, so a cached copy of them lacks the
      // entry until it is read anew.
      const { letter_all, newest_first, recently_updated } = standardLists
      return {
        [listCacheKey(glossaryid, letter_all)]: withEntryInOrder(entry),
        [listCacheKey(glossaryid, newest_first)]: withNewestEntry(entry),
        [listCacheKey(glossaryid, recently_updated)]: withNewestEntry(entry),
      }
    }
  }

  /**
   * `mode` is the `viewMode` of a list, such as `cat`, not its name in `standardLists`, such as
   * `cat_all`.
   */
  async logView(id: number, mode: string): Promise<void> {
    await this.report('mod_glossary_view_glossary', { id, mode })
  }

  async logEntryView(id: number): Promise<void> {
    await this.report('mod_glossary_view_entry', { id })
  }

  invalidateCourseGlossaries(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  invalidateCategories(glossaryId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.categories(glossaryId)], siteId)
  }

  invalidateEntry(entryId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeys.entry(entryId)], siteId)
  }

  invalidateList(glossaryId: number, list: EntryList, siteId?: string): Promise<void> {
    return this.invalidate([listCacheKey(glossaryId, list)], siteId)
  }

  /** Invalidates all of them: the alphabetical list is used even if the glossary does not offer it. */
  invalidateStandardLists(glossaryId: number, siteId?: string): Promise<void> {
    const keys = Object.values(standardLists).map((list) => listCacheKey(glossaryId, list))
    return this.invalidate(keys, siteId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId: string) {
    // Stands outside the `try`, since the keys below need the glossary's id. If this lookup fails,
    // nothing is invalidated.
    const { id } = await this.getGlossary(courseId, moduleId, { siteId })
    try {
      // The list serves only to learn which entries may have an answer of their own in the cache,
      // so a copy of any age will do.
      const how = { siteId, cache: 'any-age' } as const
      const entries = await this.fetchAllEntries(id, standardLists.letter_all, how)
      const keys = entries.map((entry) => cacheKeys.entry(entry.id))
      await this.invalidate(keys, siteId)
    } finally {
      // Runs even if the entries could not be read, so that the lists, the categories and the
      // course's glossaries do not stay valid because of that failure.
      await allPromises([
        this.invalidateStandardLists(id, siteId),
        this.invalidate([this.listKeyOf(courseId), cacheKeys.categories(id)], siteId),
      ])
    }
  }

  protected override listKeyOf(courseId: number): string {
    return `qxaModGlossary:courseGlossaries:${courseId}`
  }

  /** The course's glossaries in reverse, so that `find` takes the last match. Some flags come as text. */
  protected async list(courseId: number, how?: Reading) {
    const glossaries = await this.getCourseGlossaries(courseId, how)
    // A flag left as the text "0" would count as set in a test such as `!!glossary.usedynalink`,
    // because a string that is not empty is truthy.
    const toFlags = (glossary: GlossaryRecord) =>
      withNumbers(glossary, 'canaddentry', 'allowduplicatedentries', 'usedynalink')
    return glossaries.map(toFlags).toReversed()
  }
}

/** Completes an entry of the site. Its concept is plain text, but is escaped by some sites. */
function toEntry(entry: Entry): Entry {
  const attachments = withTimes(entry.attachments, entry.timemodified)
  return { ...entry, concept: decodeHTML(entry.concept), attachments }
}

/**
 * Gives `qx.$qxaModGlossary` its type. The class itself is registered under this name by
 * `defineActivity`.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxaModGlossary: Glossary
  }
}
