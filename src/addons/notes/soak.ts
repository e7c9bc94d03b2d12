import type { SoakKind } from '@/testing/soak/kind'
import { qxaNotesComponent } from './constants'
import { qxaNotesOfflineNotesStore } from './offline'
import type { PublishState } from './wire'

const courseId = 2

const notes: SoakKind<{ about: number; publishState: PublishState }> = {
  name: 'note',
  accounts: ['teacher'],
  writes: ['core_notes_create_notes'],
  stores: [qxaNotesOfflineNotesStore],

  act({ qx, random, mark: newMark, save }) {
    const mark = newMark()
    const about = random.pick([3, 5, 6])
    const publishState = random.pick<PublishState>(['personal', 'course', 'site'])
    const warnsAt = { component: qxaNotesComponent, id: courseId }
    return save({ mark, data: { about, publishState }, warnsAt }, () =>
      qx.$qxaNotes.addNote(about, courseId, publishState, `Noted ${mark}`),
    )
  },

  find: ({ mark, userid, data }, state) =>
    state.notes.filter(
      (note) =>
        note.authorid === userid &&
        note.userid === data.about &&
        note.publishstate === data.publishState &&
        note.content.includes(mark),
    ),
}

export default [notes]
