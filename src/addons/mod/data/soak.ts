/*
 * Simulates users who add, edit, delete and approve entries of one database activity, and finds
 * the results in the site's state. `act` draws a change and hands it to `write`, `remove` or
 * `toggleApproval`, which make it through `user.save` together with a `Change` record. `find`
 * later gets that record and the mark back, and looks for their trace among the site's entries.
 * `elsewhere` changes one of the same entries through a direct call, signed in as its owner. All
 * of them know an entry by the name at the start of its notes' title, so rewritten notes have to
 * keep that name.
 */
import type { Services } from '@/kernel/services'
import { filesAt, type SoakKind, type User } from '@/testing/soak/kind'
import { maybeSync, passSecond, whileHolding } from '@/testing/soak/visit'
import { reviseFiles, reviseText } from '@/testing/soak/writing'
import { qxaModDataComponent as component } from './constants'
import { applyOfflineActions, readEntry, toLocalRecord, type Entry } from './entries'
import { qxaModDataEntriesStore } from './sync/offline'
import { readFields } from './screens/read'
import { addEntry, approveEntry, deleteEntry, editEntry } from './sync/writes'

/** An entry as the application or the site has it. */
interface Named {
  id: number
  contents: Record<number, { content?: string | null } | undefined>
}

const [courseid, moduleId, dataid] = [2, 132, 1]
const fieldIds = { species: 101, notes: 110, sheet: 111 }
const warnsAt = { component, id: dataid }

interface Change {
  /** From `nameOf`. */
  entry: string
  action: 'write' | 'delete' | 'approve' | 'disapprove'
  /** For a deletion, which concerns only one of two copies that a lost answer has made. */
  entryid?: number
}

