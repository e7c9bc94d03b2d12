/*
 * Builds the competency framework of the site, the learning plans of its users, the links from
 * courses to competencies and the evidence with its ratings. Competency ids tie the four lists
 * together: plans, links and evidence all refer to the ids set in makeFramework. Ratings are not
 * stored on a plan; they have to be worked out from the evidence. makeCompetencies gathers the
 * lists under the names that CompetencyRecords adds to the site's state, so its result can be
 * spread straight into that state.
 */
import { chemistryId } from './catalogue.ts'
import { biologyId, historyId } from './courses.ts'
import { day } from './dates.ts'

export const frameworkName = 'Core skills'
/** The names of the grades, from 1. */
export const scale = ['Beginning', 'Developing', 'Secure', 'Excellent']
/**
 * Counts from 1 like every grade here, so 3 means scale[2], 'Secure'; a new name put in front of
 * that one would shift this and the grades in the evidence.
 */
export const lowestProficientGrade = 3

export interface Competency {
  id: number
  shortname: string
  idnumber: string
  description: string
  /**
   * Absent for the two roots, SCI and COM.
   */
  parentid?: number
  /**
   * Links are entered on both sides: 3 lists 5, and 5 lists 3. A new link needs both entries to
   * keep this so.
   */
  related?: number[]
}

export interface LearningPlan {
  id: number
  userid: number
  name: string
  /** 0 draft, 1 active, 2 complete, 3 waiting for review, 4 in review. */
  status: number
  /**
   * Unix time in seconds, or 0, as in the plan 'Ready for university'.
   */
  duedate: number
  template?: string
  competencies: number[]
  /** The competencies whose rating the owner has asked to have reviewed. */
  awaitingReview?: number[]
}

/** A competency that a course teaches, with the activities that count towards it. */
export interface CourseCompetency {
  courseid: number
  competencyid: number
  /**
   * May be empty: a course can teach a competency without any activity that counts towards it.
   */
  cmids: number[]
}

/** A user's rating in a competency is the grade of the newest evidence that has one. */
export interface Evidence {
  userid: number
  competencyid: number
  courseid: number
  /** Absent for what the site has recorded by itself. */
  teacherid?: number
  grade?: number
  note?: string
  time: number
}

export interface CompetencyRecords {
  competencies: Competency[]
  learningPlans: LearningPlan[]
  courseCompetencies: CourseCompetency[]
  evidence: Evidence[]
}

/**
 * Merges all four lists into SiteState at once, so a field added to CompetencyRecords becomes part
 * of the state's type as well.
 */
declare module '../state.ts' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- merges the declarations
  interface SiteState extends CompetencyRecords {}
}

function competency(
  id: number,
  idnumber: string,
  shortname: string,
  description: string,
  links: Pick<Competency, 'parentid' | 'related'> = {},
): Competency {
  // Takes the description as plain text and wraps it in a paragraph here. With the default links,
  // parentid and related are missing altogether rather than set to undefined.
  return { id, idnumber, shortname, description: `<p>${description}</p>`, ...links }
}

const makeFramework = (): Competency[] => [
  competency(1, 'SCI', 'Working scientifically', 'Finds things out by observing and testing.'),
  competency(2, 'SCI-1', 'In the laboratory', 'Handles instruments and samples with care.', {
    parentid: 1,
  }),
  competency(
    3,
    'SCI-1.1',
    'Using a microscope',
    'Prepares a slide, focuses at each magnification and records what is really there.',
    { parentid: 2, related: [5] },
  ),
  competency(4, 'SCI-1.2', 'Working safely', 'Knows the hazards of a task before starting it.', {
    parentid: 2,
  }),
  competency(
    5,
    'SCI-2',
    'Keeping field records',
    'Notes place, date and conditions so that somebody else could repeat the observation.',
    { parentid: 1, related: [3, 6] },
  ),
  competency(
    6,
    'SCI-3',
    'Reasoning from data',
    'Draws the conclusions that the numbers allow, and says how sure they are.',
    { parentid: 1, related: [5, 8] },
  ),
  competency(7, 'COM', 'Reading and presenting', 'Understands others and is understood by them.'),
  competency(8, 'COM-1', 'Weighing sources', 'Asks who wrote a text, for whom, and why.', {
    parentid: 7,
    related: [6],
  }),
  competency(9, 'COM-2', 'Giving a talk', 'Explains one idea to the class in five minutes.', {
    parentid: 7,
  }),
]

