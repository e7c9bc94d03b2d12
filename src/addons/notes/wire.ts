/** Who can read a note: its author, the course's teachers, or the teachers of the whole site. */
export type PublishState = 'personal' | 'course' | 'site'

export interface SiteNote {
  id: number
  /** The user that the note is about. */
  userid: number
  content: string
  lastmodified: number
  /** The author. */
  usermodified?: number
}

/** A course's notes, one list for each publish state. */
export type NoteLists<Note> = { [State in PublishState as `${State}notes`]?: Note[] }

export interface NoteToSend {
  userid: number
  publishstate: PublishState
  courseid: number
  text: string
  format: number
}

/** The site's answer to one note that was sent. */
export interface NoteOutcome {
  /** -1 when the note was refused. */
  noteid: number
  errormessage?: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_notes_get_course_notes: NoteLists<SiteNote>
    core_notes_create_notes: NoteOutcome[]
  }
}
