/*
 * Tests reading courses and modules through the booted services against a practice site, whose
 * settings, modules and faults each test changes as it needs. The tests cover which cached answers
 * serve, what happens offline or when a read fails, and how many requests are sent. The last ones
 * check the handlers of module types and the message for a module that cannot be opened. Settings
 * are changed before signing in, while faults and changed modules come after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'
import { historyId, mapsId, signInForCourses, sourcesId } from './testing'
import { getSectionsModules } from './sections'
import { explainUnsupported } from './unsupported'

let qx: Services

// Vitest treats a function returned from this hook as a cleanup, so void makes it return nothing.
beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

// Only '0' and the empty string hide the site home's own section; null, like '1', keeps both.
test.each([
  ['1', 2],
  ['0', 1],
  ['', 1],
  [null, 2],
])('with numsections %j the site home has %i sections', async (numsections, count) => {
  await practiceSite.change({ settings: { config: { numsections } } })
  await signInForCourses(qx)
  const read = (courseId: number) => qx.$qxCourse.getSections(courseId, false, true)
  // Reading the site home twice at once shows that dropping the last section works on a copy: the
  // second reader also gets 1 section, not 0. The other course keeps its 3 under every setting.
  const answers = await Promise.all([read(1), read(1), read(historyId)])
  expect(answers.map(({ length }) => length)).toEqual([count, count, 3])
})

test('a module is found without its course, and among all sections when its own read fails', async () => {
  await signInForCourses(qx)
  // Only the first request for contents fails, so the one for the single module is lost and the
  // one for all sections succeeds.
  await practiceSite.fault({ on: 'core_course_get_contents', status: 500, times: 1 })
  const module = await qx.$qxCourse.getModule(mapsId)
  expect(module).toMatchObject({ course: historyId, name: 'How to read an old map' })
  expect(module.contents).toHaveLength(2)
  // With the course given there is no lookup by id; the sections arrive but lack 999, hence a
  // rejection without a reason.
  await expect(qx.$qxCourse.getModule(999, historyId)).rejects.toBeUndefined()
})

test('preferring the cache beats ignoring it', async () => {
  await signInForCourses(qx)
  // ignoreCache is true in every call, so only preferCache decides between the stored answer and a
  // new one.
  const name = async (preferCache: boolean) =>
    (await qx.$qxCourse.getModule(mapsId, historyId, undefined, preferCache, true)).name
  await name(false)
  await practiceSite.change({ modules: { [mapsId]: { name: 'Maps' } } })
  expect(await name(true)).toBe('How to read an old map')
  expect(await name(false)).toBe('Maps')
})

test('the modules of a list share one request for their contents, which are read again once they are old', async () => {
  await signInForCourses(qx)
  const { $qxCourse: courses } = qx
  const read = async () => (await practiceSite.requests('core_course_get_contents')).length
  const modules = getSectionsModules(await courses.getSections(historyId, false, true))
  const before = await read()
  // Modules of types with contents got an empty list when the sections were read without them, and
  // an empty list still passes this filter.
  const listed = modules.filter(({ contents }) => contents)
  await Promise.all(listed.map((module) => courses.loadListedContents(module, historyId)))
  const maps = modules.find(({ id }) => id === mapsId)!
  expect(maps.contents).toHaveLength(2)
  expect((await read()) - before).toBe(1)

  // The list has just filled the contents, and within 300,000 milliseconds they count as recent,
  // so no request follows.
  await courses.loadModuleContents(maps, historyId)
  expect((await read()) - before).toBe(1)
  // Puts the time of reading far outside that span, which makes the next call ask the site once
  // more.
  maps.contentstime = 0
  await courses.loadModuleContents(maps, historyId)
  expect((await read()) - before).toBe(2)
})

test('a site that cannot look a module up needs its course', async () => {
  await practiceSite.change({ settings: { functionsOff: ['core_course_get_course_module'] } })
  await signInForCourses(qx)
  // The lookup by id fails and, being online, does not search the cached courses; the section is
  // then found by reading the sections of the given course.
  expect(await qx.$qxCourse.getModuleSectionId(mapsId, historyId)).toBe(sourcesId)
  await expect(qx.$qxCourse.getModuleSectionId(mapsId)).rejects.toBeUndefined()

  const showError = vi.spyOn(qx.$qxOverlays, 'openPopup')
  await qx.$qxLang.start()
  await expect(qx.$qxCourseHelper.navigateToModule(mapsId)).rejects.toBeUndefined()
  expect(showError.mock.calls).toMatchObject([[{ body: 'Error getting module data.' }]])
})

test('what the cache knows of a module is not used once the site only warns about it', async () => {
  await signInForCourses(qx)
  await qx.$qxCourse.getModuleBasicInfo(mapsId)
  await qx.$qxCourse.invalidateModule(mapsId)
  // The answer arrives with status 200 but has a warning and no module, so the rejection has to
  // come from checking the answer, with the warning's message.
  const body = { warnings: [{ item: 'module', itemid: mapsId, warningcode: '1', message: 'No' }] }
  await practiceSite.fault({ on: 'core_course_get_course_module', status: 200, body })
  await expect(qx.$qxCourse.getModuleBasicInfo(mapsId)).rejects.toThrow('No')
})

test('offline, a module that the site was never asked for is found in the contents of its course', async () => {
  await signInForCourses(qx)
  // The list of courses and the contents of this one must be cached before going offline, since
  // the search goes through exactly these.
  await qx.$qxCourses.getUserCourses()
  await qx.$qxCourse.getSections(historyId)
  // Passing the course avoids the lookup by id, which would otherwise leave an answer for the
  // module in the cache.
  const { instance } = await qx.$qxCourse.getModule(mapsId, historyId)
  vi.spyOn(qx.$qxApp, 'isOnline').mockReturnValue(false)
  const found = { id: mapsId, course: historyId, section: sourcesId }
  expect(await qx.$qxCourse.getModuleBasicInfo(mapsId)).toMatchObject(found)
  const byInstance = qx.$qxCourse.getModuleBasicInfoByInstance(Number(instance), 'page')
  expect(await byInstance).toMatchObject(found)
  // No cached course has 999, so the failure of the first read comes back unchanged.
  await expect(qx.$qxCourse.getModuleBasicInfo(999)).rejects.toEqual(expect.any(String))
  // The cached contents, in which the module is found offline, do not tell whether it is graded.
  await expect(qx.$qxCourse.getModuleBasicGradeInfo(mapsId)).rejects.toEqual(expect.any(String))
})

test('only graded modules have grade information', async () => {
  await signInForCourses(qx)
  expect(await qx.$qxCourse.getModuleBasicGradeInfo(mapsId)).toBe(false)
  // What the site leaves out, such as the scale here, is reported as false rather than undefined.
  expect(await qx.$qxCourse.getModuleBasicGradeInfo(136)).toMatchObject({ grade: 50, scale: false })
})

test('a module type keeps its first handler, which the site can switch off', async () => {
  // The setting names the handler, 'first', and not the module type 'poster' that it serves.
  const config = { tool_mobile_disabledfeatures: '$qxCourseDelegate_first' }
  const { $qxCourseDelegate: delegate } = qx
  const handler = { getController: () => () => {} }
  expect(delegate.registerContentHandler('first', 'poster', handler)).toBe(true)
  expect(delegate.registerContentHandler('second', 'poster', handler)).toBe(false)
  await practiceSite.change({ settings: { config } })
  await signInForCourses(qx)
  // The type loses its only handler and counts as disabled, whereas a type that the setting does
  // not touch, such as 'workshop', does not.
  expect(delegate.has('poster')).toBe(false)
  expect(await delegate.isModuleDisabled('poster')).toBe(true)
  expect(await delegate.isModuleDisabled('workshop')).toBe(false)
})

// The first two rows differ only in the first flag, so being disabled on the site comes before the
// other reasons. A supported plug-in has no obstacle and gets no message.
test.each([
  [true, true, false, 'qx.course.activitydisabled'],
  [false, true, false, 'qx.course.activitynotyetviewablesiteupgradeneeded'],
  [false, false, false, 'qx.course.activitynotyetviewableinapp'],
  [false, false, true, 'qx.course.activitynotyetviewableremoteaddon'],
  [false, true, true, undefined],
])(
  'disabled %s, supported %s, plug-in %s is explained by %s',
  (isDisabledInSite, isSupportedByTheApp, isContributedPlugin, message) => {
    const obstacles = { isDisabledInSite, isSupportedByTheApp, isContributedPlugin }
    expect(explainUnsupported(obstacles)?.message).toBe(message)
  },
)
