/*
 * Plays a user who leaves pages of a feedback form online and offline against a simulated site,
 * and checks what then waits on the device and what the site has saved or submitted. A typical
 * test stores pages with `answerOffline`, changes the site's form or breaks its replies, runs
 * `sync` and compares `waiting()` with `submitted()`. The helpers share `app` and the state of
 * `practiceSite`, so the order of steps matters: a fault that is set before a download could be
 * used up by the download's own requests.
 */
import { expect, test, vi } from 'vitest'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { practiceSite } from '@/testing/practice-site'
import { qxCoreDontShowError } from '@/core/constants'
import { within } from '@/core/util/promises'
import { timestamp } from '@/core/util/times'
import { qxaModFeedbackAutomSyncedEvent } from '../constants'
import type { LeftPage, SeenPage } from '../helper'
import type { Responses } from '../pages'

const app = setUpActivityTests()

const process = 'mod_feedback_process_page'
/**
 * The index is the page of form 1 on which the answers are given, and the number in a name is the
 * item's id: page 0 has items 2 and 4, page 1 has item 7, page 2 has item 9.
 */
const answers: Responses[] = [
  { 'multichoice_2[0]': 1, numeric_4: 2.5 },
  { textfield_7: 'A newt' },
  { multichoicerated_9: 4 },
]
/**
 * The same answers as the site keeps them, by item id and as strings: `numeric_4: 2.5` becomes `4:
 * '2.5'`. A whole submission of form 1 must equal this.
 */
const values = { 2: '1', 4: '2.5', 7: 'A newt', 9: '4' }

const sync = (instance = 1) => app.qx.$qxaModFeedbackSync.sync({ instance })
/**
 * Lists the waiting page numbers without a filter by form, so a page left over from another form
 * would show up too.
 */
const waiting = async () =>
  (await app.qx.$qxaModFeedbackOffline.pages.list()).map(({ page }) => page)

/**
 * Reads the site's own state rather than asking the app, so nothing cached can hide a missing or
 * double submission. Form ids start at 1 and the array at 0, hence `id - 1`; the test user is 3.
 */
async function submitted(id = 1) {
  const { submissions } = (await practiceSite.state()).feedbacks[id - 1]
  return submissions.filter(({ userid }) => userid === 3).map((each) => each.values)
}

/**
 * Leaves a page as the form would, forwards and without errors unless `more` says otherwise.
 * `more` is spread last, so it can replace the answers, `basedOn` or the form. A page from 3 on
 * has no entry in `answers` and needs its own `responses`.
 */
async function leave(page: number, more: Partial<LeftPage> = {}) {
  const { $qxaModFeedback: feedbacks, $qxaModFeedbackHelper: helper } = app.qx
  const { feedbackid = 1 } = more
  // Any age of cache will do, so that this also works offline. If nothing is known, `basedOn`
  // stays undefined, which turns the check for conflicts off; an empty list would mean that the
  // site had no answers.
  const basedOn = await feedbacks
    .getCurrentValues(feedbackid, { cache: 'any-age' })
    .catch(() => undefined)
  const usual = { feedbackid, courseid: 2, goPrevious: false, formHasErrors: false, basedOn }
  return helper.processPage({ ...usual, page, responses: answers[page], ...more })
}

function changeItem(id: number, changes: object) {
  return practiceSite.change({ feedbacks: { 1: { items: { [id]: changes } } } })
}

/**
 * Module 134 holds form 1, which has three pages; module 1341 holds form 2, which has a single
 * page.
 */
async function download(moduleId = 134) {
  const site = await app.qx.$qxSitesManager.getSite()
  const at = { module: await app.findModule(moduleId), courseId: 2, site }
  await app.qx.$qxaModFeedbackPrefetchHandler.prefetch(at)
}

/**
 * Leaves the given pages waiting on the device and comes back online without sending them. The
 * download must come first, since the form is needed offline. It also begins an attempt on the
 * site, which is then removed, so that the site has no open form when the pages are sent. Without
 * arguments it only prepares the form.
 */
