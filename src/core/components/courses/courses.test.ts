/*
 * Runs the course helpers, the `Courses` service, the wait for an enrolment and the option
 * registry against a practice site with a signed-in user. `qx` holds the services and is built
 * anew before each test, so cached answers and spies stay with one test. Faults set on the
 * practice site shape, hold or lose an answer, and the assertions then show what callers get.
 * Option tests build their own registry through `registryOf`, apart from the one in `qx`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { qxCoreDontShowError } from '@/core/constants'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { CoursesDelegate, type CourseOptionHandler, type OptionList } from './delegate'
import { filterByName } from './filter'
import { CoursePreview } from './preview'
import { bySortOrder, progressOf } from './records'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await signIn(qx)
})
afterEach(() => {
  // Real timers come back first, as a timeout in the cleanup would never fire on a stopped clock.
  vi.useRealTimers()
  return forgetSites(qx)
})

const course = (id: number, more = {}) => ({ id, fullname: '', ...more })

test('courses without a sort order come last, the newest first', () => {
  const courses = [course(7), course(1, { sortorder: 3 }), course(9), course(2, { sortorder: 1 })]
  expect(courses.sort(bySortOrder).map(({ id }) => id)).toEqual([2, 1, 9, 7])
})

test('the filter finds a name as it is shown', () => {
  const courses = [course(1, { fullname: 'Questions &amp; answers' }), course(2, { fullname: 'Q' })]
  // The stored name contains `&amp;`, so a search in the raw text would miss this. Course 2 shows
  // that a shared first letter is not enough.
  expect(filterByName(qx.$qxText, courses, 'questions & a')).toEqual([courses[0]])
  const classes = [course(3, { fullname: '１年Ａ組' })]
  expect(filterByName(qx.$qxText, classes, '1年a組')).toEqual(classes)
})

// Fractions are cut off, not rounded. 0 is real progress and must stay distinct from false, which
// stands for none.
test.each([
  [16.7, 16],
  ['42', 42],
  [0, 0],
  [null, false],
  [undefined, false],
])('a progress of %s shows as %s', (progress, shown) => {
  expect(progressOf(course(2, { progress }))).toBe(shown)
})

test('enrolled courses come from the cache until they are invalidated', async () => {
  const { $qxCourses: courses } = qx
  const notListed = { kind: 'not-listed' }
  await expect(courses.getUserCourse('2')).resolves.toMatchObject({ id: 2 })
  await courses.selfEnrol(5)
  // `selfEnrol` leaves the cached list alone, so course 5 is still missing from it.
  await expect(courses.getUserCourse(5)).rejects.toMatchObject(notListed)
  await courses.invalidateUserCourses()
  // `preferCache` accepts even an invalidated list, so only the next call, without it, reaches the
  // site.
  await expect(courses.getUserCourse(5, true)).rejects.toMatchObject(notListed)
  await expect(courses.getUserCourse(5)).resolves.toMatchObject({ id: 5 })
})

test('whoever had no course is looked up again', async () => {
  const { $qxCourses: courses } = qx
  await practiceSite.fault({ on: 'get_users_courses', status: 200, body: [], times: 1 })
  await courses.invalidateUserCourses()
  expect(await courses.getUserCourses()).toEqual([])
  // Nothing was invalidated since the empty answer. `shutsOut` turns down a cached empty list,
  // which makes this call ask the site again.
  expect(await courses.getUserCourses(false, undefined, { whileAsking: true })).not.toEqual([])
})

test('a course whose missing end is sent as text has none', async () => {
  // The text '0' is truthy, so without the conversion to numbers it would pass for an end date.
  const body = [{ id: 2, fullname: '', startdate: '5', enddate: '0' }]
  await practiceSite.fault({ on: 'get_users_courses', status: 200, body })
  await qx.$qxCourses.invalidateUserCourses()
  expect(await qx.$qxCourses.getUserCourses()).toMatchObject([{ startdate: 5, enddate: 0 }])
})

test('only a missing or wrong key is reported as an invalid key', async () => {
  await expect(qx.$qxCourses.selfEnrol(4, 'guess')).rejects.toEqual({
    code: 'qxCoursesEnrolInvalidKey',
    message: 'Incorrect enrolment key, please try again',
  })
  // Without a warning of code 2 or 4, `selfEnrol` rejects with no reason at all.
  await expect(qx.$qxCourses.selfEnrol(3)).rejects.toBeUndefined()
})

test('an enrolment counts although its answer is lost, also after a silence', async () => {
  // Caches a list without course 5. If the check after the lost answer accepted this list, the
  // enrolment would seem to have failed.
  await qx.$qxCourses.getUserCourses()
  vi.spyOn(qx.$qxWS, 'isSilent').mockReturnValue(true)
  await practiceSite.fault({ on: 'enrol_self_enrol_user', lose: true, times: 1 })
  await expect(qx.$qxCourses.selfEnrol(5)).resolves.toBe(true)
})

test('options include the site home, and a failed read counts as no options', async () => {
  await practiceSite.fault({ on: 'get_user_administration_options', status: 500 })
  const { navOptions, admOptions } = await qx.$qxCourses.getCoursesOptions([2])
  // Only course 2 was asked for; `getCoursesOptions` adds the site home, here id 1.
  expect(navOptions).toMatchObject({ 1: {}, 2: { grades: true } })
  expect(admOptions).toEqual({})
})

// Infinity is never reached, so all checks fail and 14 is where the wait gives up.
test.each([
  { listedAfter: 12_000, checks: 4 },
  { listedAfter: Infinity, checks: 14 },
])('an enrolment listed after $listedAfter ms takes $checks checks', async (expected) => {
  // `Date` has to be faked along with `setTimeout`, because the mock below compares `Date.now()`
  // with `start`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date', 'performance'] })
  const start = Date.now()
  vi.spyOn(qx.$qxCourses, 'invalidateUserCourses').mockResolvedValue()
  const check = vi
    .spyOn(qx.$qxCourses, 'getUserCourse')
    .mockImplementation(async () =>
      Date.now() - start >= expected.listedAfter ? course(4) : Promise.reject(),
    )
  // Not awaited yet, since the clock moves only in the next step and the wait would hang.
  const waiting = new CoursePreview(qx, course(4)).waitForEnrolment(() => false)
  await vi.advanceTimersByTimeAsync(120_000)
  await waiting
  expect(check).toHaveBeenCalledTimes(expected.checks)
})

/**
 * Builds a registry in which a handler's name is also its title and its position is its priority,
 * so later handlers are shown first.
 */
