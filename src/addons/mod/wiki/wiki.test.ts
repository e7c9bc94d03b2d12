/*
 * Drives the wiki's screens in a browser against a practice site. Tests open a page through the
 * activity, a link or direct navigation, often change the site's state or inject a fault behind
 * the app's back, and then act through buttons and fields. They check both what the user sees and
 * what the site has stored. Where a save should stay on one screen, the current navigation entry
 * is kept beforehand and compared afterwards.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { editState, pageState } from './constants'
import { toItem } from './sync/sync'
import {
  chooseFromMenu,
  diary,
  field,
  heading,
  link,
  modules,
  notebook,
  pages,
  pagesOnSite,
  save,
  tab,
} from './testing'

const app = setUpActivityTests()

const waitingNotice = 'This page has offline data to be synchronized.'
const see = (text: string | RegExp) => expect.element(shownText(text)).toBeVisible()
const seeTitle = (title: string) => expect.element(heading(title)).toBeVisible()
const countRequests = async (name: string) => (await practiceSite.requests(name)).length
const follow = (path: string) =>
  app.qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/wiki/${path}`)

async function openDiary() {
  await app.openActivity(modules.diary)
  await seeTitle('Our pond')
}

/**
 * Waits until the editor has loaded the text. A change made to the site before that would become
 * the editor's starting version and not count as somebody else's save.
 */
async function editDiary() {
  await openDiary()
  await chooseFromMenu('Edit')
  await expect.element(field('Content')).toHaveTextContent(/The water is/)
}

test('links and the map open further screens, and home goes back over all of them', async () => {
  await openDiary()
  await expect.poll(() => countRequests('mod_wiki_view_page')).toBe(1)
  const home = app.qx.$qxNavigation.current
  await link('Frogs').click()
  await seeTitle('Frogs')
  await tab('Map').click()
  await button('Frogs').click()
  await see(/14 clumps/)
  await tab('Map').click()
  await button('Water boatmen').click()
  await see(/hind legs/)
  await button("Back to the wiki's home").click()
  // The very entry from the start has to be current again. A fresh screen with the same page would
  // not pass.
  await expect.poll(() => app.qx.$qxNavigation.current).toBe(home)
  expect(await countRequests('mod_wiki_view_wiki')).toBe(0)
})

test('a link to an editor opens it also while no account is open', async () => {
  // From here on no account is open, so following the link has to open one before the editor can
  // appear.
  await app.qx.$qxLoginHelper.logoutToSites()
  expect(await follow('create.php?swid=1&title=Newts')).toBe(true)
  await waitForState(app.qx, editState)
})

test("another group's pages can be read but not edited", async () => {
  await app.openActivity(modules.reports)
  // The user's own group shows edit links. This gives the check at the end its meaning, as the
  // links would otherwise be missing everywhere.
  await expect.element(link('[edit]').first()).toBeVisible()
  await button('Choose a group or user').click()
  await expect.element(button('All participants')).toBeDisabled()
  await button('Meadow team').click()
  // The other group's text has to be there first, or the missing edit links might only mean that
  // the page is still loading.
  await see(/bumblebees/)
  await expect.element(link('[edit]')).not.toBeInTheDocument()
})

test('a student without a group finds no pages, and no error', async () => {
  // An empty list with status 200 is a valid answer, so the screen must explain itself without an
  // error dialog.
  const body = { subwikis: [], warnings: [] }
  await practiceSite.fault({ on: 'mod_wiki_get_subwikis', status: 200, body })
  await app.openActivity(modules.notebook)
  await see('This wiki has no content yet.')
  await expect.element(button('OK')).not.toBeInTheDocument()
  await expect.element(button('Create page')).not.toBeInTheDocument()
})

test('the subwiki of all participants opens although it does not exist yet', async () => {
  const ids = { subwikiid: 0, wikiid: 2, userid: 0, groupid: 0 }
  await app.qx.$qxNavigation.go(pageState, { ...ids, courseid: 2 })
  await see('All participants')
  await see('This page has no content.')
})

test('the first page of a wiki for all participants can be written', async () => {
  // Moves subwiki 1 to another wiki, which leaves the diary without a subwiki and without a first
  // page.
  await practiceSite.change({ subwikis: { 1: { wikiid: 99 } } })
  await app.openActivity(modules.diary)
  await button('Create page').click()
  await save('Ice at the edge')
  await waitForState(app.qx, pageState)
  await see('Ice at the edge')
})

