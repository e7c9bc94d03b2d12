/*
 * Tests the wiki's synchronisation against a practice site. Most tests put pages into the offline
 * store, directly or through a save that fails, then start a sync and compare what is left on the
 * device with what the site has stored. Injected faults refuse a request, answer it with an error
 * status, or let it through and lose its answer, the case in which a page is on the site and still
 * waiting. The last tests turn to title checks, downloads and link handlers.
 */
import { expect, test, vi } from 'vitest'
import { promiseWorks } from '@/core/util/promises'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { qxaModWikiSubwikiAutomSyncedEvent, toItem } from './sync'
import { diary, modules, notebook, pages, pagesOnSite } from '../testing'

const app = setUpActivityTests()

const newPage = 'mod_wiki_new_page'
const waiting = async () => (await app.qx.$qxaModWikiOffline.pages.list()).map(({ title }) => title)

/**
 * Writes to the offline store directly, so nothing is sent and no title is checked until a test
 * starts a sync.
 */
async function store(titles: string[], ids = diary) {
  for (const title of titles) await app.qx.$qxaModWikiOffline.saveNewPage(title, '<p>A</p>', ids)
}

async function loseAnswerOfNewts() {
  // A save that has to read the list of titles meanwhile may find its own page there.
  await app.qx.$qxaModWiki.isTitleUsed(diary, 'Newts')
  // The site creates the page, but its answer never arrives, so `newPage` resolves with false and
  // the text 'One' keeps waiting. Without `times` the fault would also hit later attempts, which
  // is why it is cleared below.
  await practiceSite.fault({ on: newPage, lose: true })
  expect(await app.qx.$qxaModWikiSync.newPage('Newts', '<p>One</p>', diary)).toBe(false)
  await practiceSite.clearFaults()
}

test('the periodic task sends pages, gives up refused ones, and reports both', async () => {
  const listener = vi.fn()
  app.qx.$qxEvents.on(qxaModWikiSubwikiAutomSyncedEvent, listener)
  await store(['Newts', 'Reeds'])
  const refuse = { errorcode: 'no', message: 'Not for you.' }
  // Just the first request is refused. Both pages have subwikiid 1, so `lane` puts them in no
  // order and either may be the refused one.
  await practiceSite.fault({ on: newPage, refuse, times: 1 })
  await app.qx.$qxaModWikiSync.syncAll()
  const [created] = [...(await pagesOnSite('Newts')), ...(await pagesOnSite('Reeds'))]
  // Whichever title reached the site decides which one to expect in the warning.
  const refused = created.title === 'Newts' ? 'Reeds' : 'Newts'
  const warning = `Offline data of wiki page '${refused}' has been deleted. Not for you.`
  // The entry in `warnings` also quotes the lost text, “A” from '<p>A</p>', while `discarded`
  // holds exactly what the `warning` callback returned.
  expect(listener).toHaveBeenCalledExactlyOnceWith({
    ...diary,
    siteid: app.qx.$qxSite.getId(),
    created: [{ pageid: created.id, title: created.title }],
    discarded: [{ title: refused, warning }],
    warnings: [`${warning} “A”`],
  })
  expect(await waiting()).toEqual([])
})

test('a page that was sent in the background shows offline', async () => {
  const { $qxaModWiki: wikis, $qxaModWikiSync: sync } = app.qx
  // Reads the list before the page exists, so that finding 'Newts' offline later proves that the
  // sync has read it again.
  await wikis.getSubwikiPages(diary)
  await store(['Newts'])
  await sync.syncAll()
  app.goOffline()
  const page = (await wikis.getSubwikiPages(diary)).find(({ title }) => title === 'Newts')
  // No synchronisation waits until the text is read back.
  const read = () => wikis.getPageContents(page?.id ?? 0)
  await expect.poll(read).toMatchObject({ cachedcontent: '<p>A</p>' })
})

test("a page without its wiki's id is sent by the periodic task", async () => {
  // With wikiid 0 the item's `instance` is 0 as well. The subwiki's own id, 1, must be enough to
  // create the page.
  await store(['Newts'], { ...diary, wikiid: 0 })
  await app.qx.$qxaModWikiSync.syncAll()
  expect(await pagesOnSite('Newts')).toHaveLength(1)
})

test('a run in which one page fails still reports the others and expires the page list', async () => {
  const { $qxaModWiki: wikis, $qxaModWikiSync: sync } = app.qx
  const before = await wikis.getSubwikiPages(diary)
  await store(['Newts', 'Reeds'])
  await practiceSite.fault({ on: newPage, status: 502, times: 1 })
  const listener = vi.fn()
  app.qx.$qxEvents.on(qxaModWikiSubwikiAutomSyncedEvent, listener)
  expect(await promiseWorks(sync.syncAll())).toBe(false)
  expect(await waiting()).toHaveLength(1)
  // `work` hands over its outcomes object before it sends anything, so the page that got through
  // is announced although the run rejects.
  expect(listener.mock.calls).toMatchObject([[{ created: [{ pageid: expect.any(Number) }] }]])
  expect(await wikis.getSubwikiPages(diary)).toHaveLength(before.length + 1)
})