async function answerOffline(...pages: number[]) {
  await download()
  await practiceSite.change({ feedbacks: { 1: { unfinished: { 3: null } } } })
  app.goOffline()
  for (const page of pages) await leave(page)
  app.goOnline()
}

// In form 2, page 0 is also the last page, so sending it empty to begin an attempt could end the
// form. The site must have an open form afterwards, but no submission.
test('opening and downloading a form of one page submit nothing', async () => {
  await download(1341)
  await app.qx.$qxaModFeedbackHelper.getPageItemsWithValues(2, 0)
  expect(await submitted(2)).toEqual([])
  expect((await practiceSite.state()).feedbacks[1].unfinished[3]).toBeDefined()
})

// The answers appear on the site only when the attempt is started. The download must therefore
// read them after that step; had it read them before, the page shown offline would lack the 2.5.
test('a download has the answers with which the site fills a new form', async () => {
  const saved = { values, timemodified: timestamp() }
  vi.spyOn(app.qx.$qxaModFeedbackSync, 'startAttempt').mockImplementation(async () => {
    await practiceSite.change({ feedbacks: { 1: { unfinished: { 3: saved } } } })
    return true
  })
  await download()
  app.goOffline()
  const { items } = await app.qx.$qxaModFeedbackHelper.getPageItemsWithValues(1, 0)
  expect(items).toContainEqual(expect.objectContaining({ id: 4, rawValue: '2.5' }))
})

test('an answer that the site has escaped is shown as it was typed', async () => {
  const saved = { values: { ...values, 7: 'It&#039;s a newt' }, timemodified: timestamp() }
  await practiceSite.change({ feedbacks: { 1: { unfinished: { 3: saved } } } })
  const { items } = await app.qx.$qxaModFeedbackHelper.getPageItemsWithValues(1, 1)
  expect(items).toContainEqual(expect.objectContaining({ id: 7, rawValue: "It's a newt" }))
})

// The first sync loses the reply to page 0, so it must fail there and keep all three pages,
// although the site may have taken that one. Sending them again after a restart must still give
// one submission.
test('stored pages survive a refreshed download and a cut connection, and submit once', async () => {
  await answerOffline(0, 1, 2)
  await download()
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  expect([await waiting(), await submitted()]).toEqual([[0, 1, 2], []])

  await app.restart()
  const onSynced = vi.fn()
  app.qx.$qxEvents.on(qxaModFeedbackAutomSyncedEvent, onSynced)
  // A last sync at time 0 makes the form due, so that `syncAll` does not pass it over as recently
  // synchronised.
  await app.qx.$qxaModFeedbackSync.setSyncTime(1, undefined, 0)
  await app.qx.$qxaModFeedbackSync.syncAll()
  expect([await waiting(), await submitted()]).toEqual([[], [values]])
  expect(onSynced).toHaveBeenCalledWith(expect.objectContaining({ feedbackid: 1, warnings: [] }))
})

// Only a page that was left forwards without errors may submit. Both cases still save the answers,
// so the open form ends up with the full set of values.
test.each([{ goPrevious: true }, { formHasErrors: true }])(
  'a last page left with %j is saved, but not submitted',
  async (how) => {
    await answerOffline(0, 1)
    app.goOffline()
    await leave(2, how)
    app.goOnline()
    await sync()
    expect([await waiting(), await submitted()]).toEqual([[], []])
    expect((await practiceSite.state()).feedbacks[0].unfinished[3]?.values).toEqual(values)
  },
)

// Page 2 was left as the end of the form, but without page 1 the submission would lack item 7. The
// remaining answers are saved and the form stays open.
test('a form is not submitted without the page that its user has discarded', async () => {
  await answerOffline(0, 1, 2)
  await app.qx.$qxaModFeedbackSync.discardPage(1, 1)
  await sync()
  expect([await waiting(), await submitted()]).toEqual([[], []])
  const { unfinished } = (await practiceSite.state()).feedbacks[0]
  expect(unfinished[3]?.values).toEqual({ 2: '1', 4: '2.5', 9: '4' })
})