test('the first page creates the subwiki of its user', async () => {
  await app.openActivity(modules.notebook)
  await see('This page has no content.')
  // With no page to show, it is the wiki itself that is reported as viewed. In the diary, which
  // has a first page, this count stays 0.
  await expect.poll(() => countRequests('mod_wiki_view_wiki')).toBe(1)
  const screen = app.qx.$qxNavigation.current
  await button('Create page').click()
  await save('Onion skin')
  await waitForState(app.qx, pageState)
  await see('Onion skin')
  // The new page takes the place of the empty one in the same navigation entry, so going back does
  // not lead to an outdated empty screen.
  expect(app.qx.$qxNavigation.current).toBe(screen)
  await button('Choose a group or user').click()
  await button('Oliver Grant').click()
  await see(/Iodine/)
})

test("a classmate's first page opens their notebook to others, and one's own stays the default", async () => {
  const choose = async (name: string) => {
    await button('Choose a group or user').click()
    await button(name).click()
  }
  await app.openActivity(modules.notebook)
  await choose('Oliver Grant')
  await see(/Iodine/)
  const { subwikis } = await practiceSite.state()
  const theirs = { id: 99, title: 'My notes', content: 'Moss', version: 1, timemodified: 1 }
  const created = { id: 9, wikiid: notebook.wikiid, groupid: 1, userid: 7, pages: [theirs] }
  // The existing subwikis are passed along with the new one, because the notebook seen above has
  // to remain.
  await practiceSite.change({ subwikis: [...subwikis, created] })
  // Both first pages are called 'My notes' and the classmate's came first, so only the texts
  // 'Moss' and 'Onion skin' tell whose notebook is open.
  await app.qx.$qxaModWiki.newPageOnline('My notes', 'Onion skin', notebook)
  await choose('Tomás Rivera')
  await see('Moss')
  await app.openActivity(modules.notebook)
  await see('Onion skin')
})

test.each([
  ['edited', modules.diary, 'Edit', true],
  ['written offline', modules.notebook, 'Create page', false],
])('a first page that is %s stays one screen', async (_case, moduleId, entry, isOnline) => {
  const { $qxNavigation: navigation } = app.qx
  await app.openActivity(moduleId)
  await expect.element(tab('Map')).toBeVisible()
  const screen = navigation.current
  if (!isOnline) app.goOffline()
  await chooseFromMenu(entry)
  await save('Onion skin')
  // This can pass before the editor has even closed and opened something else, so the entry is
  // compared once more after the new text is visible.
  await expect.poll(() => navigation.current).toBe(screen)
  await expect.element(page.getByRole('article')).toHaveTextContent('Onion skin')
  expect(navigation.current).toBe(screen)
})

test('a section is edited under a lock that is renewed and tells of a newer version', async () => {
  await openDiary()
  const timers = vi.spyOn(app.qx.$qxClock, 'after')
  // Picks the timers of 30 seconds, which are those that renew the lock. Other delays on the same
  // clock are left out.
  const renewals = () => timers.mock.calls.filter(([delay]) => delay === 30000)
  await link('[edit]').first().click()
  // The pattern is anchored at both ends, so the field must hold this one section and nothing of
  // the rest of the page.
  await expect.element(field('Content')).toHaveTextContent(/^The water is 11 °C.*hatched\.$/)
  const [{ content: source }] = await pagesOnSite('Our pond')
  // Writes the version into the text as well: version 2 says '2 °C' where the page had '11 °C'.
  const saveElsewhere = (version: number) => {
    const theirs = { version, content: source.replace('11 °C', `${version} °C`) }
    return practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: theirs } } } })
  }
  await saveElsewhere(2)
  // Calls the first timer's function at once instead of waiting for it. Each renewal sets the next
  // timer, so two are on record afterwards.
  renewals()[0][1]()
  await see(/Somebody else has saved this page/)
  expect(renewals()).toHaveLength(2)
  await saveElsewhere(3)
  renewals()[1][1]()
  // Lets the second renewal's requests arrive before saving, so that the save does not overlap
  // with it.
  await expect.poll(() => countRequests('get_page_for_editing')).toBe(5)
  // The notice was about version 2, so the user is told of version 3 when saving.
  await save('Ice at the edge.')
  await button('OK').click()
  await button('Save').click()
  await waitForState(app.qx, pageState)
  await see('Ice at the edge.')
  const [{ content }] = await pagesOnSite('Our pond')
  // The picture before the section and the heading after it are still there, so the save has
  // exchanged the section and not the page.
  expect(content).toMatch(/pond\.jpg.*This week<\/h3><p>Ice at the edge.<\/p><h3>Still/)
})

