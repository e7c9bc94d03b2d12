import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { readBesideWaiting } from '@/core/util-service/beside-waiting'
import { qxaModDataPerPage } from '../constants'
import type { Listing, Search } from '../data'
import { applyOfflineActions, toLocalRecord } from '../entries'
import type { AccessInformation, DatabaseRecord, EntriesPage, Field } from '../wire'

/** What the index screen lists. Without a `search`, all entries. */
export interface Query extends Required<Listing> {
  search?: Search
}

/** The fields by rising id, with their handlers ready. */
export async function readFields(qx: Services, dataId: number, how?: Reading): Promise<Field[]> {
  const [fields] = await Promise.all([
    qx.$qxaModData.getFields(dataId, how),
    qx.$qxaModDataFieldsDelegate.updateHandlers(),
  ])
  return fields.toSorted((a, b) => a.id - b.id)
}

/** The groups to choose from, and the wanted one if it is among them, or else the first. */
export async function readGroups(
  qx: Services,
  { coursemodule }: DatabaseRecord,
  { canmanageentries }: AccessInformation,
  wanted: number,
) {
  const groupInfo = await qx.$qxGroups.getGroupChoice(coursemodule, canmanageentries)
  const { groups } = groupInfo
  const groupid = !groups.length || groups.some(({ id }) => id === wanted) ? wanted : groups[0].id
  return { groupInfo, groupid }
}

/** One page of entries with what waits for them. Entries added offline stand on top of every page. */
export async function readPage(
  qx: Services,
  database: DatabaseRecord,
  fields: Field[],
  query: Query,
  how: Reading = {},
) {
  const listing = qx.$qxaModDataOffline.actions.list({ dataid: database.id })
  const noEntries = { entries: [], totalcount: 0, page: query.page }
  const [actions, { entries, totalcount, page }] = await Promise.all([
    listing,
    readBesideWaiting(qx, readNearestPage(qx, database.id, query, how), listing, noEntries),
  ])
  const added = actions.filter(({ action }) => action === 'add')
  const records = [...added.map((add) => toLocalRecord(qx, database, fields, add)), ...entries]
  return {
    entries: await Promise.all(
      records.map((record) => applyOfflineActions(qx, record, actions, fields)),
    ),
    page,
    hasNextPage: entries.length >= qxaModDataPerPage && (page + 1) * qxaModDataPerPage < totalcount,
  }
}

/** Reads the last page if the wanted one lies beyond it, as after a deletion or in a smaller group. */
async function readNearestPage(
  qx: Services,
  dataId: number,
  query: Query,
  how: Reading,
): Promise<EntriesPage & { page: number }> {
  const { search, page } = query
  const found = await (search
    ? qx.$qxaModData.searchEntries(dataId, query, search)
    : qx.$qxaModData.getEntries(dataId, query, how))
  const last = Math.max(0, Math.ceil(found.totalcount / qxaModDataPerPage) - 1)
  return page > last
    ? readNearestPage(qx, dataId, { ...query, page: last }, how)
    : { ...found, page }
}
