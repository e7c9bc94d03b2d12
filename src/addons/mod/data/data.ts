/*
 * Reads databases with their access information, fields and entries, and sends the changes to
 * entries straight to the site. Reads and invalidations build their keys with the same two
 * helpers, so a key changed in one place has to stay in step with the other. Adding an entry uses
 * the list keys too, to amend lists that have already been read.
 */
import { ignore } from '@/kernel/log'
import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import { siteTime } from '@/core/sites/time'
import type { Amendments } from '@/core/sites/types'
import { confirmWrite } from '@/core/util/failures'
import { qxaModDataComponent, qxaModDataPerPage } from './constants'
import type {
  AccessInformation,
  ContentItem,
  ContentRecord,
  Criterion,
  DatabaseRecord,
  EntriesPage,
  EntryRecord,
} from './wire'

/**
 * For database 7, `keyOf(7, ':fields')` gives `qxaModData:7:fields`. The invalidations by prefix
 * depend on the id coming before the rest.
 */
const keyOf = (dataId: number, rest = '') => `${qxaModDataComponent}:${dataId}${rest}`
/**
 * Group 0 stands for all groups. Page and order are not part of the key, so it covers every page
 * of a group's list.
 */
const entriesKey = (dataId: number, groupid: number) => keyOf(dataId, `:entries:${groupid}`)

/** One page of a group's entries. By default the first of all groups, the newest entry on top. */
export interface Listing {
  groupid?: number
  /** A field's id or one of `sortKeys`. */
  sort?: string
  order?: 'ASC' | 'DESC'
  /**
   * Counts from 0: with 25 entries a page, page 1 begins with the 26th entry.
   */
  page?: number
}

export interface Search {
  search?: string
  advsearch?: Criterion[]
}

function toParams(dataId: number, listing: Listing) {
  const { groupid = 0, sort = '0', order = 'DESC', page = 0 } = listing
  // `fetchAllEntries` calculates its end from the same constant, so the size may not change here
  // alone.
  const perpage = qxaModDataPerPage
  return { databaseid: dataId, returncontents: 1, page, perpage, groupid, sort, order }
}

/** The site's databases. Writes that may wait on the device are in `writes.ts`. */
export class Data extends ActivityService<DatabaseRecord> {
  readonly component = qxaModDataComponent
  protected override readonly needs = [
    'mod_data_get_databases_by_courses',
    'mod_data_get_data_access_information',
  ]
  protected override readonly times = ['timeavailablefrom', 'timeavailableto']

  getDatabase(courseId: number, cmId: number, how?: Reading) {
    return this.find(courseId, 'coursemodule', cmId, how)
  }

  getDatabaseById(courseId: number, id: number, how?: Reading) {
    return this.find(courseId, 'id', id, how)
  }

  getDatabaseAccessInformation(dataId: number, groupid?: number, how?: Reading) {
    // A group of 0 is sent, while an undefined one is left out of the request. The key ends in
    // `:access:0` for both.
    const params = { databaseid: dataId, ...(groupid !== undefined && { groupid }) }
    const key = keyOf(dataId, `:access:${groupid ?? 0}`)
    const shutsOut = ({ timeavailable }: AccessInformation) => !timeavailable
    return this.read('mod_data_get_data_access_information', params, key, how, { shutsOut })
  }

  getFields(dataId: number, how?: Reading) {
    const key = keyOf(dataId, ':fields')
    return this.readMember('mod_data_get_fields', 'fields', { databaseid: dataId }, key, how)
  }

  getEntries(dataId: number, listing: Listing = {}, how?: Reading) {
    const key = entriesKey(dataId, listing.groupid ?? 0)
    return this.read('mod_data_get_entries', toParams(dataId, listing), key, how)
  }

  async fetchAllEntries(dataId: number, groupid: number, how?: Reading): Promise<EntryRecord[]> {
    const all: EntryRecord[] = []
    for (let page = 0; ; page++) {
      const { entries, totalcount } = await this.getEntries(dataId, { groupid, page }, how)
      all.push(...entries)
      // With 60 entries, 25 and 50 are too few and 75 ends the loop after the third page. An empty
      // database ends it after the first, as 25 >= 0. The total is taken from each new page, and a
      // page that fails rejects the whole call.
      if ((page + 1) * qxaModDataPerPage >= totalcount) return all
    }
  }

  /**
   * Reads again the lists with which the screens open: that of all groups and, where the user has to choose a
   * group, that of the first one.
   */
  async readFirstEntries(dataId: number, siteId?: string): Promise<void> {
    const { $qxCourse: course, $qxGroups: groups } = this.qx
    const findGroup = async () => {
      const [{ id }, { canmanageentries }] = await Promise.all([
        course.getModuleBasicInfoByInstance(dataId, 'data', siteId),
        this.getDatabaseAccessInformation(dataId, undefined, { siteId }),
      ])
      // Undefined when there is no group to choose from.
      return (await groups.getGroupChoice(id, canmanageentries, siteId)).groups[0]?.id
    }
    // A failure here only costs the group's list; the list of all groups is still read.
    const first = await findGroup().catch(ignore('find the first group'))
    // The set removes the duplicate: without a first group, 0 and 0 lead to one request, while
    // group 4 leads to two.
    const groupIds = new Set([0, first ?? 0])
    await Promise.all(
      [...groupIds].map((groupid) => this.getEntries(dataId, { groupid }, { siteId })),
    )
  }

  getEntry(dataId: number, entryid: number, how?: Reading): Promise<EntryRecord> {
    const key = keyOf(dataId, `:entry:${entryid}`)
    const data = { entryid, returncontents: 1 }
    return this.readMember('mod_data_get_entry', 'entry', data, key, how)
  }

