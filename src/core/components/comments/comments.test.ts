/*
 * Drives the comment counts and the viewer in a browser against the practice site, then tests the
 * cache of `$qxComments` directly. Each test boots its own app and signs in; faults and changes
 * set on the practice site decide what the next uncached read returns.
 */
import { h } from 'vue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import '@/theme/theme.css'
import type { Services } from '@/kernel/services'
import { qxCoreEventSiteBack } from '@/core/events'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites } from '@/testing/signed-in'
import QxPage from '@/core/ui/page/QxPage.vue'
import { toArguments, type CommentArea } from './comments'
import QxComments from './ui/QxComments.vue'

const drawing: CommentArea = {
  contextLevel: 'module',
  instanceId: '115',
  component: 'assignsubmission_comments',
  itemId: 1,
  area: 'submission_comments',
}
let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
  await openSignedIn(qx)
})
afterEach(() => forgetSites(qx))

/** Opens a screen with the counts of these areas. */
async function openItems(...areas: CommentArea[]) {
  const counts = () => areas.map((area) => h(QxComments, area))
  const screen = { render: () => h(QxPage, { refresh: async () => {} }, counts) }
  // The app is new for each test, so this state name is added once per app.
  qx.$qxNavigation.states.add({
    name: 'site.items',
    path: '/items',
    screen: async () => ({ default: screen }),
  })
  await qx.$qxNavigation.go('site.items')
}

test('the count opens the comments, newest first, and an author leads to their profile', async () => {
  // The first area has comments, item 999 has none and shows 0, and instance 999 cannot be read,
  // so the three outcomes appear side by side.
  await openItems(drawing, { ...drawing, itemId: 999 }, { ...drawing, instanceId: 999 })
  await expect.element(page.getByText('Comments (0)')).toBeVisible()
  await expect.element(page.getByText('Comments cannot be retrieved')).toBeVisible()
  await page.getByRole('button', { name: /^Comments/ }).click()

  await expect.element(page.getByRole('article').first()).toHaveTextContent('Thank you!')
  await page.getByRole('article').nth(1).getByRole('link').first().click()
  await expect.element(page.getByRole('heading', { name: 'Amara Osei', level: 1 })).toBeVisible()
})

test('a count follows once the site answers again, and with each refresh', async () => {
  // Set before the screen opens, so that the very first read of the count fails.
  await practiceSite.fault({ on: 'get_comments', status: 503 })
  await openItems(drawing)
  await expect.element(page.getByText('Comments cannot be retrieved')).toBeVisible()
  await practiceSite.clearFaults()
  // Announces the site's return by hand; the count must read again without a tap on Refresh.
  qx.$qxEvents.trigger(qxCoreEventSiteBack, qx.$qxSite.getId()!)
  await expect.element(page.getByText('Comments (3)')).toBeVisible()

  // Null deletes comment 1, which takes the count from 3 to 2.
  await practiceSite.change({ comments: { 1: null } })
  await page.getByRole('button', { name: 'Refresh' }).click()
  await expect.element(page.getByText('Comments (2)')).toBeVisible()
})

const refused = { refuse: { errorcode: 'nopermissions', message: 'Not for you' } }
/**
 * A successful answer without `comments` makes `getComments` reject with no message, so the viewer
 * has to supply a text of its own.
 */
const withoutList = { status: 200, body: { warnings: [] } }

// The same refusal gives a general text for `assignsubmission_comments` but the site's own words
// for `mod_data`.
test.each([
  ['assignsubmission_comments', 'Comments cannot be retrieved', refused],
  ['mod_data', 'Not for you', refused],
  ['assignsubmission_comments', 'Error: get_comments', withoutList],
])('the viewer of %s reports "%s" for %j', async (component, message, fault) => {
  await practiceSite.fault({ on: 'get_comments', ...fault })
  await qx.$qxNavigation.go('site.qx_commentviewer', { ...drawing, component })
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(message)
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeInTheDocument()
})

test('comments are cached until their read or their instance is invalidated', async () => {
  const { $qxComments: comments } = qx
  const count = async () => (await comments.getComments(...toArguments(drawing))).length
  await count()
  await practiceSite.change({ comments: { 1: null } })
  // Still 3 although the site now has 2, because the answer comes from the cache.
  expect(await count()).toBe(3)
  // The read had no page and this call has page 0. Both give the same cache key, since a missing
  // page is written as 0.
  await comments.invalidateCommentsData(...toArguments({ ...drawing, page: 0 }))
  expect(await count()).toBe(2)
  await practiceSite.change({ comments: { 2: null } })
  // The number 115 matches the string '115' of the read, as both look alike in the key's prefix.
  await comments.invalidateCommentsByInstance('module', 115)
  expect(await count()).toBe(1)
})
