/*
 * Serves the calls of the database activity, from its settings and fields to listing, searching,
 * adding, changing, approving and deleting entries. The functions of `access.ts` decide first
 * whether the caller may go on. Listing and searching then share `listEntries`, and both send
 * entries out through `describeEntry`, as does the call for a single entry. Adding and updating
 * share `saveValues`, and take any notification it returns as a failed save.
 */
import { now } from '../../content/dates.ts'
import { describeFile, filesIn } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { flag, int, list, optional, record, text, type Values } from '../../parameters.ts'
import { findAuthor, fullName, pageOf } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import type { CourseModule } from '../../state.ts'
import {
  complete,
  defineList,
  defineView,
  describeInstance,
  openInstance,
  ownGroups,
  teaches,
} from '../modules.ts'
import {
  entriesLeft,
  findDatabase,
  isAvailable,
  mayAdd,
  mayManage,
  openDatabase,
  openEntry,
  openOwnEntry,
  visibleEntries,
} from './access.ts'
import { contentArea, nextEntryId, type Entry } from './records.ts'
import { hasText, meetsAll, sortEntries } from './search.ts'
import { saveValues, type Item } from './values.ts'

const items = list(record({ fieldid: int, subfield: optional(text, ''), value: text }))

/**
 * Shared by listing and searching, and the source of the parameter type of `listEntries`, so a new
 * parameter here reaches both.
 */
const listingShape = {
  databaseid: int,
  groupid: optional(int, 0),
  returncontents: optional(flag, false),
  sort: optional(int, 0),
  order: optional(text, 'ASC'),
  page: optional(int, 0),
  perpage: optional(int, 10),
}

function describeEntry(call: Call, module: CourseModule, entry: Entry) {
  // Goes by the database's fields and not by what the entry holds, so a field left blank still
  // appears, with null for its content.
  const contents = findDatabase(call, module).fields.map((field) => ({
    fieldid: field.id,
    recordid: entry.id,
    content: entry.contents[field.id]?.content ?? null,
    content1: entry.contents[field.id]?.content1 ?? null,
    files: filesIn(call.state, contentArea(module, entry.id, field)).map((file) =>
      describeFile(call.site, file),
    ),
  }))
  const fullname = fullName(findAuthor(call.state, entry.userid))
  // `contents` must come after `...entry`, as this list takes the place of the stored record keyed
  // by field id.
  return { ...entry, fullname, canmanageentry: mayManage(call, module, entry), contents }
}

/**
 * Narrows in steps: what the caller may see, then the group, then `isWanted`. A `groupid` of 0
 * keeps all groups, while 2 keeps the entries of group 2 and those of group 0.
 */
function listEntries(
  call: Call,
  { databaseid, groupid, sort, order, page, perpage }: Values<typeof listingShape>,
  isWanted: (entry: Entry) => boolean = () => true,
) {
  const module = openDatabase(call, databaseid)
  const found = visibleEntries(call, module)
    .filter((entry) => !groupid || [0, groupid].includes(entry.groupid))
    .filter(isWanted)
  // Sorting comes before paging, or each page would be ordered only within itself. `totalcount` is
  // taken from `found`, so it covers all pages.
  const sorted = sortEntries(call.state, found, sort, order)
  const entries = pageOf(sorted, page, perpage).map((entry) => describeEntry(call, module, entry))
  return { entries, totalcount: found.length, warnings: [] }
}

/**
 * When no group is sent and the database uses groups, the entry goes to the first of the caller's
 * own groups, or to group 0 if there is none.
 */
function addEntry(call: Call, sent: { databaseid: number; groupid: number; data: Item[] }) {
  const module = openDatabase(call, sent.databaseid)
  if (!mayAdd(call, module, sent.groupid)) {
    throw new Refusal('noaccess', 'You may not add an entry for this group.')
  }
  // The entry needs its id before its values are saved, since `contentArea` names the place of its
  // files by that id. A save that fails therefore uses up an id, which leaves a gap but never a
  // duplicate.
  const entry: Entry = {
    id: nextEntryId(call.state),
    dataid: sent.databaseid,
    userid: call.user.id,
    groupid: (module.groupmode && (sent.groupid || ownGroups(call, module)[0])) || 0,
    timecreated: now(),
    timemodified: now(),
    approved: !findDatabase(call, module).settings.approval,
    contents: {},
  }
  const fieldnotifications = saveValues(call, module, entry, sent.data)
  // Leaving here keeps a failed entry out of the state and the activity uncompleted. The id 0
  // tells the client that nothing was added.
  if (fieldnotifications.length) return { newentryid: 0, fieldnotifications, warnings: [] }
  call.state.dataEntries.push(entry)
  complete(module, call.user.id)
  return { newentryid: entry.id, fieldnotifications, warnings: [] }
}

