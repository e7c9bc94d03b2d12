/*
 * Checks the people service, the profile cache and the reading of user ids from call parameters
 * against a practice site. Before each test the services are booted and the language is started. A
 * test then signs in where it needs a site, and may set faults that make requests fail or hang.
 * Results are judged by what the services answer and by the requests and state that the site
 * reports.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { qxUserEventProfileRefreshed } from './constants'
import { ProfileEntryCache } from './entry-cache'
import { userIdOfCall } from './user'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.start()
})
afterEach(() => forgetSites(qx))

test('a profile has the name of its country, and roles only within a course', async () => {
  await signIn(qx)
  const [first, second] = await Promise.all([
    qx.$qxUser.getProfile(7),
    qx.$qxUser.getProfile('7', 1),
  ])
  expect(first).toMatchObject({ fullname: 'Tomás Rivera', country: 'Spain' })
  expect(first.roles).toBeUndefined()
  // Course 1 is not above 1, so both calls make the same request with the same cache key. Each
  // still gets its own copy, since the country code is replaced in it.
  expect(second).not.toBe(first)

  const { roles = [] } = await qx.$qxUser.getProfile(4, 2)
  expect(
    qx.$qxUser.formatRoleList([...roles, { shortname: 'dean' }, { shortname: 'manager' }]),
  ).toBe('Teacher, Manager')
})

test('an old site is asked by id', async () => {
  await practiceSite.change({ settings: { functionsOff: ['core_user_get_users_by_field'] } })
  await signIn(qx)
  expect(await qx.$qxUser.getProfile(4)).toMatchObject({ fullname: 'Amara Osei' })
})

test('the stored name and picture stand in when the site cannot be reached', async () => {
  await signIn(qx)
  // The text '5' is stored as the number 5 and `profileimgurl` as `profileimageurl`; the record
  // without an id is skipped.
  await qx.$qxUser.storeUsers([
    { userid: '5', fullname: 'Oliver', profileimgurl: 'oliver.jpg' },
    { fullname: 'Nobody' },
  ])
  await practiceSite.fault({ on: 'core_user_get', cut: true })
  const stored = { id: 5, fullname: 'Oliver', profileimageurl: 'oliver.jpg' }

  expect(await qx.$qxUser.getProfile(5, 2, true)).toEqual(stored)
  expect(await practiceSite.requests('core_user_get')).toEqual([])
  expect(await qx.$qxUser.getProfile(5, 2)).toEqual(stored)
  // With nothing stored, the caller gets the site's failure and not the empty rejection of the
  // store.
  await expect(qx.$qxUser.getProfile(6)).rejects.toEqual(expect.any(String))
  await expect(qx.$qxUser.getProfile(6, 0, true)).rejects.toEqual(expect.any(String))

  await practiceSite.clearFaults()
  await practiceSite.fault({ on: 'core_user_get', status: 200, body: { request_id: 'a1' } })
  await expect(qx.$qxUser.getProfile(6, 2, true)).rejects.toMatch('Invalid response')
})

test('a prefetch reads each user once, from its own site and not the current one, and waits for no queue', async () => {
  const site = await signIn(qx)
  await signIn(qx, 'student', await openPracticeSite())
  await practiceSite.fault({ on: 'film.webm', hold: true })
  const film = `${practiceSite.url}/pluginfile.php/1/film.webm`
  void qx.$qxFilepool.addToQueueByUrl(site.getId(), film)
  // The ids become '5', '5', '5' and '6', which leaves two to read. The held film keeps the queue
  // busy, so pictures that were queued would never let this finish.
  await qx.$qxUser.prefetchProfiles([5, 5, '5', 6], 2, site.getId())
  await qx.$qxFilepool.isFileDownloadingByUrl(site.getId(), film)

  expect(await practiceSite.requests('get_course_user_profiles')).toHaveLength(2)
  await expect
    .poll(() => qx.$qxUser.getUserFromLocal(6, site.getId()))
    .toMatchObject({ fullname: 'Priya Nair' })
  await expect(qx.$qxUser.getUserFromLocal(6)).rejects.toBeUndefined()
})

test('preferences and the switch for all notifications reach the site', async () => {
  await signIn(qx)
  await qx.$qxUser.updateUserPreferences([], true)
  await qx.$qxUser.updateUserPreference('theme', 'dark')
  // The second call leaves `emailstop` out, so the switch set by the first must still be on.
  const maya = (await practiceSite.state()).users.find(({ id }) => id === 3)
  expect(maya).toMatchObject({ emailstop: true, preferences: { theme: 'dark' } })
})

// A `userid` wins over a list, and a list counts only with exactly one entry: [9, 1] gives 0.
test.each([
  [{ userid: '9', userids: [1] }, 9],
  [{ userids: [9] }, 9],
  [{ userids: [9, 1] }, 0],
  [{ field: 'id', values: [9] }, 9],
  [{ field: 'username', values: ['9'] }, 0],
  [{ userlist: [{ userid: 9, courseid: 2 }] }, 9],
])('the call %j is about user %i', (params, userId) => {
  expect(userIdOfCall(params)).toBe(userId)
})

test('a remembered answer ends with a refresh of its profile, and never serves another site', async () => {
  await signIn(qx)
  const cache = new ProfileEntryCache(qx)
  const ask = vi.fn(async () => true)
  const askBoth = () => Promise.all([cache.get(2, 5, ask), cache.get(2, 6, ask)])
  await askBoth()
  qx.$qxEvents.trigger(qxUserEventProfileRefreshed, { courseid: 2, userid: 5 })
  await askBoth()
  // Two questions in the first round, and one in the second, for user 5 alone.
  expect(ask).toHaveBeenCalledTimes(3)

  await signIn(qx, 'teacher')
  expect(await cache.get(2, 6, async () => false)).toBe(false)
})