// Leaving page 1 online sends page 0 before it and replaces the stored "A newt". Page 2 keeps
// waiting, because sending it would submit the form while the user is still correcting it.
test('correcting a page online sends neither its old copy nor the last page', async () => {
  await answerOffline(0, 1, 2)
  await leave(1, { responses: { textfield_7: 'A frog' } })
  expect([await waiting(), await submitted()]).toEqual([[2], []])
  await sync()
  expect(await submitted()).toEqual([{ ...values, 7: 'A frog' }])
})

// The stored page 0 is valid and part of a finished form. The invalid answers must not replace it:
// `jumpto: 0` keeps the user on the page, and 99 never gets into the submission.
test.each(['online', 'offline'])(
  'an invalid correction made %s leaves the waiting submission whole',
  async (connection) => {
    await answerOffline(0, 1, 2)
    if (connection === 'offline') app.goOffline()
    const invalid = { responses: { 'multichoice_2[0]': 0, numeric_4: 99 }, formHasErrors: true }
    expect(await leave(0, invalid)).toMatchObject({ jumpto: 0, completed: false })
    app.goOnline()
    await sync()
    expect(await submitted()).toEqual([values])
  },
)

// With all pages waiting for submission, going back would drop the invalid answer unnoticed or
// spoil the stored page. The user therefore stays on page 1 despite `goPrevious`.
test('stepping back from an invalid page leaves the waiting submission whole', async () => {
  await changeItem(7, { required: true })
  await answerOffline(0, 1, 2)
  app.goOffline()
  const invalid = { responses: { textfield_7: '' }, formHasErrors: true, goPrevious: true }
  expect(await leave(1, invalid)).toMatchObject({ jumpto: 1 })
  app.goOnline()
  await sync()
  expect(await submitted()).toEqual([values])
})

// The counterpart: page 2 is not stored, so there is no waiting submission to protect, and
// stepping back to page 0 is allowed.
test('an invalid page of a form that is not complete can be left backwards', async () => {
  await answerOffline(0, 1)
  app.goOffline()
  expect(await leave(1, { formHasErrors: true, goPrevious: true })).toMatchObject({ jumpto: 0 })
})

// The items after page 1 show only while item 4 is 2.5. Once it is 3, page 1 has become the last
// one, and sending it as finished would submit the form. Its user pressed "Next" and expected more
// to come, so it may only be saved.
test.each(['online', 'offline'])(
  'a page left with "Next" does not submit when a change made %s hides all after it',
  async (connection) => {
    for (const id of [9, 10, 11, 12]) await changeItem(id, { dependitem: 4, dependvalue: '2.5' })
    await answerOffline()
    app.goOffline()
    await leave(0, { responses: { ...answers[0], numeric_4: '2.5' } })
    expect(await leave(1)).toMatchObject({ jumpto: 2 })
    if (connection === 'online') app.goOnline()
    await leave(0, { responses: { ...answers[0], numeric_4: '3' } })
    app.goOnline()
    await sync()
    expect([await waiting(), await submitted()]).toEqual([[], []])
    const { unfinished } = (await practiceSite.state()).feedbacks[0]
    expect(unfinished[3]?.values).toMatchObject({ 4: '3', 7: 'A newt' })
  },
)

// The held site neither answers nor fails. Page 1 must be stored behind page 0 within the limit,
// instead of waiting for a reply that does not come.
test('a silent site keeps nobody from the next page while an earlier one waits', async () => {
  await answerOffline(0)
  await practiceSite.fault({ hold: true })
  const step = await within(waitLimit, leave(1))
  await practiceSite.clearFaults()
  expect(step).toMatchObject({ jumpto: 2, offline: true })
  expect(await waiting()).toEqual([0, 1])
})

// The fault hits only the first request, the one for page 0, so page 2 could get through if it
// were tried. It would then submit the form without the earlier answers. `completed` and `offline`
// together mean that the user is done while the submission waits.
test('the last page does not overtake one that could not be sent', async () => {
  await answerOffline(0, 1)
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  expect(await leave(2)).toMatchObject({ completed: true, offline: true })
  expect(await waiting()).toEqual([0, 1, 2])
})

