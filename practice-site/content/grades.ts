import { audience } from './audience.ts'
import { chemistryId, writingId } from './catalogue.ts'
import { biologyId, historyId } from './courses.ts'
import { day } from './dates.ts'

export interface GradeCategory {
  id: number
  courseid: number
  name: string
  /** The activities of these course sections count in it. */
  sections: number[]
}

/** Something that is graded by hand. Activities with a `maxgrade` are items by themselves. */
export interface ManualItem {
  id: number
  courseid: number
  categoryid?: number
  name: string
  max: number
}

export interface Grade {
  /** Null while there is only feedback. */
  grade: number | null
  feedback?: string
  /** Positions on the scales of the module's outcomes, by grade item number. */
  outcomes?: Record<number, number>
  /** Seconds. */
  time: number
}

export interface Gradebook {
  gradeCategories: GradeCategory[]
  manualItems: ManualItem[]
  /** By item id, which for an activity is its course module id, and then by user id. */
  grades: Record<number, Record<number, Grade>>
}

declare module '../state.ts' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- merges the declarations
  interface SiteState extends Gradebook {}
}

/** Points by user id, each perhaps with feedback. */
function graded(daysAgo: number, points: Record<number, number | [number, string]>) {
  const entries = Object.entries(points).map(([userid, given]): [string, Grade] => {
    const [grade, feedback] = typeof given === 'number' ? [given] : given
    const time = day(-daysAgo) + 14.5 * 3600
    return [userid, { grade, feedback: feedback && `<p>${feedback}</p>`, time }]
  })
  return Object.fromEntries(entries)
}

const audiencePoints = (lowest: number, highest: number) =>
  Object.fromEntries(audience.map(({ id }) => [id, lowest + ((id * 7) % (highest - lowest + 1))]))

export const makeGradebook = (): Gradebook => ({
  gradeCategories: [
    { id: 21, courseid: biologyId, name: 'Cells', sections: [11] },
    { id: 22, courseid: biologyId, name: 'Genes', sections: [12] },
    { id: 23, courseid: biologyId, name: 'Field work', sections: [13] },
  ],
  manualItems: [
    { id: 9001, courseid: biologyId, categoryid: 21, name: 'Microscope practical', max: 20 },
    { id: 9002, courseid: biologyId, categoryid: 22, name: 'Family tree exercise', max: 15 },
    { id: 9003, courseid: biologyId, categoryid: 23, name: 'Field notebook', max: 30 },
    { id: 9004, courseid: biologyId, name: 'Taking part in class', max: 10 },
    { id: 9011, courseid: historyId, name: 'Source analysis', max: 40 },
    { id: 9012, courseid: historyId, name: 'Short talk', max: 20 },
    { id: 9021, courseid: writingId, name: 'Short story', max: 50 },
    { id: 9022, courseid: chemistryId, name: 'Final project', max: 100 },
  ],
  grades: {
    9001: graded(24, {
      3: [17, 'Sharp focus and a clean slide. Note the magnification next time.'],
      5: [12.5, 'Air bubbles under the cover slip. Lower it at an angle.'],
      6: 19,
      7: 14,
      8: 16.5,
    }),
    9002: graded(12, { 3: 11, 5: 13, 6: 14.5, 7: 9, 8: 12 }),
    9003: graded(3, {
      3: [
        28,
        'Every find has its date, place and weather, and the drawing of the water flea is the best ' +
          'that I have seen this year. Add a scale bar to each sketch.',
      ],
      5: 21,
      6: 25,
      8: 24,
    }),
    9004: graded(2, { 3: 8, 5: 9, 6: 7, 7: 10, 8: 6 }),
    136: graded(5, { 3: 41.5, 5: 36, 6: 44, 7: 30 }),
    9011: graded(15, {
      ...audiencePoints(19, 38),
      3: [29, 'You read the letter closely. Ask also who was meant to read it.'],
      5: 33,
      8: 26,
    }),
    9012: graded(6, { ...audiencePoints(11, 20), 3: 15, 5: 17 }),
    9021: graded(9, { 3: 43 }),
    9022: graded(70, { 3: 88 }),
  },
})
