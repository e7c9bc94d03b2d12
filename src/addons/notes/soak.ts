/*
 * Describes notes to the soak test: one function adds a random note through the app's own service,
 * and the other picks out the matching notes in a given state by comparing fields.
 */
import { timestamp } from '@/core/util/times'
import type { SoakKind } from '@/testing/soak/kind'
import { waitForNextSecond } from '@/testing/soak/visit'
import { qxaNotesComponent } from './constants'
import { qxaNotesOfflineNotesStore } from './offline'
import type { PublishState } from './wire'

const courseId = 2

const notes: SoakKind<{ about: number; publishState: PublishState; text: string }> = {
  name: 'note',
  accounts: ['teacher'],
  writes: ['core_notes_create_notes'],
  optional: ['core_notes_get_course_notes'],
  needsFirstLook: true,
  stores: [qxaNotesOfflineNotesStore],

  async act({ qx, random, mark: newMark, save }) {
    const mark = newMark()
    const about = random.pick([3, 5, 6])
    const publishState = random.pick<PublishState>(['personal', 'course', 'site'])
    const warnsAt = { component: qxaNotesComponent, id: courseId }
    // About four in ten notes share one text, so the look-alike matching meets notes that their
    // words cannot tell apart.
    const isUnmarked = random.chance(0.4)
    const text = isUnmarked ? 'Was late' : `Noted ${mark}`
    const data = { about, publishState, text }
    const words = Object.values(data).join(' ')
    const work = { mark, isUnmarked, data, words, sentText: text, warnsAt }
    // The store's key is user, text and creation second, so two "Was late" notes about user 3
    // within one second would share a record.
    await waitForNextSecond(() =>
      qx.$qxaNotesOffline.store.has({ userid: about, content: text, created: timestamp() }),
    )
    return save(work, () => qx.$qxaNotes.addNote(about, courseId, publishState, text))
  },

  // Can return several notes, since unmarked ones may agree in all four fields.
  find: ({ userid, data }, state) =>
    state.notes.filter(
      (note) =>
        note.authorid === userid &&
        note.userid === data.about &&
        note.publishstate === data.publishState &&
        note.content === data.text,
    ),
}

export default [notes]