test('the pages of a subwiki that does not exist yet go one after the other', async () => {
  const { $qxaModWikiSync: sync } = app.qx
  await store(['My notes', 'Slides'], notebook)
  await practiceSite.fault({ on: newPage, status: 502, times: 1 })
  await expect(sync.sync(toItem(notebook))).rejects.toBeDefined()
  // Both pages have subwikiid 0 and share a lane, so the failure of the first keeps the second
  // from being sent. In parallel, the second would have met no fault and only one page would wait.
  expect(await waiting()).toHaveLength(2)
  expect((await sync.sync(toItem(notebook))).created).toHaveLength(2)
})

test('a page whose answer was lost is neither doubled nor reported as discarded', async () => {
  const { $qxaModWikiSync: sync } = app.qx
  await loseAnswerOfNewts()
  expect(await sync.sync(toItem(diary))).toMatchObject({ updated: true, warnings: [] })
  expect(await pagesOnSite('Newts')).toHaveLength(1)
  expect(await waiting()).toEqual([])
})

test('a page whose answer was lost is recognised, although the site has cleaned its markup and its title', async () => {
  const { $qxaModWiki: wikis, $qxaModWikiSync: sync } = app.qx
  // As in `loseAnswerOfNewts`.
  await wikis.isTitleUsed(diary, 'Newts <rare>')
  await practiceSite.fault({ on: newPage, lose: true, times: 1 })
  await sync.newPage('Newts <rare>', '<p onclick="a()">One &amp; two</p>', diary)
  const [{ id }] = await pagesOnSite('Newts <rare>')
  // What a site may make of the page: '<rare>' is dropped from the title as if it were a tag, the
  // `onclick` is gone, `&amp;` has become `&` and a line break is added. The words are still 'One
  // & two' on both sides, which is what `isSamePage` compares.
  const cleaned = { title: 'Newts', content: '<p>One & two</p>\n' }
  await practiceSite.change({ subwikis: { 1: { pages: { [id]: cleaned } } } })
  expect(await sync.sync(toItem(diary))).toMatchObject({ updated: true, warnings: [] })
  expect([await waiting(), await pagesOnSite('Newts')]).toMatchObject([[], [cleaned]])
  // A single request means that the page was found on the site, not sent again and refused.
  expect(await practiceSite.requests(newPage)).toHaveLength(1)
})

test('a page whose answer was lost, and to which others have added, is recognised but not replaced', async () => {
  const { $qxaModWikiSync: sync } = app.qx
  await store(['Newts'])
  await loseAnswerOfNewts()
  const [{ id, content }] = await pagesOnSite('Newts')
  // Others have written above and below the sent text. The page as a whole is no longer the same,
  // but it still has every line of 'One'.
  const extended = { content: `<p>Plan</p>${content}<p>Two</p>` }
  await practiceSite.change({ subwikis: { 1: { pages: { [id]: extended } } } })
  // The waiting text becomes 'A', while the text that was sent is 'One'. Recognising the page now
  // would send 'A' as an edit and wipe out 'Plan' and 'Two', so the sync has to fail.
  await store(['Newts'])
  await expect(sync.sync(toItem(diary))).rejects.toBeDefined()
  // With 'One' waiting again, the sent version is also the latest. `hasLines` then accepts the
  // page, nothing is left to edit, and the additions stay.
  await app.qx.$qxaModWikiOffline.saveNewPage('Newts', '<p>One</p>', diary)
  expect(await sync.sync(toItem(diary))).toMatchObject({ updated: true })
  expect([await waiting(), await pagesOnSite('Newts')]).toMatchObject([[], [extended]])
})

test.each(['online', 'offline'])(
  'a page whose answer was lost keeps what is changed %s afterwards',
  async (mode) => {
    const { $qxaModWiki: wikis, $qxaModWikiSync: sync } = app.qx
    await loseAnswerOfNewts()
    // Puts the page's own title into the known list. A later save must not be refused for it,
    // which `newPage` ensures by skipping the title check while a copy waits.
    await wikis.getSubwikiPages(diary, { cache: 'never' })
    if (mode === 'offline') {
      app.goOffline()
      // Leaves 'Two' as a version that was never sent, between 'One' on the site and 'Three'
      // below.
      await sync.newPage('Newts', '<p>Two</p>', diary)
    }
    await sync.newPage('Newts', '<p>Three</p>', diary)
    app.goOnline()
    expect((await sync.sync(toItem(diary))).warnings).toEqual([])
    const onSite = await pagesOnSite('Newts')
    expect(onSite).toMatchObject([{ content: '<p>Three</p>' }])
    expect((await wikis.getPageContents(onSite[0].id)).cachedcontent).toBe('<p>Three</p>')
    expect(await waiting()).toEqual([])
  },
)