async function registryOf(handlers: Record<string, CourseOptionHandler['isEnabledForCourse']>) {
  const registry = new CoursesDelegate(qx)
  Object.entries(handlers).forEach(([title, isEnabledForCourse], priority) => {
    const getController = () => (option: object) => void Object.assign(option, { title })
    registry.registerNavHandler(title, { isEnabledForCourse, getController }, priority)
  })
  // A list is computed from the handlers present at that moment, so they must be loaded before a
  // test asks for one.
  await vi.waitFor(() => expect(registry.isLoaded).toBe(true))
  return {
    registry,
    titles: (list: OptionList) => registry.describe(list).map(({ title }) => title),
  }
}

test('a course gets the options that apply to it and to the kind of access', async () => {
  const { registry, titles } = await registryOf({
    everybody: () => true,
    failing: () => Promise.reject(),
    grades: async (_id, { type }, options) => type === 'default' && !!options?.grades,
  })
  const usual = await registry.getNavHandlersForCourse(course(2), false, true)
  // The priorities are 0, 1 and 2, so `grades` precedes `everybody`. The rejection of `failing`
  // only drops its own option.
  expect(titles(usual)).toEqual(['grades', 'everybody'])
  expect(registry.getNavHandlersFor(2)).toBe(usual)

  // The registry keeps one entry per course, so guest access replaces the usual one. The list
  // already handed out keeps its two options.
  const asGuest = await registry.getNavHandlersForGuest(2, false, { grades: true }, {}, true)
  expect(titles(asGuest)).toEqual(['everybody'])
  expect(titles(usual)).toHaveLength(2)
})

test('a list that a screen holds follows the features that the site switches off', async () => {
  const { registry, titles } = await registryOf({ notes: () => true, grades: () => true })
  const list = await registry.getNavHandlersForCourse(course(2), false, true)
  qx.$qxSite.setConfig({ tool_mobile_disabledfeatures: '$qxCoursesDelegate_grades' })
  await registry.updateNavHandlers()
  // `updateNavHandlers` does not wait for the lists to be recomputed, hence the polling. `list` is
  // the same array, refilled in place.
  await vi.waitFor(() => expect(titles(list)).toEqual(['notes']))
})

test('a refresh joins a pending computation, and a waiter on a cleared one settles', async () => {
  const answer = Promise.withResolvers<boolean>()
  const ask = vi.fn(() => answer.promise)
  const { registry } = await registryOf({ slow: ask })
  const waiting = registry.getNavHandlersFor(2, false, {}, {}, true)
  // The entry is still pending, so even a refresh gets it back instead of asking the handler
  // twice.
  registry.getNavHandlersFor(2, true)
  expect(ask).toHaveBeenCalledOnce()

  registry.clearCoursesHandlers(2)
  answer.resolve(true)
  await waiting
  // The cleared entry still settles its promise, but it is no longer the registered one and so
  // must not mark the course as loaded.
  expect(registry.areNavHandlersLoadedFor(2)).toBe(false)
})

test('the options of one user do not become those of the next', async () => {
  const { registry } = await registryOf({ participants: () => true })
  const options = 'get_user_navigation_options'
  await practiceSite.fault({ on: options, hold: true })
  // The expectation is attached before the user changes, so that the rejection finds a handler
  // when it comes.
  const dropped = expect(registry.getNavHandlersForCourse(course(2))).rejects.toBe(
    qxCoreDontShowError,
  )
  // The read must have reached the site before the next sign-in; otherwise it would not span the
  // change of user.
  await expect.poll(() => practiceSite.requests(options)).toHaveLength(1)
  await signIn(qx, 'teacher')
  await practiceSite.clearFaults()
  await dropped
  expect(registry.areNavHandlersLoadedFor(2)).toBe(false)
})

test('screens hear of invalidated options also when the invalidation fails', async () => {
  const heard: string[] = []
  for (const name of ['my_courses_refreshed', 'course_options_invalidated'] as const) {
    qx.$qxEvents.on(name, () => heard.push(name))
  }
  vi.spyOn(qx.$qxCourses, 'invalidateUserNavigationOptions').mockRejectedValue('Disk full')
  await expect(qx.$qxCoursesDelegate.clearAndInvalidateCoursesOptions()).rejects.toBeUndefined()
  // The first event precedes the invalidation, and the second follows it in a `finally`, so the
  // failure cannot suppress it.
  expect(heard).toEqual(['my_courses_refreshed', 'course_options_invalidated'])
})
