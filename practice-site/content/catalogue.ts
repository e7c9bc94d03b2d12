/*
 * Makes the smaller courses, their pages and their files out of short tables. `readingCourses`
 * holds courses and page texts together; `makeCatalogue` takes the courses from it, while `pages`
 * turns the readings into modules with their texts. Evening classes are worked out from a list of
 * names and have no pages. Ids follow from course ids and positions, so separate calls agree on
 * them without sharing any state.
 */
import { areaOf } from '../areas.ts'
import type { Category, Course, CourseModule, StoredFile } from '../state.ts'
import { cover, filesId, historyId, members, studySkillsId } from './courses.ts'
import { day } from './dates.ts'

/* The rest of the college's offer: short reading courses, and evening classes to search through. */

export const writingId = 20
export const spanishId = 21
export const chemistryId = 22
export const astronomyId = 23

/**
 * Evening classes count up from course 30, so the ids of other courses have to stay clear of that
 * range.
 */
const eveningCategoryId = 5
const firstEveningId = 30
const maya = 3

/**
 * The text is HTML and goes into the page's paragraph as it stands. `isRead` marks what Maya has
 * already completed.
 */
type Reading = [name: string, text: string, isRead?: boolean]

/**
 * Has no sections, because `makeCatalogue` makes the only one from `topic`.
 */
interface ReadingCourse extends Omit<Course, 'sections'> {
  topic: string
  readings: Reading[]
}

/**
 * A function and not a constant, so that the dates are worked out again on each call. Together
 * they show a course in each phase: Chemistry is over, The Night Sky hasn't begun, and the other
 * two are running.
 */
const readingCourses = (): ReadingCourse[] => [
  {
    id: writingId,
    shortname: 'WRITE',
    fullname: 'Creative Writing',
    categoryid: 3,
    summary: '<p>One short story in twelve weeks, from the first line to the last draft.</p>',
    startdate: day(-28),
    enddate: day(56),
    members: members(9, [maya, 6, 7]),
    topic: 'The first draft',
    readings: [
      ['Where stories start', 'Begin on the day that is different from all the others.', true],
      ['People who want something', 'Give everybody a wish, and put something in its way.', true],
      ['Dialogue that moves', 'Cut the greetings. Let people answer another question.'],
      ['Show the room', 'Three exact details do more than a page of description.'],
      ['Endings', 'Stop one sentence before you would like to.'],
    ],
  },
  {
    id: spanishId,
    shortname: 'SPA1',
    fullname: 'Spanish for Beginners',
    categoryid: 3,
    summary: '<p>Enough to order lunch, ask the way and make a friend in Seville.</p>',
    startdate: day(-63),
    enddate: day(21),
    members: members(9, [maya, 5, 8]),
    topic: 'Primeros pasos',
    readings: [
      ['Saying hello', '<i>Hola, me llamo Maya. ¿Y tú?</i> Hello, my name is Maya. And you?', true],
      ['Numbers and prices', '<i>¿Cuánto cuesta?</i> How much is it?', true],
      ['At the café', '<i>Un café con leche, por favor.</i> A white coffee, please.', true],
      ['Asking the way', '<i>¿Dónde está la estación?</i> Where is the station?'],
    ],
  },
  {
    id: chemistryId,
    shortname: 'CHEM1',
    fullname: 'Chemistry in the Kitchen',
    categoryid: 1,
    summary: '<p>Why bread rises, onions brown and red cabbage turns blue.</p>',
    startdate: day(-220),
    enddate: day(-110),
    members: members(4, [maya, 5]),
    topic: 'Reactions you can eat',
    readings: [
      ['Acids and bases', 'Red cabbage juice turns pink in vinegar and green in soda.', true],
      ['Why bread rises', 'Yeast turns sugar into carbon dioxide, and gluten traps it.', true],
    ],
  },
  {
    id: astronomyId,
    shortname: 'ASTRO',
    fullname: 'The Night Sky',
    categoryid: 1,
    summary: '<p>Planets, stars and galaxies, seen from the roof of the science block.</p>',
    startdate: day(21),
    enddate: day(120),
    members: members(4, [maya, 6]),
    topic: 'Before we start',
    readings: [['What to bring', 'Warm clothes, a red torch and twenty minutes of patience.']],
  },
]

/**
 * These belong to the history course, which is defined in courses.ts, so only their pages are made
 * here.
 */
const historyReadings: Reading[] = [
  ['Who wrote it, and why?', 'Ask of every source who made it, for whom, and what for.', true],
  ['Pamphlets and posters', 'Cheap print shows what people were meant to believe.', true],
]

