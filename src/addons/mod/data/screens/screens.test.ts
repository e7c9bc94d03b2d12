/*
 * Drives the database activity's screens in a browser and compares what they show with what a
 * practice site holds. A test opens the activity or follows a link, acts through visible labels,
 * and then reads the page or the site's state. In between it may change the site directly, as
 * another user would, cut the connection, hold back an answer or run a synchronisation. The order
 * of these steps carries the meaning: a change made before a screen has loaded would be read as
 * part of it and cause no conflict.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { editState, entryState } from '../constants'
import { textHandler } from '../fields/text'
import type { FieldProps } from '../fields/types'
import { becomeTeacher, entriesOnSite, field, fieldIds, frog, modules, tadpole } from '../testing'
import type { Templates } from '../wire'

const app = setUpActivityTests()
/**
 * Takes the first match, since the same text may stand in several places and a visibility check
 * wants a single element.
 */
const see = (text: string | RegExp) => expect.element(shownText(text).first()).toBeVisible()
/**
 * Passes at once if the text has not appeared yet, so it proves something only after the text was
 * shown or after a step that would have brought it up.
 */
const miss = (text: string | RegExp) => expect.element(shownText(text)).not.toBeInTheDocument()
/**
 * Looks inside dialogs only, because buttons such as "Search" and "Delete" also exist on the
 * screen behind them.
 */
const inDialog = (name: string) =>
  page
    .getByRole('dialog')
    .or(page.getByRole('alertdialog'))
    .getByRole('button', { name, exact: true })
/**
 * Hands on the result of the link handler, which is `false` for a link that the app does not open.
 */
const follow = (path: string) =>
  app.qx.$qxContentLinksHelper.handleLink(`${app.qx.$qxSite.getURL()}/mod/data/${path}`)
/**
 * Reads the page as it is at this moment, without waiting. Callers therefore poll it after a step
 * that loads entries.
 */
const titles = () => [...document.querySelectorAll('.finds a b')].map((b) => b.textContent)

/**
 * Lays the changes over the current settings of database 1, so that the others stay as they are.
 * Call it before the screen opens, which reads the settings as it loads.
 */
async function changeSettings(changes: Templates | { timeavailablefrom: number }) {
  const { databases } = await practiceSite.state()
  const settings = { ...databases[1].settings, ...changes }
  await practiceSite.change({ databases: { 1: { settings } } })
}

test('entries are paged, grouped, searched and sorted', async () => {
  await app.openActivity(modules.species)
  // Empty titles are left out of the count.
  await expect.poll(() => titles().filter(Boolean)).toHaveLength(25)
  await button('Next').click()
  await expect.poll(titles).toEqual(['Great pond snail', 'Common reed'])
  // The group is chosen on the second page, which a smaller group may lack. `readNearestPage` then
  // steps back to the last page there is; with no entries at all, the -1 it computes is raised to
  // page 0.
  await page.getByLabelText('Visible groups').selectOptions('Meadow team')
  await expect.poll(() => titles()[0]).toBe('English oak')

  await button('Search').click()
  await page.getByRole('searchbox').fill('snail')
  await page.getByLabelText('Sort by').selectOptions('Species')
  await page.getByLabelText('Ascending').click()
  await inDialog('Search').click()
  await expect.poll(titles).toEqual(['Great pond snail', 'Grove snail'])

  await button('Search').click()
  await page.getByRole('tab', { name: 'Advanced search' }).click()
  await page.getByLabelText('Heard').click()
  await field('Author first name').fill('Chen')
  await inDialog('Search').click()
  await expect.poll(titles).toEqual(['Skylark'])
  // Opens the dialog again to see that it keeps the conditions of the search in force. Closing it
  // does not search.
  await button('Search').click()
  await expect.element(page.getByLabelText('Heard')).toBeChecked()
  await inDialog('Close').click()
  await button('Reset search').click()
  // The same first title as after the choice of the group, so a reset drops the search but not the
  // group.
  await expect.poll(() => titles()[0]).toBe('English oak')
})

