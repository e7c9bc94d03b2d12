/*
 * Tests the glossary in a running app against the practice site: browsing, searching, downloading,
 * and writing entries with and without a connection. The helpers act on the page and read the rows
 * from the document, while faults on the practice site hold, refuse or fail chosen requests.
 * Several tests depend on the moment at which a fault is set or the connection changes, so the
 * order of their steps is part of what they check. Rows and requests are mostly polled, because
 * the app updates them after the step that causes them.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { within } from '@/core/util/promises'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { answerFileChooser } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { editState, entryState } from './constants'
import { standardLists } from './lists'
import { add, entriesOnSite, moduleId } from './testing'

const app = setUpActivityTests()

const textsOf = (selector: string) =>
  [...document.querySelectorAll(selector)].map(({ textContent }) => textContent.trim())
const concepts = () => textsOf('.qxa-glossary-row')
const dividers = () => textsOf('.qxa-glossary-divider')
const field = (name: string) => page.getByRole('textbox', { name, exact: true }).visible()
const see = (text: string | RegExp) => expect.element(shownText(text).first()).toBeVisible()

/**
 * Waits for a full first page, 25 rows, so that a test does not act on a list that is still
 * loading.
 */
async function open() {
  await app.openActivity(moduleId)
  await expect.poll(concepts).toHaveLength(25)
}

async function pickMode(label: string) {
  await button('Browse entries').click()
  await page.getByRole('dialog').getByRole('button', { name: label }).click()
}

/**
 * Every poll presses "Load more" again if the button is there, then counts the rows. A list of 30
 * thus goes from 25 to 30, and a missing button does no harm.
 */
function loadMore(total: number) {
  const loaded = () => {
    document.querySelector<HTMLElement>('.qx-load-more button')?.click()
    return concepts()
  }
  return expect.poll(loaded).toHaveLength(total)
}

/**
 * Fills in the form without saving it, so that a test can still cut the connection or add to the
 * entry first.
 */
async function writeEntry(concept: string) {
  await button('Info').click()
  await shownText('Add a new entry').click()
  await field('Concept').fill(concept)
  await field('Definition').fill('A single cell.')
}

test('on a silent site, an entry can be written without the categories', async () => {
  await open()
  await practiceSite.fault({ on: 'mod_glossary_get_categories', hold: true })
  // `writeEntry` resolves with nothing, so `true` is put in its place to show that the form was
  // filled in within the limit, while the categories are still held back.
  const writing = writeEntry('Amoeba').then(() => true)
  expect(await within(waitLimit, writing)).toBe(true)
})

test('a downloaded glossary is read in every mode, page by page, after a restart offline', async () => {
  const module = await app.findModule(moduleId)
  await app.qx.$qxCoursePrefetchDelegate.prefetchModule(module, 2)
  app.goOffline()
  // The restart drops what the app holds in memory, so the lists below have to come from the
  // download.
  await app.restart()
  await open()
  await loadMore(30)
  // A letter that goes on across the page boundary would show up twice here if each page began a
  // section of its own.
  expect(dividers().join('')).toBe('ABCDEFGMNOPRSTV')
  await expect.element(button('Load more')).not.toBeInTheDocument()

  const modes = [
    // One more than there are entries, since "Osmosis" is in two categories.
    ['By category', 'Cover slip', 31, 4],
    ['Newest first', 'Plasmolysis', 30, 0],
    ['Recently updated', 'Nucleus', 30, 0],
    ['By author', expect.any(String), 30, 6],
  ] as const
  for (const [label, first, total, dividerCount] of modes) {
    await pickMode(label)
    // The former list was loaded to 30 rows or more, so a count of 25 shows that the new mode's
    // first page has replaced it.
    await expect.poll(concepts).toHaveLength(25)
    await loadMore(total)
    // `toEqual` accepts `expect.any(String)`, which the row for authors uses; `toBe` would compare
    // the matcher itself.
    expect(concepts()[0]).toEqual(first)
    expect(dividers()).toHaveLength(dividerCount)
  }

  await shownText('Chloroplast').click()
  await see('Counting chloroplasts.pdf')
  const picture = () => document.querySelector<HTMLImageElement>('img[alt^="A plant cell"]')
  // The natural width stays 0 until the picture has loaded, so an element with a broken source
  // does not pass.
  await expect.poll(() => picture()?.naturalWidth).toBeGreaterThan(0)
  expect(picture()?.src).not.toContain(practiceSite.url)

  // Replaced, so that no viewer opens and the test can read the file at the path that was passed.
  const openFile = vi.spyOn(app.qx.$qxUtil, 'openFile').mockResolvedValue()
  await button('Counting chloroplasts.pdf').click()
  await expect.poll(() => openFile).toHaveBeenCalled()
  expect(await app.qx.$qxFS.readFile(openFile.mock.calls[0][0])).toMatch(/^%PDF/)
})