// The site takes the submission, but the device does not learn of it. The next sync has to find it
// from the user's progress: with `submittedAt` 0 before the attempt and, say, 100 after it, with
// no open form left, the attempt counts as submitted. Sending it again would make two.
test.each([
  [1, 2, answers[2]],
  [2, 0, { textfield_22: 'Nothing' }],
])('feedback %d takes a submission whose reply is lost once', async (id, page, responses) => {
  await download(id === 1 ? 134 : 1341)
  if (page) await leave(0)
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await leave(page, { feedbackid: id, responses })
  expect(await sync(id)).toEqual({ updated: true, warnings: [] })
  expect(await submitted(id)).toHaveLength(1)
})

test('a page that the site rejects waits for its correction, and holds back the pages after it', async () => {
  await answerOffline(0, 1, 2)
  // With this presentation the site rejects the stored 2.5, but accepts the 3 given further down.
  await changeItem(4, { presentation: '2.8|8' })
  await expect(sync()).rejects.toThrow('did not accept')
  const sent = await practiceSite.requests(process)
  // Page 0 was sent twice: first empty, by the download, which begins the attempt, and then with its answers.
  expect(sent.map(({ parameters }) => Number(Object(parameters).page))).toEqual([0, 0])
  expect(await app.qx.$qxaModFeedbackSync.getSyncWarnings(1)).toEqual([
    expect.stringContaining('still waiting'),
  ])
  // Leaving the page online with the same answer is rejected as well, and must not remove a stored
  // page or let a later one through.
  await expect(leave(0)).rejects.toThrow('did not accept')
  expect([await waiting(), await submitted()]).toEqual([[0, 1, 2], []])

  await leave(0, { responses: { ...answers[0], numeric_4: 3 } })
  expect(await sync()).toEqual({ updated: true, warnings: [] })
  expect(await submitted()).toEqual([{ ...values, 4: '3' }])
})

/**
 * A question followed by a page break. Put before the other items, it moves them all one page on;
 * reversed and put after them, it adds a page at the end.
 */
const newPage = [
  { id: 90, typ: 'textfield', name: 'Your class', presentation: '30|255' },
  { id: 91, typ: 'pagebreak', name: '', presentation: '' },
]

// The answers to items 2 and 4 were stored for page 0, but the site now asks them on page 1. They
// have to be matched by item id, not by the stored page number.
test('answers follow their questions to the pages on which the teacher has put them', async () => {
  await answerOffline(0, 1, 2)
  const { items } = (await practiceSite.state()).feedbacks[0]
  await practiceSite.change({ feedbacks: { 1: { items: [...newPage, ...items] } } })
  await sync()
  expect([await waiting(), await submitted()]).toEqual([[], [values]])
})

// The record of page 0 now has an answer that belongs on the last page. Sending that page along
// with it would submit the form before pages 1 and 2 had been sent.
test('a page whose question was moved to the last one does not submit the form by itself', async () => {
  await answerOffline(0, 1, 2)
  const { items } = (await practiceSite.state()).feedbacks[0]
  const isMoved = ({ id }: { id: number }) => id === 4
  const moved = [...items.filter((item) => !isMoved(item)), ...items.filter(isMoved)]
  await practiceSite.change({ feedbacks: { 1: { items: moved } } })
  await sync()
  expect([await waiting(), await submitted()]).toEqual([[], [values]])
})

// The user answers items 2 and 4 on page 1 of the site's new form, while the cached form still has
// them on page 0. Going by the cache would send them to the wrong page.
test('answers go to the page on which they were given, although the cached form is older', async () => {
  await download()
  const { items } = (await practiceSite.state()).feedbacks[0]
  await practiceSite.change({ feedbacks: { 1: { items: [...newPage, ...items] } } })
  expect(await leave(1, { responses: answers[0] })).toMatchObject({ jumpto: 2 })
  const { unfinished } = (await practiceSite.state()).feedbacks[0]
  expect(unfinished[3]?.values).toMatchObject({ 2: '1', 4: '2.5' })
})