test('a refused field is marked, and the form stays until it is put right', async () => {
  await app.openActivity(modules.species)
  await button('Add entries').click()
  await expect.element(field('Species')).toBeVisible()
  // Nothing differs from the empty form and there is no entry id, so `save` shows a message
  // instead of leaving or sending.
  await button('Save').click()
  await see('You did not fill out any fields!')
  await inDialog('OK').click()

  await field('Species').fill('Eel')
  await field('Place °N').fill('51.5')
  await button('Save').click()
  await see('Both latitude and longitude are required.')
  await expect.element(field('Place °N')).toHaveAttribute('aria-invalid', 'true')
  // After a failed save, `save` waits for the messages to be drawn and then focuses the first
  // input that has an error.
  await expect.element(field('Place °N')).toHaveFocus()
  // The form of a new entry does not keep other entries from being synchronised.
  await app.qx.$qxaModDataSync.sync({ instance: 1 })
  // Zero is a coordinate and must not count as an empty field. It is shown below as 0.0000°E.
  await field('Place °E').fill('0')
  // The message has to go as soon as the field is put right, before the next save.
  await miss('Both latitude and longitude are required.')
  await button('Save').click()
  await see('51.5000°N 0.0000°E')
  // The group comes from the parameters with which the screen was opened, as the editor reads the
  // groups only for an existing entry.
  expect(await entriesOnSite('Eel')).toMatchObject([{ groupid: 1 }])
})