  /** The latest version that the device has read, by itself or in a list. */
  async getKnownEntry(dataId: number, entryid: number, siteId?: string): Promise<EntryRecord> {
    // Takes stored answers however old they are. Each of the two reads may fail without spoiling
    // the other.
    const how = { siteId, cache: 'any-age' } as const
    const [single, list] = await Promise.all([
      this.getEntry(dataId, entryid, how).catch(ignore('find the entry')),
      this.getEntries(dataId, {}, how).catch(ignore('find the list of entries')),
    ])
    // Only the first page of the default listing is searched, so an entry further down is known
    // just by its own read.
    const listed = list?.entries.find(({ id }) => id === entryid)
    // On equal times the single entry wins. A missing one counts as 0, so that the listed one is
    // taken.
    const isListNewer = listed && listed.timemodified > (single?.timemodified ?? 0)
    // Rejects without a reason when neither read has found the entry.
    return (isListNewer ? listed : single) ?? Promise.reject()
  }

  /** Searches the entries on the site. An earlier answer serves only when that fails. */
  async searchEntries(dataId: number, listing: Listing, search: Search, siteId?: string) {
    const params = { ...toParams(dataId, listing), ...search }
    const preSets = { getFromCache: false }
    return (await this.site(siteId)).read('mod_data_search_entries', params, preSets)
  }

  logView(id: number, siteId?: string) {
    return this.report('mod_data_view_database', { databaseid: id }, siteId)
  }

  /** Adds an entry. The lists show it with these `contents` until the site has answered again. */
  async addEntryOnline(
    dataid: number,
    data: ContentItem[],
    groupid?: number,
    siteId?: string,
    contents: Omit<ContentRecord, 'recordid'>[] = [],
  ) {
    const site = await this.site(siteId)
    const time = siteTime(this.qx, site)
    const entry = {
      dataid,
      groupid: groupid ?? 0,
      userid: site.getUserId(),
      fullname: site.getInfo()?.fullname ?? '',
      timecreated: time,
      timemodified: time,
      approved: false,
      // Cannot be edited until the lists are read again, since the editor needs the site's own version.
      canmanageentry: false,
    }
    // Builds the changes to the stored lists from the site's answer, because the id is not known
    // earlier. Each page is copied, not altered.
    const amends = ({ newentryid: id }: { newentryid?: number }): Amendments => {
      // No id means that no entry was added, so the lists stay as they are.
      if (!id) return {}
      const added = { ...entry, id, contents: contents.map((each) => ({ ...each, recordid: id })) }
      const add = (page: EntriesPage): EntriesPage => ({
        ...page,
        entries: [added, ...page.entries],
        totalcount: page.totalcount + 1,
      })
      // The entry belongs in the list of all groups and in its own group's. Without a group both
      // keys are equal, and the object keeps a single change, so the entry is not added twice.
      return { [entriesKey(dataid, 0)]: add, [entriesKey(dataid, entry.groupid)]: add }
    }
    const params = { databaseid: dataid, data, groupid }
    return this.write('mod_data_add_entry', params, siteId, { amends })
  }

  editEntryOnline(entryid: number, data: ContentItem[], siteId?: string) {
    // Amends no list, unlike adding. The site's answer is passed on for the caller to read.
    return this.write('mod_data_update_entry', { entryid, data }, siteId)
  }

  async deleteEntryOnline(entryid: number, siteId?: string) {
    // The reply's `status` has to be looked at as well, since a request can succeed without the
    // deletion having happened.
    await confirmWrite(await this.write('mod_data_delete_entry', { entryid }, siteId), 'status')
  }

  async approveEntryOnline(entryid: number, approve: boolean, siteId?: string) {
    // The request carries a number: 1 to approve, 0 to withdraw the approval.
    const data = { entryid, approve: Number(approve) }
    await confirmWrite(await this.write('mod_data_approve_entry', data, siteId), 'status')
  }

  invalidateDatabaseData(courseId: number, siteId?: string) {
    return this.invalidate([this.listKeyOf(courseId)], siteId)
  }

  /** Invalidates everything about a database but its own record: access, fields and entries. */
  invalidateDatabaseWSData(dataId: number, siteId?: string) {
    // The database's own record is missing here because it is stored under the key of the course's
    // list, which `invalidateDatabaseData` handles.
    return this.invalidatePrefix(keyOf(dataId), siteId)
  }

  invalidateEntriesData(dataId: number, siteId?: string) {
    return this.invalidatePrefix(keyOf(dataId, ':entries:'), siteId)
  }

  invalidateEntryData(dataId: number, entryId: number, siteId?: string) {
    // Reaches only the entry read by itself. Its copies in the lists have keys of their own, for
    // `invalidateEntriesData`.
    return this.invalidate([keyOf(dataId, `:entry:${entryId}`)], siteId)
  }

  /** Leaves the downloaded files valid: one changed entry should not fetch every picture again. */
  override async invalidateContent(moduleId: number, courseId: number, siteId?: string) {
    await this.invalidateAnswers(moduleId, courseId, siteId)
  }

  protected async invalidateAnswers(moduleId: number, courseId: number, siteId?: string) {
    // Only the id is used, to build the keys, so an old stored answer is good enough.
    const { id } = await this.getDatabase(courseId, moduleId, { siteId, cache: 'any-age' })
    await Promise.all([
      this.invalidateDatabaseData(courseId, siteId),
      this.invalidateDatabaseWSData(id, siteId),
    ])
  }

  protected list(courseId: number, how?: Reading) {
    return this.readList('mod_data_get_databases_by_courses', 'databases', courseId, how)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModData: Data
  }
}
