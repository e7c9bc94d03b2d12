/*
 * Defines how feedbacks, their items and their answers are stored, and seeds three of them. Each
 * seeding function adds a course module and returns the record whose id equals that module's
 * instance, which is how the two are found together. Answers refer to items by id, and choices by
 * position counted from 1, so item ids and the order of choices must stay in step with the seeded
 * answers.
 */
import { day } from '../../content/dates.ts'
import type { SiteState } from '../../state.ts'
import { addFiles, addModule } from '../seed.ts'

export interface Item {
  id: number
  typ: string
  name: string
  /**
   * The format depends on typ. Choices are written as a letter, '>>>>>' and the texts separated by
   * '|', while a numeric item holds its lowest and highest value, as in '0|7.5'.
   */
  presentation: string
  options?: string
  required?: boolean
  dependitem?: number
  /**
   * The text of the choice that must have been picked, such as 'Yes', and not its position.
   */
  dependvalue?: string
}

export interface Answers {
  /** By item id. Several choices are joined by "|". */
  values: Record<number, string>
  timemodified: number
}

export interface Submission extends Answers {
  id: number
  userid: number
}

export interface Feedback {
  /** The module's `instance`. */
  id: number
  isAnonymous?: boolean
  allowsSeveral?: boolean
  /** Whether students see the analysis once they have submitted. */
  publishesAnalysis?: boolean
  timeopen?: number
  timeclose?: number
  thanks?: string
  siteAfterSubmit?: string
  /**
   * Page breaks are items too, so the order of this list also sets the pages.
   */
  items: Item[]
  /** By user id. */
  unfinished: Record<number, Answers | undefined>
  submissions: Submission[]
}

/**
 * Merges the list into the shared state type, so that state.feedbacks is typed wherever the state
 * is used.
 */
declare module '../../state.ts' {
  interface ActivityRecords {
    feedbacks: Feedback[]
  }
}

function item(id: number, typ: string, name = '', presentation = '', more?: Partial<Item>): Item {
  return { id, typ, name, presentation, ...more }
}

const required = { required: true }
const ifSampled = { dependitem: 2, dependvalue: 'Yes' }
const welcome =
  '<p><img src="@@PLUGINFILE@@/pond.jpg" alt="The pond" width="280"></p>' +
  '<p>Your answers help us to plan the next trip.</p>'
const sightings = 'c>>>>>Frogs|Newts|Dragonflies|Water snails|A heron|Pond skaters'
/**
 * The number before '####' is the weight of a choice; what follows '<<<<<' is cut off when choices
 * are read.
 */
const ratings = 'r>>>>>1####Poor|2####Fair|3####Good|4####Excellent<<<<<1'

/**
 * Two page breaks make three pages. Items 6 and 7 fill the middle one and depend on item 2 from
 * the first page, so answering 'No' leaves the middle page empty.
 */
const fieldTripItems = () => [
  item(1, 'label', '', welcome),
  item(2, 'multichoice', 'Did you take water samples?', 'r>>>>>Yes|No', required),
  item(3, 'multichoice', 'What did you see?', sightings),
  item(4, 'numeric', 'How many hours did you spend outside?', '0|7.5', required),
  item(5, 'pagebreak'),
  item(6, 'multichoice', 'Where did you sample?', 'd>>>>>Reeds|Open water|Outflow', ifSampled),
  item(7, 'textfield', 'What was your best find?', '30|60', ifSampled),
  item(8, 'pagebreak'),
  item(9, 'multichoicerated', 'How was the day overall?', ratings, { ...required, options: 'h' }),
  item(10, 'textarea', 'What should we change?', '30|5'),
  item(11, 'info', 'Course', '2'),
  item(12, 'info', 'Time of your response', '1'),
]

/**
 * Whoever answered '2' (No) to item 2 has no values for items 6 and 7, as the form would not have
 * shown them. For item 3, '1|3|6' means Frogs, Dragonflies and Pond skaters.
 */