test('what was typed before a phone discarded the tab is there again, such as after taking a picture', async () => {
  await app.openActivity(modules.species)
  await button('Add entries').click()
  await field('Species').fill('Eel')
  await field('Place °N').fill('51.5')
  // What outlives the tab is the text from `held`: the inputs, the ids of the changed fields and
  // `seen`. On the next opening, `read` puts back the changed fields, apart from rich texts and
  // files.
  await app.discardTab()
  await app.openActivity(modules.species)
  await button('Add entries').click()
  await expect.element(field('Species')).toHaveValue('Eel')
  await expect.element(field('Place °N')).toHaveValue('51.5')
  await field('Place °E').fill('0')
  await button('Save').click()
  await see('51.5000°N 0.0000°E')
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

test('a required field that a teacher has added meanwhile joins the form, which keeps its values', async () => {
  await follow('edit.php?d=2')
  await field('Name').fill('The pier')
  const { databases } = await practiceSite.state()
  const { fields, settings } = databases[2]
  // Copies an existing field to get a complete one. It needs an id of its own, because errors and
  // contents are stored by field id.
  const finder = { ...fields[0], id: 299, type: 'text', name: 'Finder', required: true }
  // Without its tag in the template, the field would have no place in the form.
  const addtemplate = `${settings.addtemplate}[[Finder]]`
  // Comes after the form was opened and filled, so the form does not know the new field yet.
  await practiceSite.change({
    databases: { 2: { fields: [...fields, finder], settings: { ...settings, addtemplate } } },
  })
  // The refusal names a field that the form lacks. `markFields` therefore reads the fields again,
  // builds the form anew with the typed values, and only then attaches the error.
  await button('Save').click()
  await expect.element(field('Finder')).toHaveAttribute('aria-invalid', 'true')
  await expect.element(field('Name')).toHaveValue('The pier')
})

test('what was typed into an entry outlasts a discarded tab and a change by somebody else', async () => {
  const edit = () => follow(`edit.php?d=1&rid=${tadpole}`)
  await edit()
  await field('Species').fill('Eel')
  await app.discardTab()
  // A copy, taken before the editor opens again and uses up the kept text. It is put back after
  // the restart to repeat the return to a discarded tab.
  const kept = { ...sessionStorage }
  await edit()
  await expect.element(field('Species')).toHaveValue('Eel')
  await app.restart()
  // Changes one field that the user has also typed into, and one that the user has left alone.
  const contents = {
    [fieldIds.species]: { content: 'Newt' },
    [fieldIds.notes]: { content: 'By Bo' },
  }
  await practiceSite.change({ dataEntries: { [tadpole]: { contents } } })
  Object.assign(sessionStorage, kept)
  await edit()
  await expect.element(field('Species')).toHaveValue('Eel')
  // The `seen` kept with the text differs from that of the entry just read, which makes
  // `isOutdated` true.
  await see(/Somebody has saved this text/)
  await button('Save').click()
  await expect.poll(() => entriesOnSite('Eel')).toHaveLength(1)
  const [saved] = await entriesOnSite('Eel')
  // Only the species was among the changed fields, so it is laid over the newer version and the
  // other person's notes survive.
  expect(saved.contents[fieldIds.notes]?.content).toBe('By Bo')
})

test("an entry's own buttons approve and take the approval back at the first tap", async () => {
  await becomeTeacher()
  await app.openActivity(modules.species)
  await button('Approve').click()
  await miss('Entry is not approved yet.')
  expect(await entriesOnSite('Toad tadpole')).toMatchObject([{ approved: true }])
  // Other approved entries may offer the same button. The tadpole's is the first, as the check
  // below confirms.
  await button('Undo approval').first().click()
  await see('Entry is not approved yet.')
  expect(await entriesOnSite('Toad tadpole')).toMatchObject([{ approved: false }])
})

test('what is typed into an entry that is deleted meanwhile becomes a new one', async () => {
  await app.openActivity(modules.species)
  await button('Edit').first().click()
  await field('Species').fill('Frog tadpole, older')
  const { dataEntries } = await practiceSite.state()
  // Removes the entry behind the back of the open form, which still holds its id.
  await practiceSite.change({ dataEntries: dataEntries.filter(({ id }) => id !== tadpole) })
  await button('Save').click()
  await see(/has been deleted in the meantime/)
  await inDialog('OK').click()
  // The deletion made the editor drop its entry id, so this second attempt goes through `addEntry`
  // with a temporary negative id.
  await button('Save').click()
  await see('Frog tadpole, older')
  expect(await entriesOnSite('Frog tadpole, older')).toHaveLength(1)
})

test('a downloaded database is read, edited and pruned offline', async () => {
  const module = await app.findModule(modules.species)
  const site = await app.qx.$qxSitesManager.getSite()
  // Has to finish before the connection is cut, since the screens below can show only what is on
  // the device.
  await app.qx.$qxaModDataPrefetchHandler.prefetch({ module, courseId: 2, site })
  app.goOffline()
  await app.openActivity(modules.species)
  await button('Delete').click()
  await inDialog('Delete').click()
  // Withdraws the waiting deletion, after which nothing is left to send.
  await button('Restore').click()
  await miss(/has offline data/)

  await button('More').first().click()
  await waitForState(app.qx, entryState)
  // The list has a "Next" button too, for its pages, and may still be in the document behind the
  // entry.
  await button('Next').visible().last().click()
  await see('Comments (2)')
  await button('Previous').click()
  await button('Edit').click()
  await field('Species').fill('Frog tadpole')
  // Emptying a field is a change of its own. It has to survive the wait on the device and arrive
  // as null, not be skipped as if nothing had been typed.
  await field('Count').fill('')
  await button('Save').click()
  await waitForState(app.qx, entryState)
  await see('Frog tadpole')
  await see(/has offline data/)

  app.goOnline()
  await app.qx.$qxaModDataSync.sync({ instance: 1 })
  await miss(/has offline data/)
  const [{ contents }] = await entriesOnSite('Frog tadpole')
  expect(contents[fieldIds.count]?.content).toBeNull()
  // The picture was not touched, so sending the edit must leave it in place.
  expect(contents[fieldIds.photo]?.content).toBe('frog-tadpole.svg')

  await button('Delete').click()
  await inDialog('Delete').click()
  // The entry's own screen has nothing left to show after the deletion, so it gives way to the
  // list.
  await waitForState(app.qx, 'site.mod_data')
  await miss('Frog tadpole')
})

test('offline, a new entry opens by its link, and a deletion reaches the site later', async () => {
  await app.openActivity(modules.species)
  await button('Add entries').click()
  await field('Species').fill('Eel')
  // Waits for this request before the connection goes, since the entry's link is opened offline
  // afterwards.
  await expect.poll(() => practiceSite.requests('course_module_by_instance')).not.toEqual([])
  app.goOffline()
  await button('Save').click()
  await page.getByRole('link', { name: 'Eel', exact: true }).click()
  await waitForState(app.qx, entryState)
  await app.qx.$qxNavigation.back()
  await page
    .getByRole('row', { name: /Toad tadpole/ })
    .getByRole('button', { name: 'Delete' })
    .click()
  await inDialog('Delete').click()
  await expect.element(button('Restore')).toBeVisible()
  const waiting = await app.qx.$qxaModDataOffline.actions.list()
  // Two actions wait, the new entry and the deletion, and both carry their course.
  expect(waiting.map(({ courseid }) => courseid)).toEqual([2, 2])

  app.goOnline()
  await app.qx.$qxaModDataSync.sync({ instance: 1 })
  await miss('Toad tadpole')
  expect(await entriesOnSite('Toad tadpole')).toEqual([])
  expect(await entriesOnSite('Eel')).toHaveLength(1)
})

test('where groups are separate, what was sent in the background shows offline too', async () => {
  await practiceSite.change({ modules: { [modules.species]: { groupmode: 1 } } })
  await app.openActivity(modules.species)
  await button('Add entries').click()
  await field('Species').fill('Eel')
  app.goOffline()
  await button('Save').click()
  await see('Eel')
  await app.qx.$qxNavigation.back()
  app.goOnline()
  // Runs while the list is closed. The list opens offline afterwards, so the synchronisation
  // itself has to leave the sent entry on the device.
  await app.qx.$qxaModDataSync.sync({ instance: 1 })
  app.goOffline()
  await app.openActivity(modules.species)
  await expect.poll(() => titles()[0]).toBe('Eel')
})

test('an edit keeps the text of a field whose tag is commented out', async () => {
  // The commented tag gives the form no input for the notes. That must count as "not edited", not
  // as emptied.
  await changeSettings({ addtemplate: '[[Species]]<!-- [[Notes]] -->' })
  await follow(`edit.php?d=1&rid=${tadpole}`)
  await field('Species').fill('Eel')
  await button('Save').click()
  // The editor was opened by a link from the overview, so that is where it returns.
  await waitForState(app.qx, 'site.myoverview')
  const [{ contents }] = await entriesOnSite('Eel')
  expect(contents[fieldIds.notes]?.content).toContain('Darker than the others')
})

test('a text that was written in Markdown is edited, and goes back, as such', async () => {
  // The `<` and the line breaks would be altered if the text were treated as HTML on the way.
  // `content1` has to come back unchanged with the text.
  const notes = { content: '# Pond\n\n* a < b\n* dark', content1: '4' }
  const contents = { [fieldIds.notes]: notes }
  await practiceSite.change({ dataEntries: { [tadpole]: { contents } } })
  await follow(`edit.php?d=1&rid=${tadpole}`)
  await expect.element(field('Notes')).toHaveValue(notes.content)
  await field('Species').fill('Eel')
  // The first save stays on the device, so the second edit starts from the waiting values instead
  // of those of the site.
  app.goOffline()
  await button('Save').click()
  await waitForState(app.qx, 'site.myoverview')
  // The closing editor is still fading out.
  await expect.element(button('Save')).not.toBeInTheDocument()
  await follow(`edit.php?d=1&rid=${tadpole}`)
  await field('Notes').fill(`${notes.content}!`)
  app.goOnline()
  await button('Save').click()
  await waitForState(app.qx, 'site.myoverview')
  const [eel] = await entriesOnSite('Eel')
  expect(eel.contents[fieldIds.notes]).toEqual({ ...notes, content: `${notes.content}!` })
})

test('what somebody else has made of an entry is shown, and then replaced or deleted', async () => {
  // Plays another user who changes the notes alone. The species stays, so rows can still be found
  // by it.
  const writeElsewhere = (content: string) =>
    practiceSite.change({
      dataEntries: { [tadpole]: { contents: { [fieldIds.notes]: { content } } } },
    })
  await app.openActivity(modules.species)
  const row = page.getByRole('row', { name: /Toad tadpole/ })
  await row.getByRole('button', { name: 'Edit' }).click()
  await field('Species').fill('Eel')
  await writeElsewhere('Look again')
  await button('Save').click()
  await see(/your version replaces the newer one/)
  await inDialog('OK').click()
  // The first attempt only warns and must not write anything.
  expect(await entriesOnSite('Eel')).toEqual([])
  // After the refusal, `send` takes over `target.seen`, so this attempt is measured against the
  // newer version and goes through.
  await button('Save').click()
  await waitForState(app.qx, 'site.mod_data')
  expect(await entriesOnSite('Eel')).toHaveLength(1)

  await see('Eel')
  await writeElsewhere('And again')
  const remove = async () => {
    await page.getByRole('row', { name: /Eel/ }).getByRole('button', { name: 'Delete' }).click()
    await inDialog('Delete').click()
  }
  await remove()
  await see(/modified on the site/)
  await inDialog('OK').click()
  // The list has to show the newer text before a second deletion is accepted.
  await see('And again')
  await remove()
  await miss('Eel')
  expect(await entriesOnSite('Eel')).toEqual([])
})

test('a teacher approves only what the list has shown', async () => {
  await becomeTeacher()
  await app.openActivity(modules.species)
  // Makes sure that the old text is on the screen before the site changes. Otherwise the list
  // could load the new text and there would be no conflict.
  await expect.element(button('Approve')).toBeVisible()
  const contents = { [fieldIds.notes]: { content: 'My teacher is a frog' } }
  await practiceSite.change({ dataEntries: { [tadpole]: { contents } } })
  await button('Approve').click()
  await see(/modified on the site/)
  await inDialog('OK').click()
  await see('My teacher is a frog')
  expect(await entriesOnSite('Toad tadpole')).toMatchObject([{ approved: false }])
  // The teacher has now seen the new text, so the same button works.
  await button('Approve').click()
  await miss('Entry is not approved yet.')
})

test.each([
  ['edit', `edit.php?d=1&rid=${tadpole}`],
  ['new entry', 'edit.php?d=1'],
])('a waiting %s can be discarded', async (_, path) => {
  await app.openActivity(modules.species)
  // Lets the list load while there is a connection, because the form returns to it offline.
  await expect.element(button('Add entries')).toBeVisible()
  await follow(path)
  await field('Species').fill('Eel')
  app.goOffline()
  await button('Save').click()
  await page.getByRole('row', { name: /Eel/ }).getByRole('button', { name: 'Edit' }).click()
  // `discard` acts only on an entry with waiting values, hence the save and the second opening
  // before it.
  await button('Discard').click()
  await inDialog('Delete').click()
  await expect.poll(() => app.qx.$qxaModDataOffline.actions.list()).toEqual([])
  await miss('Eel')
})

test("an add-on's field type is shown, edited and sent", async () => {
  const { databases } = await practiceSite.state()
  const [species, ...others] = databases[1].fields
  const fields = [{ ...species, type: 'taxon' }, ...others]
  await practiceSite.change({ databases: { 1: { fields } } })
  // The input's name carries the field's id, so that the form's value can be matched to its field.
  // The label is what the test finds it by.
  const Taxon = ({ mode, field, value }: FieldProps) =>
    mode === 'edit'
      ? h('input', { name: `f_${field.id}`, 'aria-label': 'Taxon' })
      : `Taxon: ${value?.content}`
  // Handler and component are registered separately, and before the screen opens, because
  // `readFields` updates the handlers as it loads.
  app.qx.$qxaModDataFieldsDelegate.registerHandler('addon', 'taxon', textHandler)
  app.qx.$qxaModDataFieldsDelegate.registerComponent('qxa-mod-data-field-taxon', Taxon)
  await app.openActivity(modules.species)
  await button('Add entries').click()
  await field('Taxon').fill('Anguilla')
  await button('Save').click()
  await see('Taxon: Anguilla')
})

test('an untouched entry with all twelve types is left without a question or a write', async () => {
  await follow('edit.php?d=2&rid=30')
  await waitForState(app.qx, editState)
  await expect.element(field('Description')).toHaveTextContent('Shallow and sunny')
  await expect.element(field('Position °E')).toHaveValue('0')
  // The form compares itself at once, since a closing window does not wait.
  expect(app.qx.$qxNavigation.visits.at(-1)?.hasWork).toBe(false)
  // Nothing has changed and an entry id is set, so `save` just leaves. A value that any field type
  // read back differently would cause a write here.
  await button('Save').click()
  await waitForState(app.qx, 'site.myoverview')
  expect(await practiceSite.requests('mod_data_update_entry')).toEqual([])
})

test('a date that was left out of a new entry stays out when the entry is edited', async () => {
  const { $qxaModDataOffline: offline } = app.qx
  await follow('edit.php?d=2')
  await field('Name').fill('The pier')
  await field('Description').fill('Wet')
  await page.getByLabelText('Last visit').fill('')
  app.goOffline()
  await button('Save').click()
  await expect.poll(() => offline.actions.has()).toBe(true)
  await waitForState(app.qx, 'site.myoverview')
  // An entry made offline has no id from the site, so its temporary one is taken from the waiting
  // action.
  const [{ entryid }] = await offline.actions.list()
  await follow(`edit.php?d=2&rid=${entryid}`)
  await expect.element(field('Name')).toHaveValue('The pier')
  // The form must show the date as left out and not fill in a default again.
  await expect.element(page.getByLabelText('Last visit')).toHaveValue('')
})

test('a date that the site would keep is not left out without a word', async () => {
  await follow('edit.php?d=2&rid=30')
  await page.getByLabelText('Last visit').fill('')
  // An invalid input stops `save` at `reportValidity`, so the user learns that the date cannot be
  // emptied.
  await expect.element(page.getByLabelText('Last visit')).toBeInvalid()
})

test('an Arabic date and the arrows of lists are in place in an English template', async () => {
  // Registered before the language changes, so that English returns even if a check fails. Other
  // tests find buttons by their English names.
  onTestFinished(() => app.qx.$qxLang.changeCurrentLanguage('en'))
  await app.qx.$qxLang.changeCurrentLanguage('ar')
  await app.openActivity(modules.species)
  const directionOf = (selector: string) =>
    getComputedStyle(document.querySelector(`.finds ${selector}`)!).direction
  // `directionOf` expects its element to exist, so the entries have to be drawn first.
  await expect.poll(() => titles().length).toBeGreaterThan(0)
  expect([directionOf('a b'), directionOf('time')]).toEqual(['ltr', 'rtl'])

  await follow('edit.php?d=1')
  const kind = page.getByRole('combobox', { name: 'Kind' })
  await expect.element(kind).toHaveStyle({ direction: 'ltr' })
  // In a left-to-right list the arrow belongs near the right edge, here 12 pixels from it,
  // although the app runs from right to left.
  expect(getComputedStyle(kind.element()).backgroundPositionX).toBe('calc(100% - 12px)')
})

test('a form in a table of labels and fields fits a narrow window, whatever its options', async () => {
  const { databases } = await practiceSite.state()
  // Two options, one to a line: a long sentence that can wrap, and a word of 80 letters that
  // offers no place to break.
  const long = ['A steep wood with fallen trunks above the river'.repeat(2), 'x'.repeat(80)].join(
    '\n',
  )
  // Text fields and fields without options stay as they are, since spreading a false or empty
  // value adds nothing.
  const fields = databases[2].fields.map((each) => ({
    ...each,
    ...(each.type !== 'text' && each.param1 && { param1: long }),
  }))
  await practiceSite.change({ databases: { 2: { fields } } })
  await follow('edit.php?d=2')
  await expect.element(field('Position °E')).toBeVisible()
  const table = document.querySelector('td')!.closest('table')!
  // A table wider than its container would have to be scrolled sideways.
  expect(table.scrollWidth).toBeLessThanOrEqual(table.parentElement!.clientWidth)
})

test('links open an entry by id or position, and ask before they approve', async () => {
  await follow('view.php?d=1&mode=single&page=3')
  await see('The old one by the gate.')
  await follow(`view.php?d=1&rid=${frog}`)
  await see('Comments (2)')
  // With neither an entry, a position nor an approval in it, the link is left to others.
  expect(await follow('view.php?d=1')).toBe(false)

  await follow(`view.php?d=1&approve=${tadpole}`)
  await see(/This link approves/)
  // The link alone must not send anything; the request may go out only after the user agrees.
  expect(await practiceSite.requests('mod_data_approve_entry')).toEqual([])
  await inDialog('OK').click()
  // The user is no teacher in this test, so the site still refuses after the confirmation.
  await see('Only teachers approve.')
})

test('an entry does not wait for the list of all others', async () => {
  // Keeps the list unanswered until the faults are cleared. The entry has to appear before that,
  // while "Next" needs the list.
  await practiceSite.fault({ on: 'mod_data_get_entries', hold: true })
  await follow(`view.php?d=1&rid=${frog}`)
  await see('Comments (2)')
  await practiceSite.clearFaults()
  await expect.element(button('Next')).toBeVisible()
})

test('quick clicks lead from entry to entry, since the button stays', async () => {
  await follow(`view.php?d=1&rid=${frog}`)
  await expect.element(button('Next')).toBeVisible()
  const next = button('Next').element()
  await button('Next').click()
  await miss('Comments (2)')
  await expect.element(button('Previous')).toBeVisible()
  // Compares the element itself. If the button were replaced, the second of two quick clicks could
  // miss it.
  expect(button('Next').element()).toBe(next)
})

test('"Next" outlasts a lost list and a look at a group without entries', async () => {
  await practiceSite.fault({ on: 'mod_data_get_entries', status: 503, times: 1 })
  await follow(`view.php?d=1&rid=${frog}`)
  await expect.element(button('Next')).toBeVisible()
  const body = { entries: [], totalcount: 0, warnings: [] }
  // Set only after "Next" has appeared, so the way to the next entry is already known when the
  // group's empty list arrives.
  await practiceSite.fault({ on: 'mod_data_get_entries', status: 200, body })
  await page.getByLabelText('Visible groups').selectOptions('Meadow team')
  await inDialog('OK').click()
  await button('Next').click()
  await see('The old one by the gate.')
})

test('the arrows lead past an entry that somebody has deleted', async () => {
  await follow(`view.php?d=1&rid=${frog}`)
  await expect.element(button('Previous')).toBeVisible()
  // Comes after "Previous" is shown, so that the button still points to the entry that is now
  // gone.
  await practiceSite.change({ dataEntries: { [tadpole]: null } })
  await button('Previous').click()
  await inDialog('OK').click()
  await expect.element(button('Next')).toBeVisible()
  // With the tadpole deleted, no entry comes before the one shown.
  await expect.element(button('Previous')).not.toBeInTheDocument()
})

test('"Next" takes the picture and the number of comments away at once', async () => {
  await follow(`view.php?d=1&rid=${frog}`)
  await expect.element(page.getByAltText('A frog on the bank')).toBeVisible()
  await see('Comments (2)')
  await practiceSite.fault({ on: 'leaf.jpg', hold: true })
  await practiceSite.fault({ on: 'core_comment_get_comments', hold: true })
  await button('Next').click()
  await see('The old one by the gate.')
  // `query` looks once, without retrying, while the new picture and comments are still held back.
  expect(page.getByAltText('A leaf against the light').query()).toBeNull()
  expect(shownText('Comments (2)').query()).toBeNull()
})

test('an entry keeps its picture when it moves up in the list', async () => {
  await app.openActivity(modules.species)
  const photo = page.getByAltText('A frog on the bank')
  await expect.element(photo).toBeVisible()
  const shown = photo.element()
  await button('Delete').first().click()
  await inDialog('Delete').click()
  await miss('Toad tadpole')
  // The same element must move up with its entry; a rebuilt one would have to show its picture
  // anew.
  expect(photo.element()).toBe(shown)
})

test("where groups are visible, entries can be added in those that take the user's", async () => {
  await app.openActivity(modules.species)
  const choose = (group: string) => page.getByLabelText('Visible groups').selectOptions(group)
  await expect.element(button('Add entries')).toBeVisible()
  await choose('Meadow team')
  await expect.element(button('Add entries')).not.toBeInTheDocument()
  await choose('Pond team')
  await expect.element(button('Add entries')).toBeVisible()
})

test('an entry and its groups are asked for beside the access information', async () => {
  await practiceSite.fault({ on: 'mod_data_get_data_access_information', hold: true })
  await follow(`view.php?d=1&rid=${frog}`)
  // Both requests must go out while the access information is held. Reading one after the other
  // would never get this far.
  for (const read of ['mod_data_get_entry', 'core_group_get_activity_allowed_groups']) {
    await expect.poll(() => practiceSite.requests(read)).not.toEqual([])
  }
  await practiceSite.clearFaults()
  await see('Comments (2)')
  // The early answer has to be used, not asked for a second time.
  expect(await practiceSite.requests('mod_data_get_entry')).toHaveLength(1)
})

test('a database that is not open yet says so, and offers nothing', async () => {
  // The site counts in seconds, not milliseconds; 86,400 of them put the opening one day ahead.
  await changeSettings({ timeavailablefrom: Date.now() / 1000 + 86_400 })
  await app.openActivity(modules.species)
  await see(/not available until/)
  await expect.element(button(/Search|Add entries/)).not.toBeInTheDocument()
  // The site refuses the fields of a closed database, and the screen would say that it is out of date.
  expect(await practiceSite.requests('mod_data_get_fields')).toEqual([])
})

test('a hostile template and style sheet stay inside their area', async () => {
  const attack = vi.fn()
  // Inline handlers look names up in the global scope, so the spy has to be there to notice a
  // call.
  vi.stubGlobal('attack', attack)
  // Each part tries another way out: a script in an image's error handler, a link whose scheme
  // comes together only once the tag between its halves is filled with nothing, closing tags
  // without a start, and styles for the whole page.
  await changeSettings({
    listtemplateheader: '<div class="cover">{{ 6 * 7 }}</div><img src="x:" onerror="attack()">',
    listtemplate:
      '<a class="trap [[Kind]]" href="java[[Kind]]script:attack()">[[Species]]</a><span data-qx-part="0"></span>',
    listtemplatefooter: '</div></section><script>attack()</script>',
    csstemplate: `@import "/unconfined.css"; .cover { position: fixed; inset: 0; color: rgb(1, 2, 3) }
      h1, body, ion-header { display: none !important }
      a::after { content: "</style><p id='escaped'>" } } h1 { display: none } @import "/last.css"`,
  })
  await app.openActivity(modules.species)
  // The braces must appear as typed; if they were evaluated, 42 would stand here.
  await see('{{ 6 * 7 }}')
  const area = document.querySelector('.qxa-data-entries-1') as HTMLElement
  const cover = area.querySelector('.cover') as HTMLElement
  // The colour shows that the style sheet is in effect, without which the position check below
  // would prove little.
  await expect.poll(() => getComputedStyle(cover).color).toBe('rgb(1, 2, 3)')
  // A fixed element normally covers the window. Here it has to start where the area starts.
  expect(cover.getBoundingClientRect().top).toBe(area.getBoundingClientRect().top)
  await expect.element(page.getByRole('heading', { name: 'Species we found' })).toBeVisible()
  // The empty tag leaves a space in the class name, and the joined script link is emptied. The
  // shallow clone leaves the title out.
  expect(area.querySelector('.trap')?.cloneNode()).toMatchObject({ className: 'trap ', href: '' })
  expect(area.querySelector('#escaped, script')).toBeNull()
  expect(area.querySelector('style')?.textContent).not.toContain('@import')
  expect(attack).not.toHaveBeenCalled()
  vi.unstubAllGlobals()
})
