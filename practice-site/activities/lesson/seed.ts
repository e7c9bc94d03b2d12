/*
 * Adds two lessons to the state, one with retakes by four users and one that nobody has begun. The
 * retakes are played through `submit` and `finish`, so their attempts and grades follow the same
 * rules as a real visit. Module and lesson must exist before the first retake is played.
 */
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'
import { findPage } from './judge.ts'
import { finish, newRetake, submit } from './play.ts'
import type { Lesson, Settings } from './records.ts'
import { geneToProtein, microscopeLicence } from './samples.ts'

/**
 * The moves are played in this order. The form has the field names that the rendered page would
 * send.
 */
type Moves = [pageid: number, form: Record<string, string>][]

const usualSettings: Settings = {
  allowofflineattempts: true,
  progressbar: true,
  ongoing: true,
  feedback: true,
  retake: true,
  modattempts: true,
  custom: false,
  review: true,
  maxattempts: 3,
  minquestions: 0,
  timelimit: 0,
  grade: 100,
}

/**
 * Passes over the reminder and the steering pages, and 108, which the right answer on 107 skips.
 * The jump given for page 110 must equal that of its button, or the view is recorded with answer
 * 0.
 */
const faultless: Moves = [
  [101, { jumpto: '104' }],
  [104, { answerid: '1042' }],
  [105, { 'answer[1051]': '1', 'answer[1053]': '1' }],
  [107, { answer: '3' }],
  [110, { jumpto: '-1' }],
  [111, { answer: 'the ribosome' }],
  [
    112,
    {
      'response[1123]': 'Carries the message',
      'response[1124]': 'Brings amino acids',
      'response[1125]': 'Forms the ribosome',
    },
  ],
  [113, { answerid: '1132' }],
  [114, { 'answer[text]': '<p>The original stays safe, and many copies can be read at once.</p>' }],
]
/**
 * First tries that fail. The faultless run answers the same pages again, which stays within the
 * three tries allowed.
 */
const slips: Moves = [
  [104, { answerid: '1041' }],
  [107, { answer: '2' }],
  [113, { answerid: '1131' }],
]

export function seedLessons(state: SiteState) {
  const module = addModule(state, {
    id: 121,
    section: 12,
    modname: 'lesson',
    instance: 1,
    name: 'From gene to protein',
    intro:
      '<p>Follow a gene from the nucleus to the finished protein. It takes about ten minutes, and you may repeat it as often as you like.</p>',
    maxgrade: 100,
    groupmode: 2,
  })
  addFiles(state, module, 'page_contents', { 'cells.jpg': { asset: 'cells.jpg' } })
  const lesson: Lesson = {
    id: 1,
    settings: { ...usualSettings },
    deadline: day(17) + 20 * 3600,
    pages: geneToProtein(),
    retakes: [],
  }

  function addRetake(userid: number, daysAgo: number, seconds: number, moves: Moves) {
    const retake = newRetake(userid, day(-daysAgo) + 16 * 3600)
    // Must come before `finish`, which looks for the best among the lesson's retakes.
    lesson.retakes.push(retake)
    for (const [pageid, form] of moves) submit(lesson, retake, findPage(lesson, pageid), form)
    // `submit` has stamped the present time, so the planned duration is set after the moves.
    retake.lessontime = retake.starttime + seconds
    // The whole run has nine moves. A list of three stays unfinished, while one with slips in
    // front is longer and ends.
    if (moves.length >= faultless.length) finish({ state }, { lesson, module }, retake)
  }
  // The older retake of user 5 goes first, so that the list stays in order of time.
  addRetake(5, 4, 845, [...slips, ...faultless])
  addRetake(5, 2, 410, [slips[0], ...faultless])
  addRetake(6, 3, 372, faultless)
  addRetake(7, 1, 95, faultless.slice(0, 3))
  addRetake(8, 1, 633, [...slips.slice(1), ...faultless])

  const licence = addModule(state, {
    id: 186,
    section: 12,
    modname: 'lesson',
    instance: 2,
    name: 'Microscope licence',
    intro:
      '<p>You have five minutes. The password is on the laboratory door (it is <em>lens&amp;light</em>).</p>',
  })
  addFiles(state, licence, 'mediafile', { 'microscope.png': { asset: 'microscope.png' } })
  const settings = {
    ...usualSettings,
    custom: true,
    review: false,
    maxattempts: 1,
    timelimit: 300,
    grade: 10,
  }
  // Replaces the whole list, so lessons added to it earlier would be lost.
  state.lessons = [
    lesson,
    { id: 2, settings, password: 'lens&light', pages: microscopeLicence(), retakes: [] },
  ]
}