test('a glossary is downloaded although the site refuses one of its lists', async () => {
  const module = await app.findModule(moduleId)
  const refuse = { errorcode: 'nopermissions', message: 'You may not do this.' }
  // Set before the download, which must still resolve; the list by letter then has to open
  // offline.
  await practiceSite.fault({ on: 'get_entries_by_date', refuse })
  await app.qx.$qxCoursePrefetchDelegate.prefetchModule(module, 2)
  app.goOffline()
  await app.restart()
  await open()
})

test('a search waits for two letters, and a late page of the former list is dropped', async () => {
  await open()
  await practiceSite.fault({ on: 'entries_by_letter', hold: true })
  // Leaves a page of the list by letter on its way while the mode changes.
  document.querySelector<HTMLElement>('.qx-load-more button')?.click()
  await pickMode('Search')
  await expect.poll(concepts).toEqual([])
  // Before a query is submitted there is nothing to read, so an empty list must not be reported as
  // a search without results.
  await expect.element(shownText('No entries were found.')).not.toBeInTheDocument()
  const search = async (query: string) => {
    await page.getByRole('searchbox').fill(query)
    await userEvent.keyboard('{Enter}')
  }
  await search('s')
  await search('starch')
  await expect.poll(concepts).toEqual(['Stain'])
  await practiceSite.clearFaults()
  // Asks for the same page as the held request, and then waits for a frame, to give the late
  // answer time to reach the list before the rows are checked again.
  await app.qx.$qxaModGlossary.getEntries(1, standardLists.letter_all, 25)
  await new Promise(requestAnimationFrame)
  expect(concepts()).toEqual(['Stain'])
  await search('nuclei')
  await expect.poll(concepts).toEqual(['Nucleus'])
  await search('zebra')
  await see('No entries were found.')
  // "starch", "nuclei" and "zebra" make three; the single letter "s" sent no request.
  expect(await practiceSite.requests('entries_by_search')).toHaveLength(3)
})

test('a mode that cannot be read does not show the former list', async () => {
  await open()
  // Fails one request, so that "Try again" succeeds.
  await practiceSite.fault({ on: 'entries_by_date', status: 502, times: 1 })
  await pickMode('Newest first')
  await button('OK').click()
  expect(concepts()).toEqual([])
  await button('Try again').click()
  await expect.poll(() => concepts()[0]).toBe('Plasmolysis')
})

test('a duplicate is refused and stays in the form; the corrected entry is confirmed and listed', async () => {
  await open()
  await writeEntry('Cell')
  await button('Save').click()
  await see('The glossary has this concept already.')
  await button('OK').click()
  // The definition is not written again: the form has kept it after the refusal. The angle
  // brackets show whether the concept is treated as text, not markup, in the form, the list and
  // the entry.
  await field('Concept').fill('a < b > c')
  await button('Save').click()
  await see('Success')
  await expect.poll(concepts).toContain('a < b > c')
  await shownText('a < b > c').click()
  await expect.poll(() => textsOf('.qxa-glossary-entry h2')).toEqual(['a < b > c'])
})

