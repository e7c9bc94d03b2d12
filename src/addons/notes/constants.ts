export const qxaNotesComponent = 'qxaNotes'
export const qxaNotesAutomSyncedEvent = 'qxa_notes_autom_synced'

/** The site's id of the HTML text format. */
export const htmlFormat = 1
/** The `noteid` of a note that the site did not create. */
export const refusedNoteId = -1

declare module '@/core/events' {
  interface EventMap {
    /** A periodic or forced run has synchronised a course's notes. */
    [qxaNotesAutomSyncedEvent]: { siteid: string; courseid: number; warnings: string[] }
  }
}