const toEnd = (items: { id: number }[], id: number) => [
  ...items.filter((item) => item.id !== id),
  ...items.filter((item) => item.id === id),
]

// In each case the form has changed between opening and leaving the page, so moving on or
// completing it would skip something the user has not seen. The answers are saved as far as their
// questions still exist, and `isOutdated` asks for the page to be shown again.
test.each([
  ['a question has moved on', 0, (items: object[]) => toEnd(items as { id: number }[], 4)],
  ['a new page stands before it', 0, (items: object[]) => [...newPage, ...items]],
  [
    'another question needs an answer',
    2,
    (items: object[]) => [...items, { ...newPage[0], required: true }],
  ],
  ['the page is gone', 2, (items: object[]) => items.filter((item) => Object(item).id < 8)],
])('a page is saved and shown again when %s since it was opened', async (_, page, change) => {
  await download()
  const { items } = (await practiceSite.state()).feedbacks[0]
  await practiceSite.change({ feedbacks: { 1: { items: change(items) } } })
  expect(await leave(page)).toMatchObject({ completed: false, isOutdated: true })
  const { items: now, unfinished } = (await practiceSite.state()).feedbacks[0]
  const isAsked = ([id]: [string, string]) => now.some((item) => item.id === Number(id))
  const given = { 0: { 2: '1', 4: '2.5' }, 2: { 9: '4' } }[page] ?? {}
  // When the page is gone, only items with ids below 8 remain. The answer to item 9 is filtered
  // out, and nothing is left to compare.
  const kept = Object.fromEntries(Object.entries(given).filter(isAsked))
  expect(unfinished[3]?.values).toMatchObject(kept)
  expect([await waiting(), await submitted()]).toEqual([[], []])
})

// Page 0 now shows item 90 instead of items 2 and 4. Leaving it must not overwrite the waiting
// record of the same page number, whose answers have no other copy.
test('a page that waits keeps its answers when other questions are on it by now', async () => {
  await answerOffline(0)
  const { items } = (await practiceSite.state()).feedbacks[0]
  await practiceSite.change({ feedbacks: { 1: { items: [...newPage, ...items] } } })
  await leave(0, { responses: { textfield_90: '7b' } })
  const { unfinished } = (await practiceSite.state()).feedbacks[0]
  expect(unfinished[3]?.values).toMatchObject({ 2: '1', 4: '2.5', 90: '7b' })
  expect([await waiting(), await submitted()]).toEqual([[], []])
})

test.each([
  ['online', [expect.stringContaining('“A newt”')]],
  ['offline', []],
])(
  'the newest answer to a moved question counts when it is given %s',
  async (connection, warnings) => {
    await answerOffline(0, 1)
    const { items } = (await practiceSite.state()).feedbacks[0]
    // Item 7 goes first, since the comparison is -1 when `a` is item 7 and `b` is not. It is 0
    // between two others, and the stable sort keeps their order. Item 7 is now on page 0, while "A
    // newt" still waits under page 1.
    const moved = items.toSorted((a, b) => Number(b.id === 7) - Number(a.id === 7))
    await practiceSite.change({ feedbacks: { 1: { items: moved } } })
    if (connection === 'offline') app.goOffline()
    await leave(0, { responses: { ...answers[0], textfield_7: 'A frog' } })
    app.goOnline()
    expect(await sync()).toEqual({ updated: true, warnings })
    const { unfinished } = (await practiceSite.state()).feedbacks[0]
    expect(unfinished[3]?.values).toMatchObject({ 4: '2.5', 7: 'A frog' })
  },
)

