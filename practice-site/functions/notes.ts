/*
 * Lists and creates teachers' notes about the members of a course. Each function first calls
 * checkMayUseNotes, which refuses by throwing, and only then touches state.notes. A note's publish
 * state decides who sees it and in which courses, and isListed applies that rule when notes are
 * read.
 */
import { now } from '../content/dates.ts'
import type { Note } from '../content/notes.ts'
import { int, list, optional, record, text } from '../parameters.ts'
import { findCourse, isMember, isTeacher, nextId } from '../records.ts'
import { Refusal } from '../refusal.ts'
import { define, type Call, type Functions } from './define.ts'

/**
 * Also serves createNote as the lookup that turns a sent string into one of the allowed states.
 */
const publishStates: Note['publishstate'][] = ['personal', 'course', 'site']

const sentNote = { userid: int, publishstate: text, courseid: int, text, format: optional(int, 1) }

function checkMayUseNotes({ state, user }: Call, courseid: number) {
  if (!state.settings.advancedfeatures.enablenotes) {
    throw new Refusal('notesdisabled', 'Notes are switched off on this site.')
  }
  if (!isTeacher(findCourse(state, courseid), user.id)) {
    throw new Refusal('nopermissions', 'Only the teachers of a course can use its notes.')
  }
}

/** Site notes show in every course of their subject; personal ones only to their author. */
function isListed({ state, user }: Call, note: Note, courseid: number): boolean {
  // The course the note was written in does not matter here, only whether its subject belongs to
  // the course asked for.
  if (note.publishstate === 'site') return isMember(findCourse(state, courseid), note.userid)
  return note.courseid === courseid && (note.publishstate === 'course' || note.authorid === user.id)
}

/**
 * Problems with a single note come back as noteid -1 with a message instead of being thrown, so
 * one bad note does not stop the others in the same call.
 */
function createNote(
  { state, user }: Call,
  sent: { userid: number; publishstate: string; courseid: number; text: string },
) {
  const { userid, courseid, text: content } = sent
  const publishstate = publishStates.find((name) => name === sent.publishstate)
  if (!publishstate) return { noteid: -1, errormessage: 'Invalid publish state.' }
  if (!isMember(findCourse(state, courseid), userid)) {
    return { noteid: -1, errormessage: 'The user is not enrolled in this course.' }
  }
  // The id is derived from the notes stored so far, so each note must be pushed before the next
  // one asks for its id.
  const id = nextId(state.notes)
  const created = now()
  state.notes.push({ id, courseid, userid, authorid: user.id, publishstate, content, created })
  return { noteid: id }
}

export const noteFunctions: Functions = {
  core_notes_get_course_notes: define({ courseid: int }, (call, { courseid }) => {
    checkMayUseNotes(call, courseid)
    // The filter makes a new array, so sorting newest first leaves state.notes in its own order.
    // The author is sent as usermodified, and the creation time doubles as lastmodified.
    const listOf = (publishstate: Note['publishstate']) =>
      call.state.notes
        .filter((note) => note.publishstate === publishstate && isListed(call, note, courseid))
        .sort((a, b) => b.created - a.created)
        .map(({ authorid, content, ...note }) => ({
          ...note,
          usermodified: authorid,
          content: call.text(content),
          lastmodified: note.created,
        }))
    return {
      sitenotes: listOf('site'),
      coursenotes: listOf('course'),
      personalnotes: listOf('personal'),
      warnings: [],
    }
  }),

  core_notes_create_notes: define({ notes: list(record(sentNote)) }, (call, { notes }) => {
    // All courses are checked before the first note is stored. Checking inside the map would leave
    // earlier notes saved when a later course is refused.
    for (const { courseid } of notes) checkMayUseNotes(call, courseid)
    return notes.map((note) => createNote(call, note))
  }),

  core_notes_view_notes: define({ courseid: int, userid: optional(int, 0) }, (call, asked) => {
    checkMayUseNotes(call, asked.courseid)
    return { status: true, warnings: [] }
  }),
}
