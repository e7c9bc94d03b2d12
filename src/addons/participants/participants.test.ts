/*
 * Tests the participants list on a practice site: paging, recovery from a failed page, the answer
 * format of old sites, and who is offered the course option. The first two go through the screen
 * in a phone-sized viewport, the others call the services directly after signing in.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { scrollToEnd } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'

const history = 3
let qx: Services

// void keeps the hook from returning the services, since Vitest gives a hook's return value a
// meaning of its own.
beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

async function openList() {
  await page.viewport(400, 800)
  await openSignedIn(qx)
  // Opens the list through a link to the site, so the link handler and the redirect are exercised
  // too.
  await qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/user/index.php?id=${history}`)
}

/**
 * Returns the unfinished poll; the caller adds the matcher and awaits it.
 */
const rowCount = () =>
  expect.poll(() => document.querySelectorAll('ion-item .qx-user-avatar').length)

/** Does not scroll to the button: that loads the page, too, and a busy button ignores clicks. */
async function clickLoadMore() {
  const button = page.getByRole('button', { name: 'Load more' })
  await expect.element(button).toBeInTheDocument()
  const element = button.element() as HTMLElement
  // A click on the DOM element itself, because the locator's click would scroll to it first.
  element.click()
}

test('120 participants arrive in pages of 50 as the list is scrolled', async () => {
  await openList()
  // Each scroll to the end loads one more page: 50, 100, then the last 20.
  for (const shown of [50, 100]) {
    await rowCount().toBe(shown)
    await scrollToEnd()
  }
  await rowCount().toBe(120)
  expect(document.querySelector('.qx-load-more')).toBeNull()

  await page.getByRole('button', { name: 'Chen Wei' }).click()
  await expect.element(page.getByText('Roles: Student')).toBeVisible()
  // Loading the list also stores the people locally, without the screen waiting for it.
  expect(await qx.$qxUser.getUserFromLocal(216)).toMatchObject({ id: 216 })
})

test('a page that fails is reported, and can be loaded again', async () => {
  await openList()
  await rowCount().toBe(50)
  await practiceSite.fault({ on: 'get_enrolled_users', cut: true })
  await clickLoadMore()
  await page.getByRole('alertdialog').getByRole('button').click()
  // The fault would otherwise hit the second attempt as well.
  await practiceSite.clearFaults()
  await clickLoadMore()
  await rowCount().toBe(100)
})

test('an old site sends everybody at once, under other field names', async () => {
  await practiceSite.change({ settings: { functionsOff: ['core_enrol_get_enrolled_users'] } })
  await signIn(qx)
  const { participants, canLoadMore } = await qx.$qxaParticipants.getParticipants(history)
  expect([participants.length, canLoadMore]).toEqual([120, false])
  // The old function sends the picture as profileimgurl, so finding it here shows that it was
  // renamed.
  expect(participants.find(({ id }) => id === 9)?.profileimageurl).toContain('pluginfile')
})

test.each([
  ['a member', history, 'default', undefined, true],
  ['a course that refuses the list', 4, 'default', undefined, false],
  ['a guest', history, 'guest', undefined, false],
  ['a course that hides it', history, 'default', { participants: false }, false],
] as const)('the course option for %s', async (_, courseId, type, options, expected) => {
  await signIn(qx)
  const option = qx.$qxaParticipantsHandlers.coursesNavHandler()
  expect(await option.isEnabledForCourse(courseId, { type }, options)).toBe(expected)
})
