import { areaOf } from '../areas.ts'
import { siteHomeId } from '../records.ts'
import type { CourseModule, StoredFile } from '../state.ts'
import { filesId, historyId } from './courses.ts'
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

  activity(201, historyId, 20, 'forum', 4, 'Announcements'),
  activity(212, historyId, 21, 'forum', 5, 'Would you have signed?', {
    intro: '<p>Take a side and give one reason.</p>',
  }),
  activity(213, historyId, 21, 'quiz', 2, 'Dates and names', { maxgrade: 20 }),
  activity(221, historyId, 22, 'assign', 3, 'Compare two maps', {
    intro: '<p>One page. What changed, and who drew the map?</p>',
    maxgrade: 100,
  }),

  ...makeFiles().map(({ name }, index) =>
    activity(501 + index, filesId, 50, 'resource', 10 + index, name.replace(/\.\w+$/, '')),
  ),
]

export const makeOtherFiles = (): StoredFile[] => [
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
