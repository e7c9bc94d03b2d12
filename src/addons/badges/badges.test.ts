/*
 * Runs the badge service, its links and its screens against the practice site. The tests change
 * the site's data or settings before signing in, then follow links as a user would. Between tests
 * the services are booted anew and the accounts forgotten, so no test finds another's session.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'

const maya = 3
let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await page.viewport(400, 800)
})
afterEach(() => forgetSites(qx))

const follow = (path: string) => qx.$qxContentLinksHelper.handleLink(practiceSite.url + path)

/**
 * Looks the hash up through the service for the current site, so it has to run after the sign-in.
 */
async function pathOf(name: string) {
  const badges = await qx.$qxaBadges.getUserBadges(0, maya)
  return `/badges/badge.php?hash=${badges.find((badge) => badge.name === name)?.uniquehash}`
}

test('a link opens the own badges, and a refresh brings a new one', async () => {
  // Takes this badge away first, so that it can only appear through the later change and the
  // refresh.
  await practiceSite.change({ badges: { 2: { issued: { [maya]: null } } } })
  await openSignedIn(qx)
  await follow('/badges/mybadges.php')
  await expect.element(shownText('Helping hand')).toBeVisible()
  expect(shownText('Microscope licence').query()).toBeNull()

  await practiceSite.change({ badges: { 2: { issued: { [maya]: 1_700_000_000 } } } })
  await button('Refresh').click()
  await shownText('Microscope licence').click()
  for (const text of ['Amara Osei', 'Introduction to Biology', 'Expiry date']) {
    await expect.element(shownText(text)).toBeVisible()
  }
})

test('a site that disables the profile entry still opens the link of one badge', async () => {
  const config = { tool_mobile_disabledfeatures: '$qxUserDelegate_qxaBadges' }
  await practiceSite.change({ settings: { config } })
  await openSignedIn(qx)
  // The disabled feature is the one that the handler of this link names. The handler for a single
  // badge does not name it and still works.
  expect(await follow('/badges/mybadges.php')).toBe(false)
  await follow(await pathOf('Helping hand'))
  await expect.element(shownText('The college office')).toBeVisible()
  await expect.element(shownText('Badge expiry')).toBeVisible()
  // The anchors demand a text that is exactly one of the two labels, so a longer text containing
  // "Course" does not count.
  expect(shownText(/^(Expiry date|Course)$/).query()).toBeNull()
})

test('a site that does not report the feature has no badges', async () => {
  await practiceSite.change({ settings: { advancedfeatures: { enablebadges: null } } })
  await signIn(qx)
  expect(await qx.$qxaBadges.isPluginEnabled()).toBe(false)
})