test('a page whose answer was lost goes on waiting while somebody else has its edit lock', async () => {
  await loseAnswerOfNewts()
  const [{ id }] = await pagesOnSite('Newts')
  const lock = { userid: 5, until: Date.now() }
  await practiceSite.change({ subwikis: { 1: { pages: { [id]: { lock } } } } })
  // The page cannot be read for editing under a foreign lock, so nobody can tell yet whether it is
  // one's own. `waitIfRefused` makes this a reason to try later, not to discard the page.
  await expect(app.qx.$qxaModWikiSync.sync(toItem(diary))).rejects.toThrow('is editing')
  expect(await waiting()).toEqual(['Newts'])
})

test("somebody else's page of the same title leaves one's own waiting for another title", async () => {
  const { $qxaModWikiSync: sync } = app.qx
  await practiceSite.fault({ on: newPage, status: 502 })
  await sync.newPage('Newts', '<p>Mine</p>', diary)
  await practiceSite.clearFaults()
  // The title now matches but the content does not, so `#findSent` does not take the page for the
  // one that was sent.
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.frogs]: { title: 'Newts' } } } } })
  await expect(sync.sync(toItem(diary))).rejects.toThrow('This page already exists.')
  expect(await sync.getSyncWarnings(sync.warningsIdOf(toItem(diary)))).toEqual([
    expect.stringContaining('give it another title'),
  ])
  expect(await waiting()).toEqual(['Newts'])
  // The title in `shown` names the copy that this save replaces. Without it, 'Newts' would go on
  // waiting beside the new page.
  await sync.newPage('My newts', '<p>Mine</p>', diary, { title: 'Newts' })
  expect([await waiting(), await pagesOnSite('My newts')]).toMatchObject([[], [{}]])
})

test('a used title is refused offline too, and a refusal keeps the waiting copy', async () => {
  const { $qxaModWiki: wikis, $qxaModWikiSync: sync } = app.qx
  // Reads the wiki's titles while the site can be reached, since the offline check depends on what
  // the device already knows.
  await wikis.getWikiPageList(await wikis.getWiki(2, 1, 'id'))
  app.goOffline()
  // This refusal comes from `translateAndReject` and is plain text, hence `toMatch`. The one below
  // is an error from the site, because a waiting copy turns the device's own check off.
  await expect(sync.newPage('Frogs', 'B', diary)).rejects.toMatch('title already exists')
  expect(await waiting()).toEqual([])
  app.goOnline()
  await store(['Frogs'])
  await expect(sync.newPage('Frogs', 'B', diary)).rejects.toThrow('This page already exists.')
  expect(await waiting()).toEqual(['Frogs'])
})

test('a title that the site escapes is known as it was typed', async () => {
  const { $qxaModWiki: wikis } = app.qx
  const renamed = { title: 'Frogs &amp; toads' }
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.frogs]: renamed } } } })
  await wikis.getWikiPageList(await wikis.getWiki(2, 1, 'id'))
  expect(await wikis.isTitleUsed(diary, 'Frogs & toads')).toBe(true)
})

test.each(['mod_wiki_get_subwiki_pages', 'mod_wiki_get_subwiki_files'])(
  'a download fails when %s does',
  async (on) => {
    const downloads = app.qx.$qxCoursePrefetchDelegate
    const module = await app.findModule(modules.diary)
    await practiceSite.fault({ on, status: 502 })
    expect(await downloads.getModuleDownloadSize(module, 2)).toMatchObject({ total: false })
    await expect(downloads.prefetchModule(module, 2)).rejects.toBeDefined()
    expect(await downloads.getModuleStatus(module, 2)).toBe('notdownloaded')
  },
)

test('a second download reads only the changed pages', async () => {
  const { $qxCoursePrefetchDelegate: downloads, $qxaModWiki: wikis } = app.qx
  const module = await app.findModule(modules.diary)
  await downloads.prefetchModule(module, 2)
  await wikis.editPage(pages.frogs, '<p>Gone</p>')
  await wikis.invalidateContent(module.id, 2)
  await downloads.prefetchModule(module, 2)
  // Five pages are read by the first download and only the edited one by the second.
  expect(await practiceSite.requests('mod_wiki_get_page_contents')).toHaveLength(5 + 1)
  app.goOffline()
  expect((await wikis.getPageContents(pages.frogs)).cachedcontent).toBe('<p>Gone</p>')
})

// The last two rows differ in `option` alone, so that value decides whether a map link is handled.
test.each([
  ['view.php?pageid=12', 1],
  ['view.php?id=133&pageid=12', 1],
  ['map.php?pageid=12&option=5', 1],
  ['map.php?pageid=12&option=2', 0],
])('%s has %i handlers', async (path, count) => {
  const url = `${practiceSite.url}/mod/wiki/${path}`
  expect(await app.qx.$qxContentLinksDelegate.getActionsFor(url)).toHaveLength(count)
})
