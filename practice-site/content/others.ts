import { areaOf } from '../areas.ts'
import { siteHomeId } from '../records.ts'
import type { CourseModule, StoredFile } from '../state.ts'
import { filesId, historyId, statisticsId, studySkillsId } from './courses.ts'
import { day } from './dates.ts'

const megabyte = 1024 * 1024

const activity = (
  id: number,
  course: number,
  section: number,
  modname: string,
  instance: number,
  name: string,
  details: Partial<CourseModule> = {},
): CourseModule => ({ id, course, section, modname, instance, name, ...details })

/** The activities of all courses but biology. */
export const makeOthers = (): CourseModule[] => [
  activity(1, siteHomeId, 1, 'forum', 3, 'College news'),
  activity(2, siteHomeId, 2, 'page', 2, 'Opening hours'),

  activity(201, historyId, 20, 'forum', 4, 'Announcements'),
  activity(211, historyId, 21, 'page', 3, 'A letter from Paris', { completion: 'manual' }),
  activity(212, historyId, 21, 'forum', 5, 'Would you have signed?', {
    intro: '<p>Take a side and give one reason.</p>',
  }),
  activity(213, historyId, 21, 'quiz', 2, 'Dates and names', { maxgrade: 20 }),
  activity(221, historyId, 22, 'assign', 3, 'Compare two maps', {
    intro: '<p>One page. What changed, and who drew the map?</p>',
    maxgrade: 100,
  }),

  activity(301, statisticsId, 30, 'page', 4, 'Where to find numbers'),
  activity(401, studySkillsId, 40, 'page', 5, 'Sleep first'),

  ...makeFiles().map(({ name }, index) =>
    activity(501 + index, filesId, 50, 'resource', 10 + index, name.replace(/\.\w+$/, '')),
  ),
]

const pages: Record<number, string> = {
  2: '<p>The library is open from 8:00 to 20:00, the canteen from 11:30 to 14:00.</p>',
  211:
    '<p>“The streets are full of people who talk to strangers as if they had always known them. ' +
    'Nobody can say what tomorrow will be, and nobody seems to mind.”</p>',
  301: '<p>Begin with the weather, the canteen and the bus.</p>',
  401: '<p>What you learn in the evening is sorted during the night.</p>',
}

export const makeOtherFiles = (): StoredFile[] => [
  ...Object.entries(pages).map(([id, text]) => ({
    area: areaOf('module', Number(id), 'mod_page/content'),
    path: '/',
    name: 'index.html',
    source: { text },
    timemodified: day(-50),
  })),
  ...makeFiles().map((file, index) => ({
    ...file,
    area: areaOf('module', 501 + index, 'mod_resource/content/1'),
    path: '/',
    timemodified: day(-50),
  })),
]

/** One resource each. */
function makeFiles(): Pick<StoredFile, 'name' | 'source' | 'speed' | 'isLost'>[] {
  return [
    { name: 'Small text.txt', source: { text: 'Hello.\n' } },
    { name: 'Measurements (5 MB).dat', source: { size: 5 * megabyte } },
    { name: 'Map collection (15 MB).dat', source: { size: 15 * megabyte } },
    { name: 'Lecture (200 MB).dat', source: { size: 200 * megabyte } },
    { name: 'Slow lecture notes.dat', source: { size: 2 * megabyte }, speed: megabyte / 8 },
    { name: 'Slow lecture slides.dat', source: { size: 3 * megabyte }, speed: megabyte / 8 },
    { name: 'Slow lecture recording.dat', source: { size: 4 * megabyte }, speed: megabyte / 8 },
    { name: 'Lost homework.pdf', source: { pdf: ['Nobody will ever read this'] }, isLost: true },
  ]
}
