/*
 * Builds the courses of the school with their categories, sections, members, groups and pictures.
 * The course ids are exported constants, because grades, notes, competencies and other content
 * refer to courses by them. Section ids matter outside the course list too: the pictures are filed
 * under them, and the categories of the gradebook name them. Dates come from day() at each call,
 * so courses keep their distance from today.
 */
import { areaOf } from '../areas.ts'
import { siteHomeId } from '../records.ts'
import type { Category, Course, Group, Member, StoredFile } from '../state.ts'
import { audience } from './audience.ts'
import { day } from './dates.ts'

/**
 * makeMessaging writes this id as a plain 2 in the link to the course, so a change here has to be
 * made there too.
 */
export const biologyId = 2
export const historyId = 3
export const statisticsId = 4
export const studySkillsId = 5
export const filesId = 6

/**
 * A parent of 0 marks a top category; 'Life sciences' lies below 'Sciences'. The site's state adds
 * the categories of the catalogue to this list, so ids must differ across both.
 */
export const makeCategories = (): Category[] => [
  { id: 1, name: 'Sciences', description: '<p>Look closely, ask, try it out.</p>', parent: 0 },
  { id: 2, name: 'Life sciences', description: '', parent: 1 },
  { id: 3, name: 'Humanities', description: '<p>People, their times, their texts.</p>', parent: 0 },
  { id: 4, name: 'Open to everybody', description: '', parent: 0 },
]

/**
 * Puts the teacher first, last seen 30,000 seconds past day(-1). The order of the students sets
 * their last access: the first was there today, and each further one a day earlier, so the eighth
 * student of biology has day(-7) + 40,000.
 */
export function members(teacher: number, students: number[]): Member[] {
  return [
    { userid: teacher, role: 'teacher', lastaccess: day(-1) + 30_000 },
    ...students.map((userid, index) => ({
      userid,
      role: 'student' as const,
      lastaccess: day(-index) + 40_000,
    })),
  ]
}

export const makeCourses = (sitename: string): Course[] => [
  {
    id: siteHomeId,
    shortname: 'Home',
    fullname: sitename,
    categoryid: 0,
    summary: '<p>A small school with a large pond.</p>',
    startdate: 0,
    enddate: 0,
    members: [],
    sections: [
      { id: 1, name: 'General', summary: '' },
      {
        id: 2,
        name: 'Site home',
        summary:
          '<p><img src="@@PLUGINFILE@@/college.jpg" alt="The house by the pond" width="760"></p>' +
          `<p>Welcome to <b>${sitename}</b>. News, dates and the way to your courses are here.</p>`,
      },
    ],
  },
  {
    id: biologyId,
    shortname: 'BIO1',
    fullname: 'Introduction to Biology',
    categoryid: 2,
    summary: '<p>From the single cell to the pond behind the school: how living things work.</p>',
    startdate: day(-42),
    enddate: day(90),
    members: members(4, [3, 5, 6, 7, 8, 10, 11, 12]),
    sections: [
      { id: 10, name: 'General', summary: '' },
      {
        id: 11,
        name: '1. Cells',
        summary:
          '<p><img src="@@PLUGINFILE@@/cells.jpg" alt="Onion cells under the microscope"></p>' +
          '<p>Everything alive is made of cells. We look at them, draw them and name their parts.</p>',
      },
      {
        id: 12,
        name: '2. Genes',
        summary: '<p>How a cell reads its own instructions, and what happens when it misreads.</p>',
      },
      {
        id: 13,
        name: '3. Ecosystems',
        summary:
          '<p>We leave the classroom: two weeks at the pond. Bring boots. ' +
          'The weather is at https://weather.example/oakfield.</p>',
      },
      {
        id: 14,
        name: '4. Exam',
        summary: '',
        availabilityinfo: 'Not available unless: The quiz <b>Parts of a cell</b> is passed',
      },
      { id: 15, name: 'Ideas for next year', summary: '<p>Not ready yet.</p>', isHidden: true },
    ],
  },
  {
    id: historyId,
    shortname: 'HIS2',
    fullname: 'Europe after 1789',
    categoryid: 3,
    summary: '<p>Revolutions, borders and the people between them, told from letters and maps.</p>',
    startdate: day(-40),
    enddate: day(95),
    members: members(9, [3, 5, 8, ...audience.map(({ id }) => id)]),
    sections: [
      { id: 20, name: 'General', summary: '' },
      {
        id: 21,
        name: 'Revolution',
        summary: '<p>What did people want, and what did they get?</p>',
      },
      { id: 22, name: 'Reading sources', summary: '' },
    ],
  },
  {
    id: statisticsId,
    shortname: 'STA1',
    fullname: 'Statistics with Real Data',
    categoryid: 1,
    summary: '<p>Ask your own question, collect your own numbers. The enrolment key is "data".</p>',
    startdate: day(-10),
    enddate: day(60),
    members: members(4, [6]),
    selfEnrolment: { key: 'data' },
    sections: [{ id: 30, name: 'General', summary: '<p>First meeting: room 110.</p>' }],
  },
  {
    id: studySkillsId,
    shortname: 'SKILLS',
    fullname: 'How to Study Well',
    categoryid: 4,
    summary: '<p>Short and useful. Open to guests, and anybody may join.</p>',
    startdate: day(-300),
    enddate: 0,
    members: members(9, []),
    selfEnrolment: {},
    guestAccess: true,
    sections: [{ id: 40, name: 'General', summary: '<p>Ten minutes a day are enough.</p>' }],
  },
  {
    id: filesId,
    shortname: 'FILES',
    fullname: 'Files of Every Kind',
    categoryid: 4,
    summary: '<p>Large and small, fast and slow ones, to try out downloads.</p>',
    startdate: day(-100),
    enddate: 0,
    members: members(4, [3]),
    sections: [{ id: 50, name: 'General', summary: '' }],
  },
]

/** The pictures of courses and those in the texts of their sections. */
export const makeCourseFiles = (): StoredFile[] => [
  cover(biologyId, 'biology.jpg'),
  cover(historyId, 'history.jpg'),
  cover(statisticsId, 'statistics.jpg'),
  picture(areaOf('course', siteHomeId, 'course/section/2'), 'college.jpg'),
  picture(areaOf('course', biologyId, 'course/section/11'), 'cells.jpg'),
]

/**
 * Files a picture in the overview area of the course itself, not in that of a section, so it needs
 * no section id.
 */
export function cover(courseid: number, asset: string): StoredFile {
  return picture(areaOf('course', courseid, 'course/overviewfiles'), asset)
}

/**
 * Gives every picture the root path and the same age of 60 days. The file holds no bytes, only the
 * name of the asset to take them from, and that name is also the file name that texts must use.
 */
function picture(area: string, asset: string): StoredFile {
  return { area, path: '/', name: asset, source: { asset }, timemodified: day(-60) }
}

/**
 * The two teams divide the eight students of biology between them, each in exactly one. A student
 * added to the course belongs to no team until listed here.
 */
export const makeGroups = (): Group[] => [
  {
    id: 1,
    courseid: biologyId,
    name: 'Pond team',
    description: '<p>Mondays</p>',
    members: [3, 5, 7, 11],
  },
  {
    id: 2,
    courseid: biologyId,
    name: 'Meadow team',
    description: '<p>Wednesdays</p>',
    members: [6, 8, 10, 12],
  },
]
