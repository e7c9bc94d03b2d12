/*
 * Checks the site home in a browser against a practice site: which items a setting gives, on which
 * screen the app starts, and what failures and links do. Each test boots its own services into
 * `qx`, and the sites are forgotten afterwards. Settings that affect the start are changed before
 * signing in.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { qxCoreEventSessionRenewed } from '@/core/events'
import { promiseWorks, within } from '@/core/util/promises'
import { bootForTest } from '@/testing/boot'
import { waitLimit } from '@/testing/limits'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText, waitForState } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import { parseItems } from './layout'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
})
afterEach(() => forgetSites(qx))

const configure = (config: Record<string, string>) => practiceSite.change({ settings: { config } })

/**
 * Reads in document order, so comparing with a list also checks the order of the items.
 */
const itemTexts = () =>
  [...document.querySelectorAll<HTMLElement>('[class*="qxa-frontpage-item-"]')].map((item) =>
    item.innerText.trim(),
  )

// Both 2 and 4 stand for `categories`, which is listed once. The space in "7, 0" does not matter
// to `parseInt`, and the order is kept. 1 and 3 have no item, while "x" and the empty last entry
// become NaN and have none either.
test.each([
  ['2,4,5', ['categories', 'enrolled-course-list']],
  ['7, 0', ['course-search', 'news']],
  ['1,3,x,', []],
])('the setting "%s" lists %j', (setting, items) => {
  expect(parseItems(setting)).toEqual(items)
})

// With home page 0 the site home comes first, with 1 the overview. Where the preferred screen is
// off, the start moves on, at last to the user's profile. `menu` names the one course entry
// expected in the side menu; it is absent where both are switched off.
test.each([
  { homepage: 0, off: [], state: 'site.frontpage', menu: 'qxaMyOverview' },
  { homepage: 0, off: ['qxaFrontpage'], state: 'site.myoverview', menu: 'qxaMyOverview' },
  { homepage: 1, off: [], state: 'site.myoverview', menu: 'qxaMyOverview' },
  { homepage: 1, off: ['qxaMyOverview'], state: 'site.qx_courses', menu: 'qxCourses' },
  { homepage: 1, off: ['qxaMyOverview', 'qxCourses'], state: 'site.frontpage' },
  {
    homepage: 1,
    off: ['qxaMyOverview', 'qxCourses', 'qxaFrontpage'],
    state: 'site.qx_user-profile',
  },
])('home page $homepage without $off starts at $state', async ({ homepage, off, state, menu }) => {
  await practiceSite.change({ users: { 3: { homepage } } })
  const disabled = off.map((name) => `$qxSideMenuDelegate_${name}`)
  await configure({ tool_mobile_disabledfeatures: disabled.join(',') })
  await openSignedIn(qx)
  await waitForState(qx, state)

  const { $qxSideMenuDelegate: entries } = qx
  // Without this wait, an entry that has not been loaded yet would look like one that is left out.
  await vi.waitFor(() => expect(entries.isLoaded).toBe(true))
  expect(['qxaMyOverview', 'qxCourses'].filter((key) => entries.has(key))).toEqual(
    menu ? [menu] : [],
  )
})

test('a site home without sections or items is not the initial page', async () => {
  await configure({ frontpageloggedin: '' })
  // With the setting above empty, `isFrontpageAvailable` has to read the sections. The section
  // given here has no summary, so home page 0 does not lead to the site home.
  await practiceSite.change({
    users: { 3: { homepage: 0 } },
    courses: { 1: { sections: [{ id: 3, name: '', summary: '' }] } },
  })
  await openSignedIn(qx)
  await waitForState(qx, 'site.myoverview')
})

test('a silent site keeps its site home', async () => {
  await configure({ frontpageloggedin: '' })
  // Opens no screen: its held requests could take all connections, also that of `clearFaults`.
  await signIn(qx)
  // Reads the sections once while the site still answers. The cache is then invalidated and all
  // requests are held, so the result below can only come from what this call has left behind.
  await qx.$qxaFrontpage.isFrontpageAvailable()
  await qx.$qxSite.invalidateWsCache()
  await practiceSite.fault({ hold: true })
  // The method resolves with nothing, so `promiseWorks` turns its outcome into a boolean to
  // compare.
  const isAvailable = promiseWorks(qx.$qxaFrontpage.isFrontpageAvailable())
  expect(await within(waitLimit, isAvailable)).toBe(true)
  await practiceSite.clearFaults()
})

test('items follow the setting, and stay while the sections cannot be read', async () => {
  await configure({
    frontpageloggedin: '6,7,0,5',
    tool_mobile_disabledfeatures: '$qxCoursesDelegate_search',
  })
  await practiceSite.fault({ on: 'core_course_get_contents', status: 500 })
  await openSignedIn(qx, 'site.frontpage')
  // Of 6, 7, 0 and 5, the 7 is the course search, which is switched off above. The other three
  // stay in the order of the setting, although reading the sections fails.
  await expect.poll(itemTexts).toEqual(['Available courses', 'College news', 'My courses'])
  await expect.element(page.getByRole('alertdialog')).toBeVisible()

  await practiceSite.clearFaults()
  // No refresh is pressed here: the event alone has to make the screen read the sections again.
  qx.$qxEvents.trigger(qxCoreEventSessionRenewed, qx.$qxSite.getId()!)
  await expect.element(shownText('Opening hours')).toBeVisible()
})

test('without a topic section the main menu is still shown', async () => {
  await configure({ numsections: '0' })
  await openSignedIn(qx, 'site.frontpage')
  await expect.element(shownText('College news')).toBeVisible()
  await expect.element(shownText('Opening hours')).not.toBeInTheDocument()
})

test('a link opens a module of the site home once, not again at a refresh', async () => {
  const opened = vi.fn()
  // Counts the navigations themselves, so a second opening is noticed whatever the screen shows
  // afterwards.
  qx.$qxNavigation.on('start', ({ state }) => state === 'site.mod_page' && opened())
  await openSignedIn(qx)
  await qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/page/view.php?id=2`)
  await expect.element(shownText(/The library is open/)).toBeVisible()
  await qx.$qxNavigation.back()
  // Seeing the new name proves that the refresh has come through. Without it, the count could be
  // checked before a second opening had a chance to happen.
  await practiceSite.change({ modules: { 2: { name: 'New hours' } } })
  await button('Refresh').click()
  await expect.element(shownText('New hours')).toBeVisible()
  expect(opened).toHaveBeenCalledOnce()
})

test('a link to a module of a site home that is switched off leads nowhere', async () => {
  await configure({ tool_mobile_disabledfeatures: '$qxSideMenuDelegate_qxaFrontpage' })
  await openSignedIn(qx)
  // Set up after signing in, so that the navigation of the start itself is not counted.
  const go = vi.spyOn(qx.$qxNavigation, 'go')
  await qx.$qxCourseHelper.navigateToModule(2)
  expect(go).not.toHaveBeenCalled()
})
