/*
 * Checks that a noted change of a subject sends the next read of an answer that shows it back to
 * the practice site. Each row of the table pairs a subject with a web service function and a read
 * that needs it. The test reads once to fill the cache, expects the second read to cost nothing,
 * notes the change and expects the third to cost one request. The last test does the same across
 * two windows, with a refused write in place of a direct note.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { timestamp } from '@/core/util/times'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'

const [maya, biology] = [3, 2]
/** Has no closed parts, for which each read of the contents would ask the site in the background. */
const history = 3
let qx: Services

beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

/** How often a read calls a function. Other calls may still come from the sign-in. */
async function cost(method: string, read: () => Promise<unknown>): Promise<number> {
  // Counts a difference, because the list already holds earlier calls: with 2 before the read and
  // 3 after it, the cost is 1.
  const before = (await practiceSite.requests(method)).length
  await read()
  return (await practiceSite.requests(method)).length - before
}

test.each<[string, string, (services: Services) => Promise<unknown>]>([
  [
    'grades',
    'gradereport_user_get_grades_table',
    (qx) => qx.$qxGrades.getGradesTable(biology, maya),
  ],
  ['grades', 'gradereport_user_get_grade_items', (qx) => qx.$qxGrades.getGradeItems(biology, maya)],
  ['grades', 'gradereport_overview_get_course_grades', (qx) => qx.$qxaCoursesGrades.getGrades()],
  ['completion', 'core_course_get_contents', (qx) => qx.$qxCourse.getSections(history)],
  [
    'completion',
    'core_completion_get_activities_completion_status',
    (qx) => qx.$qxCourse.getActivitiesCompletionStatus(biology),
  ],
  [
    'completion',
    'core_completion_get_course_completion_status',
    (qx) => qx.$qxaCourseCompletion.getCompletion(biology),
  ],
  ['completion', 'core_enrol_get_users_courses', (qx) => qx.$qxCourses.getUserCourses()],
  [
    'timeline',
    'core_calendar_get_action_events_by_timesort',
    (qx) => qx.$qxaMyOverview.getActionEventsByTimesort(),
  ],
  [
    'timeline',
    'core_calendar_get_action_events_by_courses',
    (qx) => qx.$qxaMyOverview.getActionEventsByCourses([biology]),
  ],
  ['qxaBadges', 'core_badges_get_user_badges', (qx) => qx.$qxaBadges.getUserBadges(null, maya)],
])('a change of %s: %s is called again', async (subject, method, read) => {
  await signIn(qx)
  // Stops the clock: the timeline's request, and so its cache id, contains the current second.
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(qx.$qxWS, 'getSiteTime').mockReturnValue(timestamp())
  // Fills the cache; without it, the next read would cost the first request and not 0.
  await read(qx)
  expect(await cost(method, () => read(qx))).toBe(0)
  await qx.$qxSite.noteChange(subject)
  // Exactly 1: a cost of 0 would mean that the old answer outlived the change.
  expect(await cost(method, () => read(qx))).toBe(1)
})

test('a refused write counts as a change, also in the other windows', async () => {
  await signIn(qx)
  const readsIn = (services: Services) => () => services.$qxCourse.getSections(history)
  const other = bootForTest({ isSecondWindow: true })
  // The second window has services of its own, so it has to load the account that signed in
  // through the first.
  await other.$qxSitesManager.loadSite(qx.$qxSite.getId() ?? '')
  await readsIn(other)()
  expect(await cost('core_course_get_contents', readsIn(other))).toBe(0)
  // The write reaches the site and comes back with an error code, so the promise below rejects
  // although the change is still noted.
  await practiceSite.fault({ on: 'self_completed', refuse: { errorcode: 'no' }, times: 1 })
  await expect(qx.$qxaCourseCompletion.markCourseAsSelfCompleted(biology)).rejects.toBeDefined()
  // The read goes through the second window's services while the write went through the first, so
  // the change must have crossed over.
  expect(await cost('core_course_get_contents', readsIn(other))).toBe(1)
})