test('a section is saved although somebody else has saved another one meanwhile', async () => {
  await openDiary()
  await link('[edit]').first().click()
  await expect.element(field('Content')).toHaveTextContent(/^The water is/)
  const [{ content }] = await pagesOnSite('Our pond')
  // The addition stands at the end and leaves the edited section as it was. Both changes fit
  // together, so the save goes through without a question.
  const theirs = { version: 2, content: `${content}<h3>Plan</h3><p>Theirs</p>` }
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: theirs } } } })
  await save('Mine')
  await waitForState(app.qx, pageState)
  expect((await pagesOnSite('Our pond'))[0].content).toMatch(/Mine.*Theirs/)
})

test('the text of a page that is deleted meanwhile is saved as a new one', async () => {
  await editDiary()
  // Under a new id and title, the page can no longer be found by the id that the editor has, just
  // as after a deletion.
  await practiceSite.change({
    subwikis: { 1: { pages: { [pages.ourPond]: { id: 99, title: 'Gone' } } } },
  })
  await save('Mine')
  await see(/has been deleted in the meantime/)
  await button('OK').click()
  // The editor now creates a page instead of changing one, so it needs a title too.
  await save('Mine', 'My pond')
  await seeTitle('My pond')
  expect(await pagesOnSite('My pond')).toMatchObject([{ content: '<p>Mine</p>' }])
})

test('who writes a page that a classmate has just written, too, can give it another title', async () => {
  await openDiary()
  await link('Café menu').click()
  await expect.element(field('Content')).toBeVisible()
  // Creates the page after the editor has opened, so the editor started from a title that was
  // still free.
  await app.qx.$qxaModWiki.newPageOnline('Café menu', '<p>Theirs</p>', diary)
  await save('Mine')
  await button('OK').click()
  await save('Mine', 'Café menu, second part')
  await seeTitle('Café menu, second part')
  expect(await pagesOnSite('Café menu')).toMatchObject([{ content: '<p>Theirs</p>' }])
})

test('what others have saved meanwhile is replaced only by a save after its user was told', async () => {
  await editDiary()
  await field('Content').fill('Mine')
  // Runs twice because being told of version 2 is no leave to replace version 3. Each newer
  // version needs its own notice, and the site's text stays untouched until then.
  for (const version of [2, 3]) {
    const theirs = { version, content: `<p>Theirs, ${version}</p>` }
    await practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: theirs } } } })
    await button('Save').click()
    await button('OK').click()
    expect(await pagesOnSite('Our pond')).toMatchObject([theirs])
  }
  // Nothing newer has been saved since the last notice, so this save may replace the others' text.
  await button('Save').click()
  await waitForState(app.qx, pageState)
  expect(await pagesOnSite('Our pond')).toMatchObject([{ content: '<p>Mine</p>' }])
})

test('what others have saved is not replaced while the site cannot be asked for it', async () => {
  await editDiary()
  const theirs = { version: 2, content: '<p>Theirs</p>' }
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: theirs } } } })
  // Fails the one request by which the save would learn of version 2. Not knowing what is on the
  // site, the save must stop and leave the user's text in the editor.
  await practiceSite.fault({ on: 'mod_wiki_get_page_for_editing', status: 502, times: 1 })
  await save('Mine')
  await button('OK').click()
  expect(await pagesOnSite('Our pond')).toMatchObject([theirs])
  await expect.element(field('Content')).toHaveTextContent('Mine')
})

test('what others have saved is not replaced while somebody else has the edit lock', async () => {
  await editDiary()
  const lock = { userid: 5, until: Date.now() }
  // The newer version and the lock come together. The lock is what the user is told of, and
  // neither text may be lost.
  const theirs = { version: 2, content: '<p>Theirs</p>', lock }
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: theirs } } } })
  await save('Mine')
  await see(/Somebody else is editing/)
  await button('OK').click()
  expect(await pagesOnSite('Our pond')).toMatchObject([theirs])
  await expect.element(field('Content')).toHaveTextContent('Mine')
})