/** Two entries may read alike, so an entry is known by a mark that all versions of its notes keep. */
const nameOf = ({ id, contents }: Named) =>
  contents[fieldIds.notes]?.content?.match(/title="(\w+) /)?.[1] ?? `entry${id}`
/**
 * `seen` is the version that the user had before them when making the change; a new entry has
 * none.
 */
const targetOf = ({ siteId }: User<Change>, entryid: number, seen?: string) => ({
  dataid,
  entryid,
  courseid,
  siteId,
  seen,
})

async function open(qx: Services) {
  const database = await qx.$qxaModData.getDatabase(courseid, moduleId)
  return { database, fields: await readFields(qx, dataid) }
}

/** The user's entries among those of the first page and those that wait. */
async function listOwn({ qx, userid, pieces }: User<Change>): Promise<Entry[]> {
  const { database, fields } = await open(qx)
  const actions = await qx.$qxaModDataOffline.actions.list({ dataid })
  // Entries that still wait to be added are not in the site's list, so they are turned into
  // records of the same shape and go through the same filters.
  const added = actions.filter(({ action }) => action === 'add')
  const { entries } = await qx.$qxaModData.getEntries(dataid)
  const records = [...added.map((add) => toLocalRecord(qx, database, fields, add)), ...entries]
  const own = records.filter((record) => record.userid === userid && record.canmanageentry)
  const shown = await Promise.all(own.map((each) => applyOfflineActions(qx, each, actions, fields)))
  // If the connection was lost right after a deletion, the old list still offers the entry.
  const deletions = pieces.filter(({ data, outcome }) => data.entryid && outcome === 'saved')
  // Compares ids and not names, since a second copy with the same name may still be there.
  const hasDeleted = (id: number) => deletions.some(({ data }) => data.entryid === id)
  return shown.filter(({ id, deleted }) => !deleted && !hasDeleted(id))
}

async function write(user: User<Change>, entryid?: number) {
  const { qx } = user
  const { database, fields } = await open(qx)
  const edited = entryid
    ? (await readEntry(qx, database, fields, entryid, { isEditing: true })).entry
    : undefined
  // A new entry draws two marks, one for this version and one as its lasting name. An edit draws
  // only the first: notes titled "k3 p7" become "k3 q9", and `nameOf` still gives k3.
  const mark = user.mark()
  const name = edited ? nameOf(edited) : user.mark()
  const species = edited?.contents[fieldIds.species]?.content ?? user.words()
  const before = edited?.contents[fieldIds.notes]?.content ?? ''
  const notes = reviseText(user, `${name} ${mark}`, before)
  const files = await reviseFiles(user, edited?.contents[fieldIds.sheet]?.files ?? [], 1)
  const values = [
    { fieldid: fieldIds.species, value: species },
    { fieldid: fieldIds.notes, value: notes },
    { fieldid: fieldIds.sheet, subfield: 'file', files },
  ]
  // A new entry gets a negative id from the clock, which `remove` relies on to tell entries that
  // the site does not have yet.
  const target = targetOf(user, entryid ?? -Date.now(), edited?.seen)
  const data: Change = { entry: name, action: 'write' }
  await user.save({ mark, files, data, slot: name, form: `${target.entryid}`, warnsAt }, () =>
    edited
      ? editEntry(qx, target, { fields, values })
      : addEntry(qx, target, { fields, values }, 0),
  )
}

async function remove(user: User<Change>, entry: Entry) {
  const name = nameOf(entry)
  // Reads the latest version: the list may be minutes old, and a changed entry is not deleted.
  const { database, fields } = await open(user.qx)
  const shown = await readEntry(user.qx, database, fields, entry.id, { isEditing: true })
  const target = targetOf(user, entry.id, shown.entry.seen)
  let deleting: Promise<void> | undefined
  // Up to three callers below receive this function, but the first call starts the deletion and
  // the others share its promise.
  const run = () => (deleting ??= deleteEntry(user.qx, target))
  const data: Change = { entry: name, action: 'delete', entryid: entry.id }
  const form = `${entry.id}`
  // The slot is the id, not the name, so that deleting one of two copies stays apart from deleting
  // the other.
  const deletion = { mark: user.mark(), isUnmarked: true, data, slot: form, form, scope: name }
  // An entry with a negative id has nothing on the site to delete, so no deletion is saved for it.
  // Its pending text and approval are discarded either way.
  await Promise.all([
    entry.id > 0 && user.save({ ...deletion, warnsAt }, run),
    user.discard(name, run),
    user.discard(`approval of ${name}`, run),
  ])
}

async function toggleApproval(user: User<Change>, entry: Entry) {
  const name = nameOf(entry)
  // Both this action and the flag passed to `approveEntry` derive from `entry.approved`, and have
  // to agree for `find` to look for the right state.
  const data: Change = { entry: name, action: entry.approved ? 'disapprove' : 'approve' }
  await user.save(
    {
      mark: user.mark(),
      isUnmarked: true,
      data,
      slot: `approval of ${name}`,
      scope: name,
      form: `${entry.id}`,
      warnsAt,
    },
    () => approveEntry(user.qx, targetOf(user, entry.id, entry.seen), !entry.approved),
  )
}

const entries: SoakKind<Change> = {
  name: 'data',
  writes: ['add', 'update', 'delete', 'approve'].map((verb) => `mod_data_${verb}_entry`),
  stores: [qxaModDataEntriesStore],
  conflicts: ['qxa.mod_data.warningsubmissionmodified'],

  async prepare(user) {
    for (const { id } of await listOwn(user)) await user.qx.$qxaModData.getEntry(dataid, id)
  },

  async act(user) {
    const { qx, random, account } = user
    const { $qxaModDataSync: sync } = qx
    const item = { instance: dataid }
    await maybeSync(user, sync, item)
    for (let changes = random.int(1, 3); changes > 0; changes--) {
      // The list is read again in each round, so that a change builds on the one before. With an
      // empty list `entry` is undefined, and adding is the only choice.
      const [entry] = random.some(await listOwn(user), 1)
      // For a teacher the weights sum to 11, so an approval comes up 4 times in 11; for others
      // they sum to 7 and it never does.
      const weights = { add: 2, edit: 4, remove: 1, approve: account === 'teacher' ? 4 : 0 }
      const change = entry ? random.weighted(weights) : 'add'
      if (change === 'remove') await remove(user, entry)
      else if (change === 'approve') await toggleApproval(user, entry)
      else
        await whileHolding(user, sync, item, () =>
          write(user, change === 'edit' ? entry.id : undefined),
        )
    }
  },

  async elsewhere({ random, mark, pieces, signIn, write }, state) {
    const names = pieces.map(({ data }) => data.entry)
    const [entry] = random.some(
      state.dataEntries.filter((each) => names.includes(nameOf(each))),
      1,
    )
    if (!entry) return
    await passSecond()
    const owner = state.users.find(({ id }) => id === entry.userid)
    const writer = await signIn(owner?.username ?? '')
    const [name, word] = [nameOf(entry), mark()]
    // The application recognises its own versions by their words, so these have to be new.
    const notes = `<p title="${name} ${word}">Change ${word.slice(1, -1)} from elsewhere</p>`
    const data: Change = { entry: name, action: 'write' }
    // Uses the same slot as the user's own writes to this entry, because both replace the same
    // notes.
    await write(writer, { mark: word, data, slot: name, warnsAt }, () =>
      writer.call('mod_data_update_entry', {
        entryid: entry.id,
        data: [{ fieldid: fieldIds.notes, subfield: '', value: JSON.stringify(notes) }],
      }),
    )
  },

  find({ mark, data: { entry, action, entryid } }, state) {
    const named = state.dataEntries.filter((each) => nameOf(each) === entry)
    // A deletion has succeeded when its id is gone, even if another copy of that name remains. The
    // invented id `deleted` stands for the success, as there is no entry left to return.
    if (action === 'delete')
      return named.some(({ id }) => id === entryid) ? [] : [{ id: 'deleted' }]
    if (action !== 'write')
      return named.some(({ approved }) => approved === (action === 'approve'))
        ? [{ id: 'approval' }]
        : []
    // Yields one result per copy that holds the mark, so an entry added twice shows up as two. For
    // entry 57 the files are looked up under 57 * 1000 + 111 = 57111.
    return named
      .filter(({ contents }) => contents[fieldIds.notes]?.content?.includes(mark))
      .map(({ id }) => ({
        id,
        files: filesAt(state, `data/content/${id * 1000 + fieldIds.sheet}`),
      }))
  },
}

export default [entries]