export const dataFunctions: Functions = {
  mod_data_get_databases_by_courses: defineList('data', 'databases', (call, module) => ({
    ...describeInstance(call, module),
    // Some sites leave it out here.
    course: undefined,
    ...findDatabase(call, module).settings,
  })),

  mod_data_view_database: defineView('data', 'databaseid'),

  mod_data_get_data_access_information: define(
    { databaseid: int, groupid: optional(int, 0) },
    (call, { databaseid, groupid }) => {
      // Uses `openInstance`, as `openDatabase` would refuse a closed database, and this call has
      // to be able to answer that it is not available.
      const module = openInstance(call, 'data', databaseid)
      const { requiredentries, requiredentriestoview } = findDatabase(call, module)
      return {
        timeavailable: isAvailable(call, module),
        canaddentry: mayAdd(call, module, groupid),
        canmanageentries: teaches(call, module),
        canapprove: teaches(call, module),
        entrieslefttoadd: entriesLeft(call, module, requiredentries),
        entrieslefttoview: entriesLeft(call, module, requiredentriestoview),
        warnings: [],
      }
    },
  ),

  mod_data_get_fields: define({ databaseid: int }, (call, { databaseid }) => ({
    fields: findDatabase(call, openInstance(call, 'data', databaseid)).fields,
    warnings: [],
  })),

  mod_data_get_entries: define(listingShape, (call, listing) => listEntries(call, listing)),

  mod_data_search_entries: define(
    {
      ...listingShape,
      search: optional(text, ''),
      advsearch: optional(list(record({ name: text, value: text })), []),
    },
    (call, { search, advsearch, ...listing }) => {
      // The fields are needed to match the advanced criteria. `listEntries` opens the database
      // again for itself.
      const { fields } = findDatabase(call, openDatabase(call, listing.databaseid))
      // Advanced criteria replace the plain search: as soon as one is sent, `search` is ignored.
      return listEntries(call, listing, (entry) =>
        advsearch.length ? meetsAll(call.state, fields, entry, advsearch) : hasText(entry, search),
      )
    },
  ),

  mod_data_get_entry: define(
    { entryid: int, returncontents: optional(flag, false) },
    (call, { entryid }) => {
      // Being allowed to see the entry is enough here, while updating and deleting ask for
      // `openOwnEntry`.
      const { entry, module } = openEntry(call, entryid)
      return { entry: describeEntry(call, module, entry), warnings: [] }
    },
  ),

  mod_data_add_entry: define({ databaseid: int, groupid: optional(int, 0), data: items }, addEntry),

  mod_data_update_entry: define({ entryid: int, data: items }, (call, { entryid, data }) => {
    const { entry, module } = openOwnEntry(call, entryid)
    const fieldnotifications = saveValues(call, module, entry, data)
    const updated = !fieldnotifications.length
    // Moved only after a successful save, because the activity reports its changes through this
    // time.
    if (updated) entry.timemodified = now()
    return { updated, fieldnotifications, warnings: [] }
  }),

  mod_data_delete_entry: define({ entryid: int }, (call, { entryid }) => {
    const { entry } = openOwnEntry(call, entryid)
    // The counter of ids stays where it is, so the next entry does not take over the id of the
    // deleted one.
    call.state.dataEntries = call.state.dataEntries.filter((other) => other !== entry)
    return { status: true, warnings: [] }
  }),

  mod_data_approve_entry: define(
    { entryid: int, approve: optional(flag, true) },
    (call, { entryid, approve }) => {
      const { entry, module } = openEntry(call, entryid)
      // Comes after `openEntry`, so a student who cannot see the entry is refused for that reason
      // first.
      if (!teaches(call, module)) throw new Refusal('nopermissions', 'Only teachers approve.')
      // Sending false takes an approval back. Where approval is required, other students then lose
      // sight of the entry, while its author keeps it.
      entry.approved = approve
      return { status: true, warnings: [] }
    },
  ),
}