const fieldTripAnswers: [userid: number, values: Answers['values']][] = [
  [5, { 2: '1', 3: '1|3|6', 4: '2.5', 6: '1', 7: 'A dragonfly larva', 9: '4', 10: 'More nets.' }],
  [7, { 2: '1', 3: '1|2', 4: '3.5', 6: '3', 7: 'Water fleas with eggs', 9: '3' }],
  [6, { 2: '2', 3: '3|5', 4: '4', 9: '3', 10: 'Tell us to bring boots!' }],
  [8, { 2: '1', 3: '1|4|6', 4: '5', 6: '1', 7: 'A caddis fly in its case', 9: '4' }],
  [12, { 2: '2', 3: '1', 4: '2', 9: '2', 10: 'A later start, please.' }],
]

function fieldTrip(state: SiteState): Feedback {
  const module = addModule(state, {
    id: 134,
    section: 13,
    instance: 1,
    modname: 'feedback',
    name: 'How was the field trip?',
    intro: '<p>Three short pages about our day at the pond.</p>',
    completion: 'automatic',
    groupmode: 2,
  })
  addFiles(state, module, 'item/1', { 'pond.jpg': { asset: 'pond.jpg' } })
  return {
    id: module.instance,
    publishesAnalysis: true,
    timeopen: day(-7) + 8 * 3600,
    timeclose: day(40) + 18 * 3600,
    thanks: '<p>Thank you! We will talk about the results on Monday.</p>',
    items: fieldTripItems(),
    unfinished: { 10: { values: { 2: '1', 4: '3' }, timemodified: day(-1) } },
    submissions: fieldTripAnswers.map(([userid, values], index) => {
      // Times rise with the index, from day(-6) + 52000 to day(-2) + 61200, so the list runs from
      // oldest to newest.
      const timemodified = day(index - 6) + 52_000 + index * 2300
      // Info items are not typed in by anyone, so their values are added here: the course name and
      // the time in seconds as text.
      const recorded = { 11: 'Biology', 12: String(timemodified) }
      return { id: index + 1, userid, timemodified, values: { ...values, ...recorded } }
    }),
  }
}

/**
 * Six users take turns over 24 submissions, four each, which is more than one page of a report
 * holds. Only the submissions at index 3 and 14 have a text for item 22; the others hold ''. Ids
 * start at 101 to stay clear of those of the field trip.
 */
function weeklyCheck(state: SiteState): Feedback {
  const details = { id: 1341, instance: 2, name: 'Weekly check-in' }
  addModule(state, { ...details, section: 13, modname: 'feedback' })
  return {
    id: details.instance,
    isAnonymous: true,
    allowsSeveral: true,
    items: [
      item(21, 'multichoice', 'How was the pace?', 'r>>>>>Too slow|Just right|Too fast'),
      item(22, 'textfield', 'What is still unclear?'),
    ],
    unfinished: {},
    submissions: Array.from({ length: 24 }, (_, index) => ({
      id: 101 + index,
      userid: [5, 6, 7, 8, 10, 11][index % 6],
      timemodified: day(index - 25),
      values: { 21: '22321'[index % 5], 22: { 3: 'Osmosis', 14: 'Food webs' }[index] ?? '' },
    })),
  }
}

/**
 * Starts without submissions. Its captcha is checked when the page is sent, but leaves no value
 * among the answers.
 */
function suggestionBox(state: SiteState): Feedback {
  const details = { id: 1342, instance: 3, name: 'Suggestion box' }
  addModule(state, { ...details, section: 13, modname: 'feedback' })
  return {
    id: details.instance,
    isAnonymous: true,
    items: [
      item(31, 'textarea', 'Your suggestion', '30|5', required),
      item(32, 'captcha', 'Security check', '', required),
    ],
    unfinished: {},
    submissions: [],
  }
}

export function seedFeedbacks(state: SiteState) {
  state.feedbacks = [fieldTrip(state), weeklyCheck(state), suggestionBox(state)]
}