/**
 * The position of a name sets the class's id, short name, weekday and enrolment. A name put in the
 * middle changes them for those after it.
 */
const eveningClasses = [
  'Beekeeping',
  'Bicycle Repair',
  'Birdsong for Beginners',
  'Bookbinding',
  'Bread Baking',
  'Calligraphy',
  'Chess Openings',
  'Community Choir',
  'Family History',
  'First Aid',
  'French Conversation',
  'Garden Design',
  'Guitar from Scratch',
  'Life Drawing',
  'Personal Finance',
  'Photography',
  'Pottery',
  'Public Speaking',
  'Sign Language',
  'Spreadsheets at Work',
  'Watercolour Painting',
  'Woodworking',
  'Yoga',
]

/**
 * Leaves each course a hundred section ids: course 20 starts at 2000 and course 30 at 3000.
 */
const sectionOf = (courseid: number) => courseid * 100

export const makeCatalogueCategories = (): Category[] => [
  {
    id: eveningCategoryId,
    name: 'Evening classes',
    description: '<p>Eight weeks, one evening a week. No experience needed.</p>',
    parent: 4,
  },
]

/**
 * `topic` and `readings` are taken out before the spread, so they don't end up in the course. The
 * summary serves for the course and its section.
 */
export const makeCatalogue = (): Course[] => [
  ...readingCourses().map(({ topic, readings: _readings, ...course }) => ({
    ...course,
    sections: [{ id: sectionOf(course.id), name: topic, summary: course.summary }],
  })),
  ...eveningClasses.map(eveningClass),
]

/**
 * Index 4, Bread Baking, becomes course 34, EVE5, on Mondays, and students can enrol themselves.
 * Every third class lacks self-enrolment: for index 2 the condition is false, and spreading false
 * adds no property.
 */
function eveningClass(fullname: string, index: number): Course {
  const id = firstEveningId + index
  const weekday = ['Monday', 'Tuesday', 'Wednesday', 'Thursday'][index % 4]
  return {
    id,
    shortname: `EVE${index + 1}`,
    fullname,
    categoryid: eveningCategoryId,
    summary: `<p>An evening class, on ${weekday}s from 18:30 to 20:00.</p>`,
    startdate: day(-7),
    enddate: day(49),
    members: members(2, []),
    ...(index % 3 !== 2 && { selfEnrolment: {} }),
    sections: [{ id: sectionOf(id), name: 'General', summary: '<p>We meet in the hall.</p>' }],
  }
}

/** Every reading as a page that students tick off by hand. */
function pages() {
  // The catalogue's own courses use the section made by `sectionOf`, while the history readings go
  // into section 22 of a course that already has its sections.
  const lists = [
    ...readingCourses().map(({ id, readings }) => ({ id, readings, section: sectionOf(id) })),
    { id: historyId, readings: historyReadings, section: 22 },
  ]
  return lists.flatMap(({ id: course, section, readings }) =>
    readings.map(([name, text, isRead], index) => {
      // Each course gets a block of a hundred ids, in order of its readings: the second one in
      // Chemistry is 2000 + 200 + 1 + 1 = 2202. History has a fixed block from 2901, which a
      // reading course with id 29 would also fall into. The id doubles as `instance`, so no two of
      // these pages share one.
      const id = 2000 + (course === historyId ? 900 : (course - writingId) * 100) + index + 1
      const module: CourseModule = {
        ...{ id, course, section, name, modname: 'page', instance: id, completion: 'manual' },
        ...(isRead && { completed: { [maya]: day(-10) } }),
      }
      return { module, text }
    }),
  )
}

/**
 * Calls `pages` separately from the files below. Both get the same ids, as these depend only on
 * the tables.
 */
export const makeCatalogueModules = (): CourseModule[] => pages().map(({ module }) => module)

/**
 * Each page's text is stored as index.html in the area of its module, so module 2001 has
 * `/12001/mod_page/content`. A module without such a file would have no text here.
 */
export const makeCatalogueFiles = (): StoredFile[] => [
  cover(writingId, 'writing.svg'),
  cover(spanishId, 'spanish.svg'),
  cover(chemistryId, 'chemistry.svg'),
  cover(astronomyId, 'astronomy.svg'),
  cover(filesId, 'files.svg'),
  cover(studySkillsId, 'leaf.jpg'),
  ...pages().map(({ module, text }) => ({
    area: areaOf('module', module.id, 'mod_page/content'),
    path: '/',
    name: 'index.html',
    source: { text: `<p>${text}</p>` },
    timemodified: day(-60),
  })),
]
