/*
 * Tests the ways to an activity's address: the button in the course row, the link on the
 * activity's own screen, and the module's contents on a site without records.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'

const app = setUpActivityTests()
const address = 'https://genes.example/browser?gene=INS&view=letters'

// The report is still sent once, and the course section stays on screen. Polling is needed because
// the click does not wait for the address to load or for the report.
test('the button of the row opens the browser, although the report of the view fails', async () => {
  const openInBrowser = vi.spyOn(app.qx.$qxUtil, 'openInBrowser').mockReturnValue()
  await practiceSite.fault({ on: 'mod_url_view_url', status: 500 })
  await app.qx.$qxNavigation.go('site.qx_course-section', { cid: 2, sectionid: 12 })
  await page.getByTitle('A gene, letter by letter').getByLabelText('Open in browser').click()
  await expect.poll(() => openInBrowser).toHaveBeenCalledWith(address)
  await expect.poll(() => practiceSite.requests('mod_url_view_url')).toHaveLength(1)
  expect(app.qx.$qxNavigation.current?.name).toBe('site.qx_course-section')
})

test('an address that the application can show opens there', async () => {
  await app.openActivity(228)
  await button('Open the link').click()
  await waitForState(app.qx, 'site.mod_book')
})

// With `hasRecords` false, the address shown comes from the first content, which `recordOf` copies
// into `externalurl`.
test('a site without records gives the address with the module', async () => {
  vi.spyOn(app.qx.$qxaModUrl, 'hasRecords').mockResolvedValue(false)
  await app.openActivity(123)
  await expect.element(shownText(address)).toBeVisible()
})
