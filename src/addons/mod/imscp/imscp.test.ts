/*
 * Opens a content package in a browser and follows its pages, its requests and its behaviour
 * offline. The tests compare frame elements by identity, because a frame that is replaced loads
 * its page anew and loses the reader's place.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'

const packageId = 137
const app = setUpActivityTests()

test('a package opens at its first page, without its manifest, and a refresh keeps the item', async () => {
  await app.openActivity(packageId)
  await expect.element(page.getByTitle('Food webs')).toBeVisible()
  await expect.element(button('Previous')).not.toBeInTheDocument()
  await expect.poll(() => practiceSite.requests('mod_imscp_view_imscp')).toHaveLength(1)
  expect(await practiceSite.requests('imsmanifest')).toEqual([])

  await button('Next').click()
  const frame = page.getByTitle('Who eats whom')
  await expect.element(frame).toBeVisible()
  const before = frame.element()
  const reads = async () => (await practiceSite.requests('core_course_get_contents')).length
  const readBefore = await reads()
  // Makes the screen load the course contents again on its own. That must leave the frame alone,
  // unlike the refresh that the user asks for below.
  await app.qx.$qxSite.noteChange('qxaModImscp')
  await expect.poll(reads).toBeGreaterThan(readBefore)
  await button('Info').click()
  // The entry ignores clicks until the load has ended.
  await expect.poll(() => button('Refresh').element().querySelector('ion-spinner')).toBeNull()
  expect(frame.element()).toBe(before)
  await button('Refresh').click()
  await expect.poll(() => frame.element()).not.toBe(before)
})

test('a package whose first page is missing opens with the others', async () => {
  const structure = JSON.stringify([
    { title: 'Cover', href: 'cover.html', level: 0 },
    { title: 'Food webs', href: 'web.html', level: 0 },
  ])
  // The table of contents lists 'cover.html', but the package has no such file. The screen must
  // still open and let the reader go on.
  await practiceSite.change({ modules: { [packageId]: { structure } } })
  await app.openActivity(packageId)
  await button('Next').click()
  await expect.element(page.getByTitle('Food webs')).toBeVisible()
})

test('before a download its pages come from the site, and offline it cannot open', async () => {
  const module = await app.findModule(packageId)
  // The link's own query and anchor have to survive: '?page=2' is joined to the token's query with
  // '&', and '#end' stays last.
  const address = await app.qx.$qxaModImscp.getFileSrc(module, 'web.html?page=2#end')
  expect(address).toMatch(/^http.*\/web\.html\?.*token=.*&page=2#end$/)
  // Nothing was downloaded before, so there is no copy to fall back on.
  app.goOffline()
  await app.openActivity(packageId)
  await expect.element(shownText('The content package could not be opened.')).toBeVisible()
})