/**
 * Shared by the plans of users 3 and 5. It is computed once, when the module loads, while the
 * other dates are computed at each call. The due time is 17 hours past day(90).
 */
const secondYear = {
  name: 'Second-year science',
  status: 1,
  duedate: day(90) + 61_200,
  template: 'Natural sciences, year 2',
}

/**
 * The ids in awaitingReview also stand in the competencies of the same plan, as 6 does in the
 * first one.
 */
const makePlans = (): LearningPlan[] => [
  { id: 1, userid: 3, ...secondYear, competencies: [3, 4, 5, 6], awaitingReview: [6] },
  {
    id: 2,
    userid: 3,
    name: 'Ready for university',
    status: 3,
    duedate: 0,
    competencies: [6, 8, 9],
  },
  {
    id: 3,
    userid: 3,
    name: 'Laboratory induction',
    status: 2,
    duedate: day(-60) + 61_200,
    competencies: [4],
  },
  { id: 4, userid: 5, ...secondYear, competencies: [3, 4, 5, 6] },
]

/**
 * The same teachers as in the member lists of biology and history; ratedIn looks up who gave a
 * rating here, so a course passed to it needs an entry.
 */
const teacherOf: Record<number, number> = { [biologyId]: 4, [chemistryId]: 4, [historyId]: 9 }

type Rated = [userid: number, competencyid: number, daysAgo: number, grade: number, note?: string]

/**
 * Turns short rows into evidence from one course. The first biology row becomes a grade of 2 by
 * teacher 4, dated 36 days back; the second, 24 days back, has a 3 and is newer, so user 3 now
 * counts as 'Secure' in competency 3.
 */
const ratedIn = (courseid: number, rows: Rated[]): Evidence[] =>
  rows.map(([userid, competencyid, daysAgo, grade, note]) => {
    // Every rating of one day gets the same time, 57,300 seconds (15 h 55 min) past day(), so two
    // for the same user and competency need different days to have a clear newest one.
    const time = day(-daysAgo) + 57_300
    return { userid, competencyid, courseid, teacherid: teacherOf[courseid], grade, note, time }
  })

/**
 * The last entry is written out in full because ratedIn would give it a teacherid, and the lack of
 * one marks what the site recorded by itself.
 */
const makeEvidence = (): Evidence[] => [
  ...ratedIn(biologyId, [
    [3, 3, 36, 2, 'Good slides. Start with the lowest magnification, and the rest gets easier.'],
    [3, 3, 24, 3, 'Sharp focus at 400×, and the drawing shows only what was there.'],
    [3, 4, 30, 3],
    [3, 5, 3, 4, 'A notebook that I would gladly show to next year’s class.'],
    [3, 6, 12, 2, 'The ratios are right. Say also how many families you counted.'],
    [5, 3, 24, 2, 'Practise lowering the cover slip at an angle.'],
    [5, 5, 3, 3],
    [6, 3, 24, 4],
    [6, 6, 12, 3],
  ]),
  ...ratedIn(historyId, [
    [3, 8, 15, 3, 'You noticed that the letter was written to be read aloud.'],
    [3, 9, 6, 2, 'Clear slides. Look at us more than at them.'],
  ]),
  { userid: 3, competencyid: 4, courseid: chemistryId, grade: 3, time: day(-70) + 43_200 },
]

export const makeCompetencies = (): CompetencyRecords => ({
  competencies: makeFramework(),
  learningPlans: makePlans(),
  courseCompetencies: [
    { courseid: biologyId, competencyid: 3, cmids: [111, 115] },
    { courseid: biologyId, competencyid: 4, cmids: [122] },
    { courseid: biologyId, competencyid: 5, cmids: [131, 132] },
    { courseid: biologyId, competencyid: 6, cmids: [] },
    { courseid: historyId, competencyid: 8, cmids: [222] },
    { courseid: historyId, competencyid: 9, cmids: [] },
    { courseid: chemistryId, competencyid: 4, cmids: [] },
  ],
  evidence: makeEvidence(),
})
