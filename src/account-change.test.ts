/*
 * Checks that work begun by one user's screen has no effect on the next user's account. Each row
 * opens a state while a read that it needs is held back, logs out, and signs in as the teacher
 * before the read may finish. The row passes when the new account's site object has received no
 * `write` call.
 */
import { expect, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'

const app = setUpActivityTests()

async function untilSiteIsQuiet() {
  const count = async () => (await practiceSite.requests()).length
  // No count equals -1, so at least one pause of 200 ms takes place. The loop ends once a pause
  // brings no further request.
  for (let before = -1; before !== (await count());) {
    before = await count()
    await new Promise((resolve) => setTimeout(resolve, 200))
  }
}

test.each([
  ['site.mod_book', 111, 'mod_book_get_books_by_courses'],
  ['site.mod_feedback-form', 134, 'mod_feedback_launch_feedback'],
  ['site.mod_glossary-entry', undefined, 'mod_glossary_get_entry_by_id'],
  ['site.qx_course-section', undefined, 'core_course_get_contents'],
  ['site.frontpage', undefined, 'core_course_get_contents'],
])('what %s reports and begins after a slow read is not done for the next user', async (...row) => {
  const [state, moduleId, read] = row
  const { $qxLoginHelper: login, $qxNavigation: navigation, $qxSite: site } = app.qx
  const module = moduleId && (await app.findModule(moduleId))
  await site.invalidateWsCache()
  await practiceSite.fault({ on: read, hold: true })
  const before = (await practiceSite.requests(read)).length
  await navigation.go(state, { module, courseid: 2, cid: 2, sectionid: -2, entryid: 1 })
  await vi.waitFor(async () =>
    expect((await practiceSite.requests(read)).length).toBeGreaterThan(before),
  )
  await login.logoutToSites()
  // The spy must be in place before the held read is released, or an early write would go unseen.
  const write = vi.spyOn(await signIn(app.qx, 'teacher'), 'write')
  await practiceSite.clearFaults()
  await untilSiteIsQuiet()
  expect(write.mock.calls).toEqual([])
})