// Page 2 was stored as the end of the form, but a page now follows it. Pages 0 and 1 are sent,
// while page 2 stays and the sync fails, so that the user learns the form is not submitted.
// Answering page 3 then submits everything.
test('after a submission to a form that has become longer, the user is asked to go on', async () => {
  await answerOffline(0, 1, 2)
  const { items } = (await practiceSite.state()).feedbacks[0]
  await practiceSite.change({
    feedbacks: { 1: { items: [...items, ...newPage.toReversed()] } },
  })
  await expect(sync()).rejects.toThrow('did not accept')
  expect([await waiting(), await submitted()]).toEqual([[2], []])
  await leave(3, { responses: { textfield_90: '7b' } })
  expect([await waiting(), await submitted()]).toEqual([[], [{ ...values, 90: '7b' }]])
})

// Unlike a page that is rejected for its answers, a refused page does not keep waiting: it leaves
// a warning. The last page must not submit what is now incomplete; only when the user leaves it
// again is the form submitted.
test.each(['in the background', 'by the last page'])(
  'after a page that the site refuses, a form sent %s is not submitted',
  async (by) => {
    await answerOffline(0, 1)
    app.goOffline()
    if (by === 'in the background') await leave(2)
    app.goOnline()
    const refuse = { errorcode: 'no', message: 'Not so.' }
    await practiceSite.fault({ on: process, refuse, times: 1 })
    if (by === 'in the background') await sync()
    else await expect(leave(2)).rejects.toBe(qxCoreDontShowError)
    expect(await app.qx.$qxaModFeedbackSync.getSyncWarnings(1)).toHaveLength(1)
    expect([await waiting(), await submitted()]).toEqual([[], []])
    await leave(2)
    expect(await submitted()).toHaveLength(1)
  },
)

/**
 * Writes to the site's open form directly, so the device has no record of these answers and has to
 * take them for another device's.
 */
const saveElsewhere = (values: Record<number, string>) =>
  practiceSite.change({
    feedbacks: { 1: { unfinished: { 3: { values, timemodified: timestamp() } } } },
  })

// After a 503 nobody knows whether there are answers elsewhere, and an empty page could lead the
// user to overwrite them. A refusal is a definite reply from the site, so the page opens.
test('a form that would hide the answers of another device does not open', async () => {
  await saveElsewhere({ 7: 'A newt' })
  const on = 'mod_feedback_get_unfinished_responses'
  const read = () => app.qx.$qxaModFeedbackHelper.getPageItemsWithValues(1, 0)
  await practiceSite.fault({ on, status: 503 })
  await expect(read()).rejects.toBeTruthy()

  await practiceSite.clearFaults()
  await practiceSite.fault({ on, refuse: { errorcode: 'nopermissions' } })
  expect((await read()).items).not.toEqual([])
})

// The device sent `<b>`, but the site returns `&lt;b&gt;`. Comparing the raw strings would take
// its own answer for another device's and give the page up with a warning.
test('a device knows its own answer again, although the site escapes what looks like a tag', async () => {
  await download()
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await leave(1, { responses: { textfield_7: 'Is it <b>?' } })
  await saveElsewhere({ 7: 'Is it &lt;b&gt;?' })
  expect(await sync()).toEqual({ updated: true, warnings: [] })
})

// The site's 7 for item 4 is neither the waiting 2.5 nor anything the device knew, so page 0 is
// given up. Item 9 is on another page and is still sent, but without page 0 the form must not be
// submitted.
test('a page answered elsewhere is given up with a warning, and nothing is submitted', async () => {
  await answerOffline(0, 1, 2)
  await saveElsewhere({ 2: '2', 4: '7' })
  const warnings = [expect.stringMatching(/deleted\. .*another device/)]
  expect(await sync()).toEqual({ updated: true, warnings })
  expect([await waiting(), await submitted()]).toEqual([[], []])
  const { unfinished } = (await practiceSite.state()).feedbacks[0]
  expect(unfinished[3]?.values).toMatchObject({ 2: '2', 4: '7', 9: '4' })
})

