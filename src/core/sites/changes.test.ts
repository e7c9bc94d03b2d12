import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { timestamp } from '@/core/util/times'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'

const [maya, biology] = [3, 2]
let qx: Services

beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

/** How many requests a read makes. */
async function cost(read: () => Promise<unknown>): Promise<number> {
  const before = (await practiceSite.requests('')).length
  await read()
  return (await practiceSite.requests('')).length - before
}

test.each<[string, string, (services: Services) => Promise<unknown>]>([
  ['grades', "a student's table", (qx) => qx.$qxGrades.getGradesTable(biology, maya)],
  ['grades', 'the items of an activity', (qx) => qx.$qxGrades.getGradeItems(biology, maya)],
  ['grades', 'the overview', (qx) => qx.$qxaCoursesGrades.getGrades()],
  ['completion', 'the contents of a course', (qx) => qx.$qxCourse.getSections(biology)],
  ['completion', 'its marks', (qx) => qx.$qxCourse.getActivitiesCompletionStatus(biology)],
  ['completion', 'its report', (qx) => qx.$qxaCourseCompletion.getCompletion(biology)],
  ['completion', 'the progress in the list', (qx) => qx.$qxCourses.getUserCourses()],
  ['timeline', 'by dates', (qx) => qx.$qxaMyOverview.getActionEventsByTimesort()],
  ['timeline', 'by courses', (qx) => qx.$qxaMyOverview.getActionEventsByCourses([biology])],
  ['qxaBadges', 'the badges', (qx) => qx.$qxaBadges.getUserBadges(null, maya)],
])('a change of %s: the site is asked again for %s', async (subject, _name, read) => {
  await signIn(qx)
  // Stops the clock: the timeline's request, and so its cache id, contains the current second.
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(qx.$qxWS, 'getSiteTime').mockReturnValue(timestamp())
  await read(qx)
  expect(await cost(() => read(qx))).toBe(0)
  await qx.$qxSite.noteChange(subject)
  expect(await cost(() => read(qx))).toBe(1)
})

test('a refused write counts as a change, also in the other windows', async () => {
  await signIn(qx)
  const readsIn = (services: Services) => () => services.$qxCourse.getSections(biology)
  const other = bootForTest({ isSecondWindow: true })
  await other.$qxSitesManager.loadSite(qx.$qxSite.getId() ?? '')
  await readsIn(other)()
  expect(await cost(readsIn(other))).toBe(0)
  await practiceSite.fault({ on: 'self_completed', refuse: { errorcode: 'no' }, times: 1 })
  await expect(qx.$qxaCourseCompletion.markCourseAsSelfCompleted(biology)).rejects.toBeDefined()
  expect(await cost(readsIn(other))).toBe(1)
})
