/*
 * Plays a user of a glossary in a soak test: on each visit the user may sync, add an entry and
 * edit one that waits. Writes go through the sync service, with the same duplicate check as in the
 * entry form. Each try puts a mark into the definition, and `find` later looks for that mark among
 * the site's entries.
 */
import { filesAt, type SoakKind, type User } from '@/testing/soak/kind'
import { maybeSync, whileHolding } from '@/testing/soak/visit'
import { reviseFiles, reviseText } from '@/testing/soak/writing'
import { qxaModGlossaryComponent as component } from './constants'
import { standardLists } from './lists'
import { qxaModGlossaryAddEntryStore, type WaitingEntry } from './sync/offline'

const [courseid, moduleId, glossaryid] = [2, 114, 1]

/** Adds or edits an entry. After a failure the form is still there: the user may change it and save again. */
async function write(user: User, edited?: WaitingEntry) {
  const { qx, userid, random } = user
  const { $qxaModGlossarySync: sync } = qx
  const { allowduplicatedentries } = await qx.$qxaModGlossary.getGlossary(courseid, moduleId)
  // Fixed before the loop and taken over from an edited entry. It is part of `slot`, so a second
  // try counts as the same entry and not as another one.
  const timecreated = edited?.timecreated ?? Date.now()
  const warnsAt = { component, id: sync.warningsIdOf({ instance: glossaryid, userid }) }
  let { concept, definition } = edited ?? {}
  let files = edited ? await qx.$qxaModGlossaryOffline.restoreFiles(edited) : []
  for (let tries = random.int(1, 2); tries > 0; tries--) {
    const mark = user.mark()
    // A new entry gets its concept on the first try. After that, or when editing, the concept
    // changes in about three of ten tries and otherwise stays.
    if (!concept || random.chance(0.3)) concept = user.words()
    definition = reviseText(user, mark, definition)
    files = await reviseFiles(user, files, 2)
    const entry: WaitingEntry = {
      ...{ glossaryid, courseid, userid, timecreated, concept, definition },
      definitionformat: 'html',
      options: { aliases: '', categories: '' },
    }
    const work = { mark, files, data: undefined, slot: `${userid} ${timecreated}`, warnsAt }
    // The glossary's setting is random in `arrange`, so runs cover both adding with the check and
    // adding without it.
    const add = () => sync.addEntry(entry, files, { checkDuplicates: !allowduplicatedentries })
    if (await user.save(work, add)) return
  }
}

const entries: SoakKind = {
  name: 'glossary',
  writes: ['mod_glossary_add_entry'],
  optional: ['mod_glossary_get_entries_by_date'],
  stores: [qxaModGlossaryAddEntryStore],
  isFinal: true,

  // `write` reads this setting back through the glossary service, as a screen would.
  arrange: (_state, random) => ({
    glossaries: { [glossaryid]: { allowduplicatedentries: random.chance(0.5) } },
  }),

  // Reads the glossary and the first page of its alphabetical list before the visits begin;
  // `write` looks up that glossary each time.
  async prepare({ qx }) {
    await qx.$qxaModGlossary.getGlossary(courseid, moduleId)
    await qx.$qxaModGlossary.getEntries(glossaryid, standardLists.letter_all, 0)
  },

  async act(user) {
    const { qx, userid, random } = user
    const { $qxaModGlossarySync: sync, $qxaModGlossaryOffline: offline } = qx
    const item = { instance: glossaryid, userid }
    await maybeSync(user, sync, item)
    if (random.chance(0.7)) await write(user)
    // Six of ten visits go on to the edit, whether or not an entry was added before.
    if (random.chance(0.4)) return
    await whileHolding(user, sync, item, async () => {
      // Chosen within the hold: if it were chosen earlier, a sync could send the entry before the
      // edit begins. With none waiting, `edited` is undefined and nothing is written.
      const [edited] = random.some(await offline.list({ glossaryid, userid }), 1)
      if (edited) await write(user, edited)
    })
  },

  // Returns all matches, so an entry that was added twice shows up as two.
  find: ({ mark }, state) =>
    state.glossaryEntries
      .filter(({ definition }) => definition.includes(mark))
      .map(({ id }) => ({ id, files: filesAt(state, `glossary/attachment/${id}`) })),
}

export default [entries]