test('what was answered elsewhere since a page was opened is replaced only after its user was told', async () => {
  await saveElsewhere({ 4: '1' })
  // Stands for opening a page now: `basedOn` is what the site has at this moment, and `shown:
  // 'nothing'` says that no waiting answers were displayed. The first save is based on 1 while the
  // site has 7, so it is refused; after opening again, 7 has been seen and may be replaced.
  const open = async (): Promise<SeenPage> => ({
    basedOn: await app.qx.$qxaModFeedback.getCurrentValues(1, { cache: 'never' }),
    shown: 'nothing',
  })
  const opened = await open()
  await saveElsewhere({ 4: '7' })
  await expect(leave(0, opened)).rejects.toThrow('another device')
  const { unfinished } = (await practiceSite.state()).feedbacks[0]
  expect(unfinished[3]?.values).toMatchObject({ 4: '7' })
  expect(await leave(0, await open())).toMatchObject({ jumpto: 1 })

  // Nobody has submitted the form: the answers are gone because their questions were deleted.
  await saveElsewhere({})
  expect(await leave(1, opened)).toMatchObject({ jumpto: 2 })

  await practiceSite.change({ feedbacks: { 1: { unfinished: { 3: null } } } })
  // Without an open form it was submitted elsewhere, even if another window has sent the answers shown here.
  for (const shown of ['nothing', { responses: answers[1] }] as const) {
    await expect(leave(1, { ...opened, shown })).rejects.toThrow('already completed')
  }
})

test.each(['online', 'offline'])(
  'what another window has sent since a page was opened is not replaced unseen by one saved %s',
  async (connection) => {
    await download()
    const basedOn = await app.qx.$qxaModFeedback.getCurrentValues(1)
    await leave(0, { responses: { ...answers[0], numeric_4: 5 } })
    await app.qx.$qxaModFeedbackHelper.getPageItemsWithValues(1, 1)
    if (connection === 'offline') app.goOffline()
    // The page was opened before the 5 was sent, so saving it would undo that unseen. It must be
    // refused offline too, and not be stored. `catch(String)` turns the failure into its text; a
    // save that succeeds gives no such text and fails the test.
    const saving = leave(0, { basedOn, shown: 'nothing' })
    await expect(saving.catch(String)).resolves.toContain('in the meantime')
    expect(await waiting()).toEqual([])
  },
)

test.each([
  ['arrived', {}],
  ['arrived without an answer', { lose: true }],
  ['was lost on its way', { cut: true }],
])(
  'a page that %s and was answered again offline is sent, although the clock is behind',
  async (_, fault) => {
    // The real function is kept before it is replaced, or the mock would call itself. The clock
    // then runs 15 minutes behind, so comparing device time with the site's would make the later
    // answer 5 look older than the 2.5 already sent.
    const now = Date.now
    vi.spyOn(Date, 'now').mockImplementation(() => now() - 900_000)
    await download()
    if (Object.keys(fault).length) await practiceSite.fault({ on: process, times: 1, ...fault })
    await leave(0)
    app.goOffline()
    await leave(0, { responses: { ...answers[0], numeric_4: 5 } })
    for (const page of [1, 2]) await leave(page)
    app.goOnline()
    expect(await sync()).toEqual({ updated: true, warnings: [] })
    expect(await submitted()).toEqual([{ ...values, 4: '5' }])
  },
)

test('a page that an earlier version has stored is sent', async () => {
  await answerOffline(0, 1, 2)
  const { pages } = app.qx.$qxaModFeedbackOffline
  // Stores the pages again without `basedOn`. There is then nothing to tell a conflict by, so they
  // are sent although the site has a 2 for item 2, and the submission has the stored 1.
  for (const { basedOn, ...record } of await pages.list()) {
    expect(basedOn).toBeDefined()
    await pages.put(record)
  }
  await saveElsewhere({ 2: '2' })
  await sync()
  expect(await submitted()).toEqual([values])
})

test.each([
  ['stands', [expect.stringMatching(/You have already completed.*“A newt”/)], {}],
  ['was removed', [], values],
])('an earlier submission that %s is asked for without the cache', async (fate, warnings, sent) => {
  await answerOffline(0, 1, 2)
  const submissions = [{ id: 50, userid: 3, values: {}, timemodified: 1 }]
  await practiceSite.change({ feedbacks: { 1: { submissions } } })
  // This puts the earlier submission into the cache. If the sync trusted that, it would give the
  // answers up even after the submission was removed from the site.
  expect(await app.qx.$qxaModFeedback.isCompleted(1)).toBe(true)
  if (fate !== 'stands') await practiceSite.change({ feedbacks: { 1: { submissions: [] } } })
  expect(await sync()).toEqual({ updated: true, warnings })
  expect([await waiting(), await submitted()]).toEqual([[], [sent]])
})