test('a page does not count as deleted while its wiki is hidden', async () => {
  await editDiary()
  const refuse = { errorcode: 'requireloginerror', message: 'The activity is hidden.' }
  // The short name covers the wiki's functions as a group, so the page cannot be read at all. That
  // must not be mistaken for a deletion, or the next save would create a second page.
  await practiceSite.fault({ on: 'mod_wiki', refuse })
  await save('Mine')
  await see(/hidden/)
  await practiceSite.clearFaults()
  await button('OK').click()
  await button('Save').click()
  await waitForState(app.qx, pageState)
  expect(await pagesOnSite('Our pond')).toMatchObject([{ content: '<p>Mine</p>' }])
})

test('a save whose answer was lost is not taken for that of somebody else', async () => {
  await editDiary()
  await practiceSite.fault({ on: 'mod_wiki_edit_page', lose: true, times: 1 })
  await save('Mine')
  await button('OK').click()
  // The site has stored 'Mine' in slightly different markup. It still has to be recognised as the
  // user's own text, since the next save is expected to pass without a notice.
  const cleaned = { content: '<p class="">Mine</p>' }
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: cleaned } } } })
  await save('Mine, too')
  await waitForState(app.qx, pageState)
  expect(await pagesOnSite('Our pond')).toMatchObject([{ content: '<p>Mine, too</p>' }])
})

test('a saved page shows its new text and its picture before the site has told it', async () => {
  await editDiary()
  // Holds back the site's answer about the page's content, so whatever the article shows next
  // comes from the device.
  await practiceSite.fault({ on: 'mod_wiki_get_page_contents', hold: true })
  await field('Content').click()
  // Types at the end of the text, where `fill` would replace everything, including the picture
  // that is checked below.
  await userEvent.keyboard('{Control>}{End}{/Control}Mine')
  await button('Save').click()
  await expect.element(page.getByRole('article')).toHaveTextContent('Mine')
  const picture = page.getByAltText('The pond behind the school')
  // An image has a natural width of 0 until it has loaded, so this also fails for a picture with a
  // broken address.
  await expect.poll(() => (picture.element() as HTMLImageElement).naturalWidth).toBeGreaterThan(0)
  await practiceSite.clearFaults()
})

test('an edit is saved in the name of its user, who has left meanwhile', async () => {
  await editDiary()
  // Stops the save halfway, so that the account changes while it is still under way. Once
  // released, it has to finish for the student who wrote the text.
  await practiceSite.fault({ on: 'mod_wiki_get_page_for_editing', hold: true })
  await save('Mine')
  await signIn(app.qx, 'teacher')
  await practiceSite.clearFaults()
  await expect.poll(() => pagesOnSite('Our pond')).toMatchObject([{ content: '<p>Mine</p>' }])
})

test.each([
  ['', {}],
  [', also on a site that does not list them', { on: 'get_subwiki_files', status: 503 }],
])("an edited page keeps its files' placeholders and stays one screen%s", async (_, fault) => {
  if ('on' in fault) await practiceSite.fault(fault)
  await follow(`view.php?pageid=${pages.frogs}`)
  await seeTitle('Frogs')
  const screen = app.qx.$qxNavigation.current
  await chooseFromMenu('Edit')
  // The editor shows the source of a wiki link, not the link itself, so saving can give it back
  // unchanged.
  await expect.element(field('Content')).toHaveTextContent('[[Algae]]')
  await button('Save').click()
  await expect.poll(() => app.qx.$qxNavigation.current).toBe(screen)
  // Version 2 proves that the page was really saved. The file has to be stored under its
  // placeholder, since an address that is valid only on this device would break the picture for
  // others.
  expect(await pagesOnSite('Frogs')).toMatchObject([
    { version: 2, content: expect.stringContaining('"@@PLUGINFILE@@/frog-year.svg"') },
  ])
})

test('a page that somebody else has locked does not open for editing', async () => {
  const lock = { userid: 5, until: Date.now() }
  await practiceSite.change({ subwikis: { 1: { pages: { [pages.ourPond]: { lock } } } } })
  await openDiary()
  await link('[edit]').first().click()
  await see(/Somebody else is editing/)
  // The editor gives way to the page again, so the user is not left in a form that cannot be
  // saved.
  await waitForState(app.qx, pageState)
})

test("a link's title is decoded, and the new page opens in place of the editor", async () => {
  await openDiary()
  await link('Café menu').click()
  await save('Nettle tea')
  await seeTitle('Café menu')
  await see('Nettle tea')
  expect(await pagesOnSite('Café menu')).toHaveLength(1)
  // Checks the whole history and not just the current screen, because going back must not reopen
  // the editor of a page that exists by now.
  expect(app.qx.$qxNavigation.visits.map(({ name }) => name)).not.toContain(editState)
})

