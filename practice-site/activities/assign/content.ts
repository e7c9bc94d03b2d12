/*
 * Fills a new practice site with sample assignments, each showing other settings and stages of
 * work. `seedAssignments` runs one function for each sample; these call `addAssignment`, which
 * creates the module and its record and returns `handIn` and `mark` bound to them. Attempts,
 * grades and files all land in the shared `SiteState`. Times are offsets in days, so that
 * deadlines keep their distance from the work handed in.
 */
import type { AssignSettings, PluginSubtype } from '../../../src/addons/mod/assign/wire.ts'
import { audience } from '../../content/audience.ts'
import { day } from '../../content/dates.ts'
import { setGrade } from '../../rules/gradebook.ts'
import type { CourseModule, FileSource, SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'
import { fileAreas, Work, type Assign } from './records.ts'

/**
 * Ids of the sample users. Amara is the grader in `mark`; the others hand in work.
 */
const [maya, amara, oliver, priya, tomas, wei] = [3, 4, 5, 6, 7, 8]
/**
 * A time in seconds, at 17:00 unless an hour is given: `at(-1, 16)` is `day(-1)` plus 57,600.
 */
const at = (days: number, hours = 17) => day(days) + hours * 3600

type Files = Record<string, FileSource>
type Details = Pick<CourseModule, 'id' | 'section' | 'name'> & Partial<CourseModule>

/**
 * Turns settings into one row each, with values as strings and `enabled` first. A word limit of
 * 300 gives three rows: `enabled` "1", `wordlimitenabled` "1" and `wordlimit` "300".
 */
function plugin(
  subtype: PluginSubtype,
  type: string,
  settings: Record<string, string | number> = {},
) {
  const entries = Object.entries({ enabled: 1, ...settings })
  return entries.map(([name, value]) => ({ plugin: type, subtype, name, value: String(value) }))
}

const onlineText = (settings = {}) => plugin('assignsubmission', 'onlinetext', settings)
const upload = (filetypeslist = '') =>
  plugin('assignsubmission', 'file', {
    maxfilesubmissions: 3,
    maxsubmissionsizebytes: 5 * 2 ** 20,
    filetypeslist,
  })
const comments = plugin('assignsubmission', 'comments')
/**
 * One `enabled` row for each of three feedback types; `addAssignment` gives them to every
 * assignment.
 */
const feedback = ['comments', 'editpdf', 'file'].flatMap((type) => plugin('assignfeedback', type))

const statement = {
  requiresubmissionstatement: 1,
  submissionstatement: 'This is my own work, except where I have named the work of others.',
}

/**
 * The defaults under each sample's settings, so that a sample names only what it is about.
 */
const usualSettings: AssignSettings = {
  allowsubmissionsfromdate: 0,
  duedate: 0,
  cutoffdate: 0,
  submissiondrafts: 1,
  requiresubmissionstatement: 0,
  teamsubmission: 0,
  preventsubmissionnotingroup: 0,
  blindmarking: 0,
  revealidentities: 0,
  attemptreopenmethod: 'none',
  maxattempts: -1,
  markingworkflow: 0,
  configs: [],
}

/**
 * The module comes first, because the assignment takes its own id from `module.instance` and its
 * `cmid` from `module.id`.
 */
function addAssignment(state: SiteState, details: Details, settings: Partial<AssignSettings>) {
  const module = addModule(state, { modname: 'assign', ...details })
  const configs = [...(settings.configs ?? []), ...feedback]
  // `configs` stands after the spread of `settings`, or the sample's own list would replace the
  // one with the feedback types.
  const assign: Assign = {
    id: module.instance,
    cmid: module.id,
    settings: { ...usualSettings, ...settings, configs },
    submissions: [],
    grades: {},
    extensions: {},
  }
  state.assignments.push(assign)

  function store(area: string, files: Files, timemodified: number) {
    for (const [name, source] of Object.entries(files)) {
      state.files.push({ area, path: '/', name, source, timemodified })
    }
  }

  // Each call adds an attempt, so calling it twice for one user gives two. The attempt must exist
  // before its files are stored, since their area is derived from it.
  function handIn(userid: number, status: string, time: number, text = '', files: Files = {}) {
    const attempt = new Work(state, module, assign, userid).addAttempt(status)
    Object.assign(attempt, { timemodified: time, text: text && `<p>${text}</p>` })
    store(fileAreas.file(assign, attempt), files, time)
  }

  // Writes the grade twice, to the assignment and to the gradebook, with the same comment and
  // time, so that the two agree. A second call for a user replaces the first grade in the
  // assignment.
  function mark(userid: number, grade: number, time: number, text: string, files: Files = {}) {
    const comment = `<p>${text}</p>`
    assign.grades[userid] = { grade, comment, grader: amara, time }
    setGrade(state, module.id, userid, { grade, feedback: comment, time })
    store(fileAreas.feedback(assign, 'editpdf', userid), files, time)
  }

  return { module, assign, handIn, mark }
}

/** Drafts, the statement and comments. Maya's draft has the id 1, which the sample comments name. */
function seedDrawing(state: SiteState) {
  const { module, handIn, mark } = addAssignment(
    state,
    {
      id: 115,
      instance: 1,
      section: 11,
      name: 'Draw what you see',
      intro:
        '<p>Draw an onion cell and name five of its parts. ' +
        '<a href="@@PLUGINFILE@@/Example%20drawing.pdf">An example</a></p>',
      showsIntro: true,
      completion: 'automatic',
      maxgrade: 100,
    },
    {
      ...statement,
      duedate: at(3),
      cutoffdate: at(6),
      configs: [...onlineText(), ...upload('web_image, .pdf'), ...comments],
    },
  )
  // The name must match the link in the intro, where the space is written as `%20`.
  addFiles(state, module, 'intro', {
    'Example drawing.pdf': { pdf: ['An onion cell', 'Wall, nucleus, vacuole.'] },
  })
  addFiles(state, module, 'introattachment', {
    'How drawings are marked.pdf': {
      pdf: ['Marking', 'Clear lines, true proportions, five labels.'],
    },
  })
  const drawing = { 'Onion cell.jpg': { asset: 'cells.jpg' } }
  // The first attempt of the whole run, as `seedDrawing` also leads the list in `seedAssignments`.
  handIn(maya, 'draft', at(-1, 16), 'Stained with iodine, and seen at 400 times.', drawing)
  handIn(
    oliver,
    'submitted',
    at(-2, 20),
    'The nucleus lay against the wall in most cells.',
    drawing,
  )
  handIn(
    priya,
    'submitted',
    at(-4, 9),
    'I drew three cells, to show how they fit together.',
    drawing,
  )
  handIn(tomas, 'submitted', at(-1, 22), '', drawing)
  // Oliver and Tomas have submitted too, but stay ungraded.
  mark(priya, 92, at(-3, 14), 'Clean lines and true proportions.')
}

/** Graded once, and reopened with an extension. */
function seedReport(state: SiteState) {
  const { assign, handIn, mark } = addAssignment(
    state,
    {
      id: 171,
      section: 11,
      name: 'Lab report: osmosis',
      intro: '<p>What did salt water do to the potato strips, and why?</p>',
      maxgrade: 20,
    },
    {
      duedate: at(-7),
      attemptreopenmethod: 'manual',
      maxattempts: 3,
      configs: [...onlineText(), ...upload()],
    },
  )
  const table = { 'Measurements.csv': { text: 'salt %,before g,after g\n0,5.0,5.6\n5,5.1,4.3' } }
  handIn(maya, 'submitted', at(-8, 19), 'The strips in salt water lost mass and went limp.', table)
  mark(maya, 11, at(-4, 15), 'Careful measurements. Now explain <em>why</em> the water leaves.', {
    'Report with notes.pdf': { pdf: ['Osmosis', 'Name the membrane.'] },
  })
  // A second attempt without text or files, at the very time of the mark above. The extension then
  // moves Maya's deadline from `at(-7)` to `at(5)`.
  handIn(maya, 'reopened', at(-4, 15))
  assign.extensions[maya] = at(5)
  // Late: 15 hours after the due date, `at(-7)` at 17:00.
  handIn(oliver, 'submitted', at(-6, 8), 'Water moves towards the saltier side.', table)
}

/** Teams, a scale and outcomes. */
function seedSurvey(state: SiteState) {
  const level = 'Not yet, With help, Alone'
  // The scale has four steps, which `maxgrade` must match.
  const { handIn } = addAssignment(
    state,
    {
      id: 172,
      section: 13,
      name: 'Species count',
      intro: '<p>One list for each team: what you found, where, and how many.</p>',
      groupmode: 2,
      maxgrade: 4,
      scale: 'Incomplete, Fair, Good, Excellent',
      outcomes: [
        { id: '1', name: 'Identifying species', scale: level },
        { id: '2', name: 'Keeping records', scale: level },
      ],
    },
    { duedate: at(9), teamsubmission: 1, preventsubmissionnotingroup: 1, configs: upload() },
  )
  handIn(tomas, 'draft', at(-2, 11), '', { 'Pond.csv': { text: 'water flea,120\nnewt,2' } })
  handIn(wei, 'submitted', at(-1, 13), '', { 'Meadow.csv': { text: 'grasshopper,31\nvole,1' } })
}

/** Marked blind, with a word limit; saving submits. */
function seedEssay(state: SiteState) {
  const { handIn } = addAssignment(
    state,
    {
      id: 173,
      section: 12,
      name: 'Should we edit genes?',
      intro: '<p>Take a side in 300 words. Essays are marked without names.</p>',
      maxgrade: 10,
    },
    {
      ...statement,
      duedate: at(15),
      submissiondrafts: 0,
      blindmarking: 1,
      markingworkflow: 1,
      configs: onlineText({ wordlimitenabled: 1, wordlimit: 300 }),
    },
  )
  handIn(
    oliver,
    'submitted',
    at(-3, 18),
    'To cure an illness, yes. But who says what is an illness?',
  )
  handIn(wei, 'submitted', at(-2, 21), 'We have edited crops for ten thousand years, only slowly.')
}

/** Nothing to hand in, and graded with a rubric, which only the site can do. */
function seedTalk(state: SiteState) {
  const intro = '<p>Five minutes in class, about a living thing of your choice.</p>'
  const details = { id: 174, section: 13, name: 'Present an organism', intro, maxgrade: 10 }
  // Without `configs` of its own, the assignment has only the feedback rows. The mark below
  // therefore stands without any attempt.
  const { mark } = addAssignment(state, { ...details, gradingMethod: 'rubric' }, {})
  mark(oliver, 8, at(-2, 12), 'Nobody will forget the tardigrade.')
}

/** A large class. */
function seedMaps(state: SiteState) {
  const { handIn } = addAssignment(
    state,
    {
      id: 221,
      instance: 3,
      section: 22,
      name: 'Compare two maps',
      intro: '<p>One page. What changed, and who drew the map?</p>',
      maxgrade: 100,
    },
    { ...statement, duedate: at(12), configs: [...onlineText(), ...upload()] },
  )
  // Takes every audience member whose id is a multiple of 6, and varies them by id so that each
  // new site looks the same. Id 18 has submitted, at `at(-4, 19)`; id 12 is divisible by 4 as well
  // and has a draft, at `at(-3, 19)`.
  for (const { id } of audience.filter(({ id }) => id % 6 === 0)) {
    handIn(
      id,
      id % 4 ? 'submitted' : 'draft',
      at(-1 - (id % 5), 19),
      'Poland is missing from the later map.',
    )
  }
}

/**
 * The list must be emptied before the seeds run, because `addAssignment` pushes to it.
 */
export function seedAssignments(state: SiteState) {
  state.assignments = []
  for (const seed of [seedDrawing, seedReport, seedSurvey, seedEssay, seedTalk, seedMaps])
    seed(state)
  const poster = {
    id: 142,
    instance: 2,
    section: 14,
    name: 'Poster about an animal',
    isHidden: true,
  }
  // Hidden, and not open for submissions until `at(30, 8)`, so nobody has handed in anything.
  addAssignment(state, poster, { allowsubmissionsfromdate: at(30, 8), configs: upload() })
}
