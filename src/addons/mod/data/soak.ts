import type { Services } from '@/kernel/services'
import { filesAt, type SoakKind, type User } from '@/testing/soak/kind'
import { maybeSync, whileHolding } from '@/testing/soak/visit'
import { reviseFiles, reviseText } from '@/testing/soak/writing'
import { qxaModDataComponent as component } from './constants'
import { applyOfflineActions, readEntry, toLocalRecord, type Entry } from './entries'
import { qxaModDataEntriesStore } from './sync/offline'
import { readFields } from './screens/read'
import { addEntry, approveEntry, deleteEntry, editEntry } from './sync/writes'

const [courseid, moduleId, dataid] = [2, 132, 1]
const fieldIds = { species: 101, notes: 110, sheet: 111 }
const warnsAt = { component, id: dataid }

/** An entry is known by its species, which no edit changes. */
interface Change {
  species: string
  action: 'write' | 'delete' | 'approve' | 'disapprove'
  /** For a deletion, which concerns only one of two copies that a lost answer has made. */
  entryid?: number
}

const speciesOf = ({ contents }: Entry) => contents[fieldIds.species]?.content ?? ''
const targetOf = ({ siteId }: User<Change>, entryid: number) => ({
  dataid,
  entryid,
  courseid,
  siteId,
})

async function open(qx: Services) {
  const database = await qx.$qxaModData.getDatabase(courseid, moduleId)
  return { database, fields: await readFields(qx, dataid) }
}

/** The user's entries among those of the first page and those that wait. */
async function listOwn({ qx, userid }: User<Change>): Promise<Entry[]> {
  const { database, fields } = await open(qx)
  const actions = await qx.$qxaModDataOffline.actions.list({ dataid })
  const added = actions.filter(({ action }) => action === 'add')
  const { entries } = await qx.$qxaModData.getEntries(dataid)
  const records = [...added.map((add) => toLocalRecord(qx, database, add)), ...entries]
  const own = records.filter((record) => record.userid === userid && record.canmanageentry)
  const shown = await Promise.all(own.map((each) => applyOfflineActions(qx, each, actions, fields)))
  return shown.filter(({ deleted }) => !deleted)
}

async function write(user: User<Change>, entryid?: number) {
  const { qx } = user
  const { database, fields } = await open(qx)
  const edited = entryid ? (await readEntry(qx, database, fields, entryid)).entry : undefined
  const mark = user.mark()
  const species = edited ? speciesOf(edited) : `Newt ${user.mark()}`
  const notes = reviseText(user, mark, edited?.contents[fieldIds.notes]?.content ?? '')
  const files = await reviseFiles(user, edited?.contents[fieldIds.sheet]?.files ?? [], 1)
  const values = [
    { fieldid: fieldIds.species, value: species },
    { fieldid: fieldIds.notes, value: notes },
    { fieldid: fieldIds.sheet, subfield: 'file', files },
  ]
  const target = targetOf(user, entryid ?? -Date.now())
  await user.save(
    { mark, files, data: { species, action: 'write' }, slot: species, warnsAt },
    () =>
      edited
        ? editEntry(qx, target, { fields, values })
        : addEntry(qx, target, { fields, values }, 0),
  )
}

async function remove(user: User<Change>, entry: Entry) {
  const species = speciesOf(entry)
  let deleting: Promise<void> | undefined
  const run = () => (deleting ??= deleteEntry(user.qx, targetOf(user, entry.id)))
  const data: Change = { species, action: 'delete', entryid: entry.id }
  await Promise.all([
    user.discard(species, run),
    user.discard(`approval of ${species}`, run),
    entry.id > 0 &&
      user.save({ mark: user.mark(), isUnmarked: true, data, slot: `${entry.id}`, warnsAt }, run),
  ])
}

async function toggleApproval(user: User<Change>, entry: Entry) {
  const species = speciesOf(entry)
  const data: Change = { species, action: entry.approved ? 'disapprove' : 'approve' }
  await user.save(
    { mark: user.mark(), isUnmarked: true, data, slot: `approval of ${species}`, warnsAt },
    () => approveEntry(user.qx, targetOf(user, entry.id), !entry.approved),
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
      const [entry] = random.some(await listOwn(user), 1)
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

  find({ mark, data: { species, action, entryid } }, state) {
    const named = state.dataEntries.filter(
      ({ contents }) => contents[fieldIds.species]?.content === species,
    )
    if (action === 'delete')
      return named.some(({ id }) => id === entryid) ? [] : [{ id: 'deleted' }]
    if (action !== 'write')
      return named.filter(({ approved }) => approved === (action === 'approve'))
    return named
      .filter(({ contents }) => contents[fieldIds.notes]?.content?.includes(mark))
      .map(({ id }) => ({
        id,
        files: filesAt(state, `data/content/${id * 1000 + fieldIds.sheet}`),
      }))
  },
}

export default [entries]
