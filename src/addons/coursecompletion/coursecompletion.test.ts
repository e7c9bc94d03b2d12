/*
 * Tests the completion report, the service behind it and the two entries that lead to it, against
 * a practice site that can be told to refuse, hold or lose single requests. Each test boots its
 * own services and forgets its sites afterwards, so no remembered answer reaches the next one.
 * Some tests drive the screen, while others call the service or a handler directly and count
 * requests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import type { Criterion } from './wire'

const [biology, history, statistics, writing] = [2, 3, 4, 20]
const [maya, oliver] = [3, 5]
let qx: Services

// Vitest takes a function returned from this hook as a teardown; void makes sure that nothing is
// returned.
beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

/**
 * Builds an unfinished report in which each argument overrides fields of an open criterion of type
 * 4. So report({ type: 1 }) holds one open self-completion criterion, and report({}) holds none.
 */
function report(...criteria: Partial<Criterion>[]) {
  const details = { criteria: '', requirement: '', status: '' }
  const open = { type: 4, title: '', status: '', complete: false, details }
  const completions = criteria.map((criterion) => ({ ...open, ...criterion }))
  return { completed: false, aggregation: 1, completions }
}

test('a student completes a course herself, after the site has refused once', async () => {
  await openSignedIn(qx, 'site.course-completion', { course: { id: writing } })
  await expect.element(shownText('In progress')).toBeVisible()
  // The refusal is a regular answer with status 200 whose body says false, so it is
  // markCourseAsSelfCompleted that turns it into a rejection. It applies once, which lets the
  // second click succeed.
  await practiceSite.fault({ on: 'self_completed', status: 200, body: { status: false }, times: 1 })
  await button('Complete course').click()
  await expect.element(shownText('The course could not be marked as complete.')).toBeVisible()
  await button('OK').click()

  await button('Complete course').click()
  await expect.element(shownText('Completed')).toBeVisible()
  await expect.element(button('Complete course')).not.toBeInTheDocument()
})

test('a completion is shown although its answer is lost', async () => {
  await openSignedIn(qx, 'site.course-completion', { course: { id: writing } })
  // Unlike in the refusal above, no status comes back at all, and the screen still has to end up
  // at "Completed".
  await practiceSite.fault({ on: 'self_completed', lose: true, times: 1 })
  await button('Complete course').click()
  await expect.element(shownText('Completed')).toBeVisible()
})

// Either a completion time or the complete flag counts as a start. The last case stays in progress
// although its only criterion is met, because the report itself is not completed.
test.each([
  [{}, 'notyetstarted'],
  [{ timecompleted: 5 }, 'inprogress'],
  [{ complete: true }, 'inprogress'],
])('an unfinished course with the criterion %j is "%s"', (criterion, expected) => {
  const key = qx.$qxaCourseCompletion.getCompletedStatusText(report(criterion))
  expect(key).toBe(`qxa.coursecompletion.${expected}`)
})

test('the last self-completion criterion decides, and only on the own report', async () => {
  await signIn(qx)
  // Both have type 1, so only their order differs: after [done, open] the open one decides and
  // marking is possible, after [open, done] it is not.
  const [open, done] = [{ type: 1 }, { type: 1, complete: true }]
  const service = qx.$qxaCourseCompletion
  expect(service.canMarkSelfCompleted(maya, report(done, open))).toBe(true)
  expect(service.canMarkSelfCompleted(maya, report(open, done))).toBe(false)
  expect(service.canMarkSelfCompleted(maya, report({}))).toBe(false)
  // This report would allow marking, so the false comes from the user id alone.
  expect(service.canMarkSelfCompleted(oliver, report(open))).toBe(false)
})

test('the course option needs criteria, and goes when the course stops tracking', async () => {
  await signIn(qx)
  const option = qx.$qxaCourseCompletionHandlers.coursesNav()
  const isOffered = (id: number) => option.isEnabledForCourse(id, { type: 'default' })
  expect([await isOffered(biology), await isOffered(history)]).toEqual([true, false])
  expect(await option.isEnabledForCourse(biology, { type: 'guest' })).toBe(false)
  // The course lookup rejects for a course without enrolment, and the handler passes that on
  // instead of answering false.
  await expect(isOffered(statistics)).rejects.toMatchObject({ kind: 'not-listed' })

  const course = await qx.$qxCourses.getUserCourse(biology)
  // Biology was offered a moment ago. The handler looks the course up again on each call, so the
  // end of tracking outweighs the earlier answer.
  vi.spyOn(qx.$qxCourses, 'getUserCourse').mockResolvedValue({ ...course, enablecompletion: false })
  expect(await isOffered(biology)).toBe(false)
})

test('a long list of courses keeps connections free for what the user taps', async () => {
  await signIn(qx)
  const course = await qx.$qxCourses.getUserCourse(biology)
  // The ids 100 to 119 are made up, and looking them up would reject before any status is
  // requested.
  vi.spyOn(qx.$qxCourses, 'getUserCourse').mockResolvedValue(course)
  const asked = () => practiceSite.requests('course_completion_status')
  await practiceSite.fault({ on: 'course_completion_status', hold: true })
  const option = qx.$qxaCourseCompletionHandlers.coursesNav()
  const ids = Array.from({ length: 20 }, (_, index) => 100 + index)
  const offered = Promise.all(ids.map((id) => option.isEnabledForCourse(id, { type: 'default' })))
  // Held requests do not finish, so the count stops at the handler's limit of 4 while 16 courses
  // wait.
  await expect.poll(asked).toHaveLength(4)
  // This has to get through while the four are still held.
  await qx.$qxSite.getPublicConfig()
  expect(await asked()).toHaveLength(4)
  await practiceSite.clearFaults()
  await offered
  expect(await asked()).toHaveLength(20)
})

test('refreshing a profile decides only that profile again', async () => {
  await signIn(qx, 'teacher')
  const entry = qx.$qxaCourseCompletionHandlers.viewCompletion()
  const isOffered = (id: number) => entry.isEnabledForUser({ id, fullname: '' }, biology)
  await practiceSite.fault({
    on: 'course_completion_status',
    refuse: { errorcode: 'nopermissions' },
  })
  // Both refusals are now remembered as false.
  expect([await isOffered(maya), await isOffered(oliver)]).toEqual([false, false])

  await practiceSite.clearFaults()
  qx.$qxEvents.trigger('user_profile_refreshed', { courseid: biology, userid: maya })
  // Only the first user's answer is asked for again. The other one stays false although the site
  // has stopped refusing, which shows that it came from the cache.
  expect([await isOffered(maya), await isOffered(oliver)]).toEqual([true, false])
})
