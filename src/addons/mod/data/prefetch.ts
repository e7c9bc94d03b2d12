/*
 * Downloads a database for use offline: its fields, entries, comments, files and the access rights
 * of each group. The central step is #gather, which finds the groups and collects their entries;
 * getFiles and fetch both build on it. Intro files and the modification time need only the
 * database itself, and do without it if it can't be read. Reads go through the service, always for
 * the site of the given place and not for a current one.
 */
import { ignore } from '@/kernel/log'
import { ActivityPrefetch } from '@/core/components/course/activity/prefetch'
import type { Reading } from '@/core/components/course/activity/service'
import type { Place } from '@/core/components/course/types'
import { getTimemodifiedFromFileList } from '@/core/filepool/ids'
import { siteTime } from '@/core/sites/time'
import { closedBy } from './availability'
import { qxaModDataComponent } from './constants'
import type { DatabaseRecord, EntryRecord } from './wire'

export class DataPrefetch extends ActivityPrefetch {
  override readonly component = qxaModDataComponent
  /**
   * The first five names must match whole, while "files" may end a longer name and "ratings" may
   * begin one.
   */
  override readonly updatesNames =
    /^(configuration|entries|gradeitems|outcomes|comments)$|files$|^ratings/

  protected get service() {
    return this.qx.$qxaModData
  }

  override async isDownloadable(at: Place): Promise<boolean> {
    const database = await this.#getDatabase(at, 'any-age')
    const { timeavailable } = await this.#getAccess(at, database)
    const { opens, closed } = closedBy(database, siteTime(this.qx, at.site))
    // If the access information says that the database is available, that outweighs the dates
    // worked out here.
    return timeavailable || !(opens || closed)
  }

  async getFiles(at: Place) {
    const { database, entries } = await this.#gather(at)
    return this.#listFiles(at, database, entries)
  }

  /**
   * A failed read is ignored, and the module alone is then asked for its files.
   */
  override async getIntroFiles(at: Place) {
    const database = await this.#getDatabase(at).catch(ignore('read the database'))
    return this.getIntroFilesFromInstance(at.module, database)
  }

  /**
   * The same for every state, so only the modification time can show a change.
   */
  override async getRevision(): Promise<number> {
    return 0
  }

  override async getTimemodified(at: Place): Promise<number> {
    const database = await this.#getDatabase(at).catch(ignore('read the database'))
    if (!database) return 0
    const files = this.getIntroFilesFromInstance(at.module, database)
    // The later time counts: a database changed at 100 with an intro file from 250 gives 250.
    // Files of entries play no part.
    return Math.max(database.timemodified ?? 0, getTimemodifiedFromFileList(files))
  }

  /**
   * Covers the databases of the whole course, not just this module.
   */
  override invalidateModule({ courseId, site }: Place): Promise<void> {
    return this.service.invalidateDatabaseData(courseId, site.getId())
  }

  protected async fetch(at: Place): Promise<void> {
    const { service, qx } = this
    const siteId = at.site.getId()
    const fresh = { siteId, cache: 'never' } as const
    // Has to come first, as the requests below need its ids. The cache mode reaches only the lists
    // of entries.
    const { database, groupIds, entries } = await this.#gather(at, 'never')
    const { id, coursemodule } = database
    // The authors are fetched only if a template shows their picture. A missing template becomes
    // the text "undefined", which does not match.
    const showsAuthors = /##userpicture##/i.test(
      `${database.listtemplate}${database.singletemplate}`,
    )
    // Comments may fail without losing the entry. A failure of the entry itself is ignored by the
    // caller below, so one bad entry does not stop the rest.
    const fetchEntry = ({ id: entryId }: EntryRecord) =>
      Promise.all([
        service.getEntry(id, entryId, { siteId }),
        database.comments &&
          qx.$qxComments
            .getComments('module', coursemodule, 'mod_data', entryId, 'database_entry', 0, siteId)
            .catch(ignore('read the comments')),
      ])
    // Everything here runs at once, and a failure that is not caught makes the whole download
    // fail. That applies to the fields and the access information, but not to entries, comments or
    // the module for links.
    await Promise.all([
      service.getFields(id, fresh),
      this.queueFiles(at, this.#listFiles(at, database, entries)),
      this.queueFilesOfTexts(at, [
        database.listtemplateheader,
        database.listtemplate,
        database.listtemplatefooter,
        database.singletemplate,
        ...entries.flatMap(({ contents }) => contents.map(({ content }) => content)),
      ]),
      ...groupIds.map((groupId) => service.getDatabaseAccessInformation(id, groupId, fresh)),
      ...entries.map((entry) => fetchEntry(entry).catch(ignore('read an entry'))),
      showsAuthors && this.fetchPeople(at, entries),
      qx.$qxCourse
        .getModuleBasicInfoByInstance(id, 'data', siteId)
        .catch(ignore('read the module for links')),
    ])
  }

  /** The groups that the screens offer, and their entries, each once. */
  async #gather(at: Place, cache?: Reading['cache']) {
    const siteId = at.site.getId()
    const database = await this.#getDatabase(at)
    const { canmanageentries } = await this.#getAccess(at, database)
    const { groups } = await this.qx.$qxGroups.getActivityGroupInfo(
      at.module.id,
      canmanageentries,
      undefined,
      siteId,
    )
    // Without groups a single request with the id 0 takes their place; an empty list would fetch
    // no entries at all.
    const groupIds = groups.length ? groups.map(({ id }) => id) : [0]
    const lists = await Promise.all(
      groupIds.map((id) => this.service.fetchAllEntries(database.id, id, { siteId, cache })),
    )
    // An entry can be in the lists of several groups. Keyed by id, the lists 1, 2 and 2, 3 give 1,
    // 2, 3.
    const entries = [...new Map(lists.flat().map((entry) => [entry.id, entry])).values()]
    return { database, groupIds, entries }
  }

  /**
   * Takes all files of a content, so a picture's thumbnail is included.
   */
  #listFiles({ module }: Place, database: DatabaseRecord, entries: EntryRecord[]) {
    const contents = entries.flatMap((entry) => entry.contents)
    return [
      ...this.getIntroFilesFromInstance(module, database),
      ...contents.flatMap(({ files }) => files ?? []),
    ]
  }

  #getDatabase({ module, courseId, site }: Place, cache?: Reading['cache']) {
    return this.service.getDatabase(courseId, module.id, { siteId: site.getId(), cache })
  }

  #getAccess({ site }: Place, { id }: DatabaseRecord) {
    // Asks without a group, as the groups are not known yet; fetch later asks for each one.
    return this.service.getDatabaseAccessInformation(id, undefined, { siteId: site.getId() })
  }
}

/**
 * Adds only the type of the service; the instance comes from the `services` of the activity's
 * definition.
 */
declare module '@/kernel/services' {
  interface Services {
    $qxaModDataPrefetchHandler: DataPrefetch
  }
}