test('a page written offline is shown, edited again, and followed to the site', async () => {
  const { $qxaModWikiSync: sync, $qxNavigation: navigation } = app.qx
  await openDiary()
  app.goOffline()
  await chooseFromMenu('Create page')
  await save('Pointers', 'C++ notes')
  await see(waitingNotice)
  await seeTitle('C++ notes')
  const screen = navigation.current

  await chooseFromMenu('Edit')
  await expect.element(field('Content')).toHaveTextContent('Pointers')
  app.goOnline()
  // An open editor keeps its subwiki from being synchronised. Otherwise 'Pointers' could be sent
  // while the user is still changing it.
  await expect(sync.sync(toItem(diary))).rejects.toMatch('cannot be synchronized right now')
  await save('References')
  // The waiting page had no id and the sent one has, yet both are shown in the same entry.
  await expect.poll(() => navigation.current).toBe(screen)
  await see('References')
  await expect.element(shownText(waitingNotice)).not.toBeInTheDocument()
  expect(await pagesOnSite('C++ notes')).toMatchObject([{ content: '<p>References</p>' }])
})

test('a waiting page that is sent while its editor opens is edited on the site', async () => {
  const { $qxaModWikiOffline: offline, $qxaModWikiSync: sync, $qxNavigation: navigation } = app.qx
  await openDiary()
  await offline.saveNewPage('Newts', '<p>Mine</p>', diary)
  app.goOffline()
  await navigation.go(pageState, { ...diary, courseid: 2, pagetitle: 'Newts' })
  await see(waitingNotice)
  // Holds the request that creates the page, so the editor opens after sending has begun but
  // before the page's id is known.
  await practiceSite.fault({ on: 'mod_wiki_new_page', hold: true })
  app.goOnline()
  const sending = sync.sync(toItem(diary))
  // An editor that opens earlier would hold the page back.
  await expect.poll(() => countRequests('mod_wiki_new_page')).toBe(1)
  await chooseFromMenu('Edit')
  await waitForState(app.qx, editState)
  await practiceSite.clearFaults()
  await sending
  // The text is there once the page has been sent, and the save that follows has to change that
  // page, not create another 'Newts'.
  await expect.element(field('Content')).toHaveTextContent('Mine')
  await save('Mine, too')
  await waitForState(app.qx, pageState)
  expect(await pagesOnSite('Newts')).toMatchObject([{ content: '<p>Mine, too</p>' }])
})

test("a page from a link in a group's subwiki is found while it waits, and after it is sent", async () => {
  await app.openActivity(modules.reports)
  await expect.element(link('Method')).toBeVisible()
  app.goOffline()
  await link('Method').click()
  await save('Two nets')
  await see(waitingNotice)
  app.goOnline()
  // Sends the page outside its screen, which has to notice this and drop the notice by itself.
  await app.qx.$qxaModWikiSync.syncAll()
  await expect.element(shownText(waitingNotice)).not.toBeInTheDocument()
  await see('Two nets')
  expect(await pagesOnSite('Method')).toHaveLength(1)
})

test('a waiting page that the site refuses gives way to the reason', async () => {
  await openDiary()
  app.goOffline()
  // Stored directly and while offline, so no attempt to send it is made before the refusal is in
  // place.
  await app.qx.$qxaModWikiOffline.saveNewPage('Newts', '<p>Mine</p>', diary)
  await app.qx.$qxNavigation.go(pageState, { ...diary, courseid: 2, pagetitle: 'Newts' })
  await see('Mine')
  const refuse = { errorcode: 'no', message: 'Not for you.' }
  await practiceSite.fault({ on: 'mod_wiki_new_page', refuse })
  // The screen's own attempt, if its turn came only now, would give the page up before the button does.
  const { $qxaModWikiSync: sync } = app.qx
  await sync.waitForSync(sync.idOf(toItem(diary)))
  app.goOnline()
  await chooseFromMenu('Synchronize now')
  await button('OK').click()
  await expect.element(page.getByRole('status').filter({ hasText: 'deleted' })).toBeVisible()
  await see('This page has no content.')
})

