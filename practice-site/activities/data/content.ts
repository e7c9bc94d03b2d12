/*
 * Fills the state with the sample databases, turning values that a sample keys by field name into
 * entries keyed by field id. The lists and the id counter are reset first, as `nextEntryId` counts
 * on from there. Files and comments go into lists shared by the whole site, and point back to
 * their entry through its id.
 */
import type { Field } from '../../../src/addons/mod/data/wire.ts'
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addModule } from '../seed.ts'
import { contentArea, nextEntryId, type Entry } from './records.ts'
import { fieldSites } from './samples/field-sites.ts'
import type { Sample } from './samples/sample.ts'
import { species } from './samples/species.ts'

/**
 * The only groups a seeded entry can belong to; an author in neither gets group 0.
 */
const [pondTeam, meadowTeam] = [1, 2]

export function seedDatabases(state: SiteState) {
  Object.assign(state, { databases: {}, dataEntries: [], lastDataEntryId: 0 })
  for (const sample of [species(), fieldSites()]) addDatabase(state, sample)
}

/** The fields of database 1 have the ids 101, 102 and so on. */
function addDatabase(state: SiteState, sample: Sample) {
  const module = addModule(state, { modname: 'data', ...sample.module })
  const { instance: dataid } = module
  // `...field` comes last so that a sample can set `required` itself. The numbering leaves room
  // for 100 fields: a 101st in database 1 would get 201, the first id of database 2.
  const fields = sample.fields.map((field, index): Field => ({
    id: dataid * 100 + index + 1,
    dataid,
    required: false,
    ...field,
  }))
  const { settings, requiredentries } = sample
  state.databases[dataid] = {
    id: dataid,
    settings,
    fields,
    requiredentries,
    requiredentriestoview: 0,
  }

  for (const [index, each] of sample.entries.entries()) {
    const { userid, daysAgo, values, approved = true, comments = [] } = each
    // The steps of 420 seconds keep entries of the same day in their order.
    const time = day(-daysAgo) + 50_000 + index * 420
    const team = state.groups.find(
      ({ id, members }) => [pondTeam, meadowTeam].includes(id) && members.includes(userid),
    )
    const groupid = (module.groupmode && team?.id) || 0
    const times = { timecreated: time, timemodified: time }
    const id = nextEntryId(state)
    const entry: Entry = { id, dataid, userid, groupid, ...times, approved, contents: {} }
    state.dataEntries.push(entry)

    for (const field of fields) {
      // A lone string becomes a list of one, a tuple stays as it is, and a missing value gives
      // undefined, which the next line skips.
      const [content, content1, source] = [values[field.name]].flat()
      if (typeof content !== 'string') continue
      entry.contents[field.id] = {
        content,
        content1: typeof content1 === 'string' ? content1 : null,
      }
      if (typeof source !== 'object') continue
      const area = contentArea(module, id, field)
      state.files.push({ area, path: '/', name: content, source, timemodified: time })
    }
    const place = { cmid: module.id, component: 'mod_data', area: 'database_entry', itemid: id }
    for (const [author, content] of comments) {
      // Numbered through the whole site's list, not for each entry. Comment 1 is stamped 3,660
      // seconds after its entry.
      const comment = { id: state.comments.length + 1, userid: author, content }
      state.comments.push({ ...place, ...comment, timecreated: time + 3600 + comment.id * 60 })
    }
  }
}