test.each(['get_last_completed', 'get_page_items'])(
  'a gateway that answers for %s gives nothing up',
  async (on) => {
    await answerOffline(0, 1)
    await app.qx.$qxaModFeedback.invalidateFeedbackWSData(1)
    await practiceSite.fault({ on, times: 1, status: 200, body: { request_id: 'a1' } })
    // The gateway replies with status 200, but not with what the site would send. The sync may
    // succeed or fail, but a failure must not be an `Error`, and nothing may be discarded because
    // of it.
    await sync().catch((failure) => expect(failure).not.toBeInstanceOf(Error))
    await app.qx.$qxaModFeedbackHelper.getPageItemsWithValues(1, 2)
    await leave(2)
    expect([await waiting(), await submitted()]).toEqual([[], [values]])
  },
)

// A site that fails for good must not block waiting pages for ever, so they go out without the
// check. Replacing an answer is stricter: `basedOn: []` says that the user saw no answers, so the
// 7 found on the site stops the save.
test.each(['get_items', 'get_last_completed', 'get_current_completed_tmp'])(
  'a site that always fails to answer %s gets the waiting answers, but replaces none unseen',
  async (on) => {
    const refuse = { errorcode: 'dmlreadexception', message: 'Error reading from database' }
    await answerOffline(0, 1, 2)
    await practiceSite.fault({ on, refuse })
    expect(await sync()).toEqual({ updated: true, warnings: [] })
    expect([await waiting(), await submitted()]).toEqual([[], [values]])

    await saveElsewhere({ 4: '7' })
    await expect(leave(0, { basedOn: [], shown: 'nothing' })).rejects.toThrow('another device')
  },
)

test('a site that names no form when none is open gets the waiting answers', async () => {
  await answerOffline(0, 1, 2)
  const body = { warnings: [] }
  await practiceSite.fault({ on: 'get_current_completed_tmp', status: 200, body })
  expect(await sync()).toEqual({ updated: true, warnings: [] })
  expect([await waiting(), await submitted()]).toEqual([[], [values]])
})

// The first submission and the new attempt can fall in the same second, say 100. If the failed
// question were read as "no open form", a submission at 100 would match the attempt saved at 100,
// and "Second" would be dropped as already submitted.
test('answers do not count as submitted while nobody can tell whether the form is open', async () => {
  const submit = (text: string) => leave(0, { feedbackid: 2, responses: { textfield_22: text } })
  await download(1341)
  await submit('First')
  await app.qx.$qxaModFeedbackSync.startAttempt(2)
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  await submit('Second')
  await practiceSite.fault({ on: 'get_current_completed_tmp', cut: true, times: 1 })
  await sync(2).catch(() => {})
  await sync(2)
  expect(await submitted(2)).toEqual([{ 22: 'First' }, { 22: 'Second' }])
})

// Suppose "First" was submitted at 100. The attempt for "Second" then began with `submittedAt`
// 100, and nothing newer is on the site, so the submission belongs to "First" and "Second" must
// still be sent.
test.each([
  ['was found on the site', true],
  ['still waits', false],
])(
  'a submission whose reply was lost, and that %s, is not taken for the next',
  async (_, syncs) => {
    const submit = (text: string) => leave(0, { feedbackid: 2, responses: { textfield_22: text } })
    await download(1341)
    await practiceSite.fault({ on: process, lose: true, times: 1 })
    await submit('First')
    if (syncs) await sync(2)
    await practiceSite.fault({ on: process, status: 502, times: 1 })
    await submit('Second')
    await sync(2)
    expect(await submitted(2)).toEqual([{ 22: 'First' }, { 22: 'Second' }])
  },
)