test('a waiting page whose title somebody else has used gets another one', async () => {
  const { $qxaModWikiOffline: offline, $qxNavigation: navigation } = app.qx
  await openDiary()
  // Goes around `newPage`, so that the copy waits although the site already has a page called
  // 'Frogs'.
  await offline.saveNewPage('Frogs', '<p>Mine</p>', diary)
  await navigation.go(pageState, { ...diary, courseid: 2, pagetitle: 'Frogs' })
  await see(/give it another title/)
  await button('OK').click()
  await chooseFromMenu('Edit')
  await save('Mine, too', 'My frogs')
  await seeTitle('My frogs')
  await see('Mine, too')
  expect(await pagesOnSite('My frogs')).toHaveLength(1)
  // The copy under the old title must be gone too. It has another key than 'My frogs' and would
  // otherwise be sent again and again.
  expect(await offline.pages.list()).toEqual([])
})

test('a waiting page whose title somebody else has used can be discarded', async () => {
  const { $qxaModWikiOffline: offline, $qxNavigation: navigation } = app.qx
  await openDiary()
  await offline.saveNewPage('Frogs', '<p>Mine</p>', diary)
  await navigation.go(pageState, { ...diary, courseid: 2, pagetitle: 'Frogs' })
  await button('OK').click()
  await chooseFromMenu('Edit')
  await button('Discard').click()
  await button('Delete').click()
  // With the waiting copy deleted, the same title leads to the site's own page.
  await see(/14 clumps/)
  await expect.element(shownText(waitingNotice)).not.toBeInTheDocument()
  expect(await offline.pages.list()).toEqual([])
})

test('a first page that another device has created too can still be found and renamed', async () => {
  const { $qxaModWikiOffline: offline, $qxaModWiki: wikis } = app.qx
  // The waiting page is stored with subwikiid 0. Creating the other page below makes the subwiki,
  // whose real id the waiting page does not have.
  await offline.saveNewPage('My notes', '<p>Mine</p>', notebook)
  await wikis.newPageOnline('My notes', '<p>From home</p>', notebook)
  await app.openActivity(modules.notebook)
  await see(/give it another title/)
  await button('OK').click()
  await see('From home')
  await tab('Map').click()
  // The screen now opens with the site's page of that title, so the map's offline entry is the way
  // to the waiting one.
  await shownText('Offline').click()
  await see('Mine')
  await chooseFromMenu('Edit')
  await save('Mine, too', 'My method')
  await seeTitle('My method')
  expect(await pagesOnSite('My method')).toHaveLength(1)
  expect(await offline.pages.list()).toEqual([])
})

test('a downloaded wiki is read after a restart, also pages that were never opened', async () => {
  for (const id of [modules.diary, modules.notebook]) {
    await app.qx.$qxCoursePrefetchDelegate.prefetchModule(await app.findModule(id), 2)
  }
  app.goOffline()
  // Restarting shows that the pages come from what the download has stored and not from memory.
  await app.restart()
  await openDiary()
  await link('Frogs').click()
  await see(/14 clumps/)
  const picture = () => page.getByAltText('A year in the life of a frog').query()
  // The address has to point to the downloaded file. It is polled because the picture may not be
  // there at first.
  await expect.poll(() => picture()?.getAttribute('src')).toMatch(/\/filepool\/frog-year/)
  await app.openActivity(modules.notebook)
  await button('Choose a group or user').click()
  await button('Oliver Grant').click()
  await see(/Iodine/)
})

test('a new page is listed before the site is asked again', async () => {
  const { $qxaModWiki: wikis } = app.qx
  // Reads the list before the page exists. The new entry can then be in it only because creating
  // the page has added it.
  await wikis.getSubwikiPages(diary)
  const id = await wikis.newPageOnline('Newts & reeds', '<p>A</p>', diary)
  const listed = await wikis.getSubwikiPages(diary, { cache: 'at-once' })
  expect(listed).toContainEqual(expect.objectContaining({ id, title: 'Newts & reeds' }))
})

test('links find the pages of a download, also where the site lists their ids as text', async () => {
  const { $qxaModWiki: wikis, $qxCoursePrefetchDelegate: downloads } = app.qx
  const listed = await wikis.getSubwikiPages(diary)
  // Turns each id into text, 12 into '12' for instance, while the lookup below still asks with the
  // number.
  const body = { pages: listed.map((each) => ({ ...each, id: `${each.id}` })), warnings: [] }
  await practiceSite.fault({ on: 'get_subwiki_pages', status: 200, body })
  // Expires what was read above, so that the download takes the list with the textual ids.
  await wikis.invalidateSubwikis(diary.wikiid)
  await downloads.prefetchModule(await app.findModule(modules.diary), 2)
  app.goOffline()
  expect((await wikis.getPageContents(pages.frogs)).title).toBe('Frogs')
})
