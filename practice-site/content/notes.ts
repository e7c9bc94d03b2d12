/*
 * Builds the notes of two teachers about students from short rows. Each teacher has a list of
 * rows, which written turns into notes for one author and one course; makeNotes then joins the
 * lists and numbers the result.
 */
import { biologyId, historyId } from './courses.ts'
import { day } from './dates.ts'

/** What a teacher has written down about somebody in a course. */
export interface Note {
  id: number
  courseid: number
  /** The user that the note is about. */
  userid: number
  authorid: number
  publishstate: 'personal' | 'course' | 'site'
  content: string
  created: number
}

declare module '../state.ts' {
  interface SiteState {
    notes: Note[]
  }
}

/**
 * Holds only what differs from note to note; author and course are the same for a whole list and
 * come in through written.
 */
type Row = [Note['publishstate'], userid: number, daysAgo: number, content: string]

const byAmara: Row[] = [
  ['site', 7, 38, 'Joined us from Sevilla this term. Give him written instructions as well.'],
  ['site', 8, 20, 'Allergic to wasp stings. The pen is in the side pocket of his rucksack.'],
  ['course', 5, 23, 'Had trouble with the cover slips. Repeats the practical on Thursday.'],
  ['course', 6, 11, 'Finished the family tree exercise early. Ready for the harder worksheet.'],
  ['course', 3, 3, 'Offered to show the Meadow team how she keeps her field notebook.'],
  ['personal', 3, 2, 'Ask whether she would like to enter the water flea drawing for the fair.'],
]

const byHelen: Row[] = [
  ['course', 5, 14, 'Would like to give his talk on the Congress of Vienna.'],
  ['personal', 8, 5, 'Lend him the atlas before the holidays.'],
]

const written = (rows: Row[], authorid: number, courseid: number) =>
  rows.map(([publishstate, userid, daysAgo, content]) => {
    // Sets every note at 52,000 seconds past day(), so the first row, 38 days old, is created at
    // day(-38) + 52,000.
    return { courseid, userid, authorid, publishstate, content, created: day(-daysAgo) + 52_000 }
  })

/**
 * Ids follow the order of the rows, not the dates: the first list takes 1 to 6, so the note that
 * is 14 days old gets 7, after one only 3 days old with 5. A row inserted higher up shifts all
 * later ids.
 */
export const makeNotes = (): Note[] =>
  [...written(byAmara, 4, biologyId), ...written(byHelen, 9, historyId)].map((note, index) => ({
    id: index + 1,
    ...note,
  }))