test('offline, a blank concept is refused, and a stray space hides no duplicate', async () => {
  await open()
  await writeEntry(' ')
  app.goOffline()
  await button('Save').click()
  await see('Fill in the concept and the definition.')
  await button('OK').click()
  // With its trailing space, "Cell " differs from the stored "Cell" as a string, but must count as
  // the same concept.
  await field('Concept').fill('Cell ')
  await button('Save').click()
  await see(/This concept already exists/)
})

test('a mode picked during the synchronisation shows what that then sends', async () => {
  await open()
  await writeEntry('Amoeba')
  app.goOffline()
  await button('Save').click()
  await see('Not sent')
  await app.restart()
  // Holds the sending before the connection returns, so that the synchronisation is still under
  // way when the mode is picked.
  await practiceSite.fault({ on: add, hold: true })
  app.goOnline()
  await app.openActivity(moduleId)
  await pickMode('Newest first')
  await see('Not sent')
  await practiceSite.clearFaults()
  // Once sent, the entry is the newest on the site, so it must head this list without another
  // choice of mode.
  await expect.poll(() => concepts()[0]).toBe('Amoeba')
  await expect.element(shownText('Not sent')).not.toBeInTheDocument()
})

test('a waiting entry is not sent while it is edited, and keeps its file and options', async () => {
  await open()
  await writeEntry('Amoeba')
  await button('Categories').click()
  await page.getByLabelText('What cells do').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await field('Other words for it').fill('amoebae')
  // Stands ready before the clicks below open the file chooser.
  void answerFileChooser(new File(['x'], 'sketch.txt'))
  await button('Add file').click()
  await shownText('File').click()
  await see('sketch.txt')
  app.goOffline()
  await button('Save').click()
  await see('Not sent')
  await expect.element(field('Concept')).not.toBeInTheDocument()

  await shownText('Amoeba').click()
  // The form has to be open before `sync` is called, since it is the editing that makes the
  // synchronisation refuse.
  await waitForState(app.qx, editState)
  await field('Concept').fill('Ameba')
  app.goOnline()
  const syncing = app.qx.$qxaModGlossarySync.sync({ instance: 1, userid: 3 })
  await expect(syncing).rejects.toMatch(/cannot be synchronized right now/)
  await button('Save').click()
  await expect.poll(concepts).toContain('Ameba')
  // The categories, the alias and the file were chosen before the entry was stored, and only the
  // concept was changed since, so they must have come through storage and the edit form.
  expect(await entriesOnSite('Ameba')).toMatchObject([
    { files: ['sketch.txt'], categories: [2], aliases: ['amoebae'] },
  ])
  // The list shows the entry before the save has ended.
  await expect.poll(() => app.qx.$qxaModGlossaryOffline.list()).toEqual([])
})

test('a waiting entry can be discarded', async () => {
  await open()
  await writeEntry('Amoeba')
  app.goOffline()
  await button('Save').click()
  await shownText('Amoeba').click()
  await button('Discard').click()
  await button('Delete').click()
  await expect.element(shownText('Amoeba')).not.toBeInTheDocument()
  // Checks the store as well as the list: an entry that was merely hidden would still be sent
  // later.
  expect(await app.qx.$qxaModGlossaryOffline.list()).toEqual([])
})

test('a link without a course opens its entry, and the view is reported', async () => {
  // Names just the entry, so the app has to find out the course by itself.
  const link = `${practiceSite.url}/mod/glossary/showentry.php?eid=30`
  await app.qx.$qxContentLinksHelper.handleLink(link)
  await waitForState(app.qx, entryState)
  await see('This entry is waiting for approval.')
  await see(/^Maya/)
  await expect.poll(() => practiceSite.requests('mod_glossary_view_entry')).toHaveLength(1)
})
