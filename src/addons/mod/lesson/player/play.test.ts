/*
 * Plays whole or partial retakes through `Retake` against a practice site whose requests can be
 * made to fail, and checks that what the user did reaches the site exactly once. The fixed `moves`
 * and the `path` they lead along are the yardstick: `play` feeds the moves to the player, and
 * `expectWholeRetakeOnSite` compares what the site has stored with the path. A typical test plays
 * offline, which leaves the retake waiting on the device, then sets a fault, synchronises and
 * looks at the site. Order matters within a test: a fault set before a lesson is downloaded or
 * opened would hit those requests instead of the one under test.
 */
import { expect, test, vi } from 'vitest'
import { toPlainText } from '@/core/text/markup'
import { within } from '@/core/util/promises'
import { setUpActivityTests } from '@/testing/activity'
import { waitLimit } from '@/testing/limits'
import { practiceSite } from '@/testing/practice-site'
import { shownText } from '@/testing/screens'
import { LESSON_EOL } from '../constants'
import type { Submitted } from '../engine/types'
import { Retake } from './retake'
import { readEntry } from '../screens/read-entry'
import { downloadLesson, geneLesson, retakesOnSite, timedLesson } from '../testing'

const app = setUpActivityTests()

const [process, finish] = ['mod_lesson_process_page', 'mod_lesson_finish_attempt']
/**
 * The matching pairs that let the player leave page 112. The move before this one overrides a
 * single pair, since a later key wins over the spread, and so stays on the page.
 */
const rna = {
  'response[1123]': 'Carries the message',
  'response[1124]': 'Brings amino acids',
  'response[1125]': 'Forms the ribosome',
}
/**
 * Each entry answers the page at the same index of `path`, so the two lists must change together.
 * For example, index 3 answers page 104 with 1041 and stays there, and index 4 answers it with
 * 1042 and goes on to 105.
 */
const moves: Submitted[] = [
  { jumpto: '102' },
  { jumpto: '-1' },
  { jumpto: '104' },
  { answerid: '1041' },
  { answerid: '1042' },
  { 'answer[1051]': true },
  { 'answer[1051]': true, 'answer[1052]': true },
  { 'answer[1052]': true },
  { answer: 2 },
  { answer: 3 },
  { jumpto: '-1' },
  { answer: 'The Ribosome' },
  { ...rna, 'response[1123]': 'Forms the ribosome' },
  rna,
  { answerid: '1132' },
  { answer: { text: '<p>To keep it safe.</p>' } },
]
/**
 * The pages in the order they are shown, with repeats: 105 comes three times because the first two
 * answers to it do not lead on. The last entry is the page whose answer leads to the end.
 */
const path = [101, 102, 101, 104, 104, 105, 105, 105, 107, 107, 110, 111, 112, 112, 113, 114]

const sync = () => app.qx.$qxaModLessonSync.sync({ instance: 1 })
const hasWaiting = () => app.qx.$qxaModLessonOffline.hasOfflineData(1)

/** Begins a retake, and reads the page of its first question. */
async function openQuestion() {
  // Reads 104 directly, without playing the content pages before it, so tests that use this expect
  // nothing but attempts at 104 on the site.
  const retake = await Retake.open(app.qx, geneLesson)
  await retake.launch()
  const { page, ...data } = await retake.getPageData(104)
  // Besides failing early, this narrows the type: `processPage` needs data whose page is present.
  if (!page) throw new Error('The page is missing.')
  return { retake, shown: { ...data, page } }
}

/** Plays from the first page, and finishes when the moves reach the end. */
async function play(given: Submitted[], beforeMove?: (index: number) => unknown) {
  // Each call opens a new `Retake`, so nothing but the device's storage and the site carries over
  // from an earlier call.
  const retake = await Retake.open(app.qx, geneLesson)
  let { pageId } = await retake.launch()
  const steps = []
  for (const [index, values] of given.entries()) {
    const { page, ...data } = await retake.getPageData(pageId)
    if (!page) throw new Error(`Page ${pageId} is missing.`)
    // Runs after the page has been read and before the answer is sent, so a fault set here first
    // meets the requests of `processPage`.
    await beforeMove?.(index)
    app.passTime(1)
    const result = await retake.processPage({ ...data, page }, values)
    // The defaults and the `!!` below level out fields that are absent in one result and empty or
    // false in another, because online and offline steps are compared with `toEqual`.
    const { feedback = '', ongoingscore, messages = [], correctanswer, maxattemptsreached } = result
    steps.push({
      page: page.id,
      feedback: toPlainText(feedback),
      ongoingscore,
      messages,
      flags: [!!correctanswer, !!maxattemptsreached],
    })
    pageId = result.newpageid
  }
  // Moves that stop early leave the retake unfinished. With no moves at all, it is finished only
  // if the launch itself leads to the end.
  const end = pageId === LESSON_EOL ? await retake.finish(false) : undefined
  const report = Object.values(end?.data ?? {}).flatMap((entry) => entry?.message || [])
  return { steps, report }
}

/**
 * The download has to come before the connection goes, since the device needs the lesson's pages
 * to judge answers. It ends online but does not synchronise, so that callers can first set a fault
 * or change the lesson.
 */
async function playOffline(given = moves) {
  await downloadLesson(app.qx, geneLesson.moduleId)
  app.goOffline()
  const played = await play(given)
  app.goOnline()
  return played
}

/**
 * Demands exactly one retake, finished, with every page of `path` as often as it was played, and
 * nothing left on the device. A lost page makes the list too short, a doubled one too long.
 */
async function expectWholeRetakeOnSite() {
  const retakes = await retakesOnSite(1)
  expect(retakes.map(({ isFinished }) => isFinished)).toEqual([true])
  // Question attempts and content page views are stored in separate lists, so the order between
  // them is gone. Both sides are therefore sorted; `toSorted` copies, because other tests rely on
  // the order of `path`.
  const pageIds = [...retakes[0].attempts, ...retakes[0].views].map(({ pageid }) => pageid)
  expect(pageIds.sort()).toEqual(path.toSorted())
  expect(await hasWaiting()).toBe(false)
}

test('the device and the site give the same path, feedback and grade', async () => {
  const online = await play(moves)
  expect(online.steps.map(({ page }) => page)).toEqual(path)
  expect(online.report).toContain('Your grade is 41.7 out of 100.')
  // Plays a second retake, now on the device, and expects the same steps and report, messages and
  // running scores included.
  expect(await playOffline()).toEqual(online)
})

test('after a restart the pages arrive in order, then the end, and a review is offered', async () => {
  await playOffline()
  // Cuts the connection again so that the restart happens offline, and the retake has to come from
  // storage.
  app.goOffline()
  await app.restart()
  app.goOnline()
  await sync()
  const sent = (await practiceSite.requests('mod_lesson_')).filter(
    ({ called }) => called === process || called === finish,
  )
  // A request to finish has no page id, so `Number(undefined)` gives NaN and falls through to
  // 'end'. Unlike the sorted check below, this one holds the sending order.
  expect(sent.map(({ parameters }) => Number(Object(parameters).pageid) || 'end')).toEqual([
    ...path,
    'end',
  ])
  await expectWholeRetakeOnSite()
  // Page 104 is the first question page of `path`, so a review would begin there rather than at a
  // content page.
  expect(await app.qx.$qxaModLessonOffline.getRetakeFinishedInSync(1)).toMatchObject({
    retake: 0,
    pageid: 104,
  })
})

// With a status of 502 the request fails; with `lose` the site carries it out but the reply goes
// missing, so simply repeating it would count twice. The last two reply with status 200 and a body
// that is no result, which must not pass for success either.
test.each([
  { on: process, status: 502 },
  { on: process, lose: true },
  { on: finish, status: 502 },
  { on: finish, lose: true },
  { on: process, status: 200, body: { request_id: 'a1' } },
  { on: finish, status: 200, body: { request_id: 'a1' } },
])('a synchronisation broken by %o neither loses nor doubles anything', async (fault) => {
  await playOffline()
  await practiceSite.fault({ ...fault, times: 1 })
  // The first run has to fail, but with something other than an `Error`: an exception such as a
  // TypeError from the code itself would fail the test. The fault applies once, so the next run
  // can get through.
  await expect(sync()).rejects.not.toBeInstanceOf(Error)
  expect((await sync()).warnings).toEqual([])
  await expectWholeRetakeOnSite()
})

test('a lost answer doubles no page on a full disk', async () => {
  await playOffline()
  const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
  const { attempts, retakes } = app.qx.$qxaModLessonOffline
  // The retake is already stored by now; from here on neither store can note anything new, such as
  // that a page is being sent. The run must still find out that the lost page has arrived.
  for (const store of [attempts, retakes])
    for (const write of ['put', 'replaceUnchanged'] as const)
      vi.spyOn(store, write).mockRejectedValue(isFull)
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  // A `DOMException` is an `Error`, too, so this also rules out that the full disk is what ends
  // the run.
  await expect(sync()).rejects.not.toBeInstanceOf(Error)
  expect((await sync()).warnings).toEqual([])
  await expectWholeRetakeOnSite()
})

test('a full disk keeps nobody from finishing online', async () => {
  const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
  // `Retake` stores the end on the device before it asks the site to finish, and must go on when
  // that write fails.
  vi.spyOn(app.qx.$qxaModLessonOffline.retakes, 'put').mockRejectedValue(isFull)
  await play(moves)
  await expectWholeRetakeOnSite()
})

test.each([{ status: 502 }, { lose: true }])(
  'online play goes on offline after %o, and counts the page once',
  async (fault) => {
    await downloadLesson(app.qx, geneLesson.moduleId)
    const { report } = await play(
      moves,
      (index) => index === 3 && practiceSite.fault({ ...fault, on: process, times: 1 }),
    )
    expect(report).toContain('Your grade is 41.7 out of 100.')
    await expectWholeRetakeOnSite()
  },
)

// The two cases store the answer differently: with offline attempts the device judges it, and
// without them it is only kept unjudged until the site can take it.
test.each([true, false])(
  'an answer that a silent site has not taken outlasts a restart, and counts once (offline attempts: %s)',
  async (allowofflineattempts) => {
    await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts } } } })
    if (allowofflineattempts) await downloadLesson(app.qx, geneLesson.moduleId)
    const { retake, shown } = await openQuestion()
    await practiceSite.fault({ on: process, hold: true })
    // Not awaited, because the site holds the request. The empty `catch` keeps a later rejection
    // from counting as unhandled, which would fail the run.
    retake.processPage(shown, { answerid: '1042' }).catch(() => {})
    // Waits until the request has really left, as a restart before that would test an answer that
    // was never sent.
    await expect.poll(() => practiceSite.requests(process)).toHaveLength(1)
    await app.restart()
    await practiceSite.clearFaults()
    await sync()
    // `toMatchObject` compares the length of arrays, so this also fails on a second attempt or a
    // second retake.
    expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }] }])
  },
)

test('the player goes on while a silent site has an answer, which counts once when it arrives late', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const { retake, shown } = await openQuestion()
  // Holds all else only later: an answer leaves once the site has told of the earlier ones.
  await practiceSite.fault({ on: process, hold: true })
  const answering = retake.processPage(shown, { answerid: '1042' })
  await expect.poll(() => practiceSite.requests(process)).toHaveLength(1)
  await practiceSite.fault({ hold: true })
  expect(await within(waitLimit, answering)).toMatchObject({ newpageid: expect.any(Number) })
  await practiceSite.clearFaults()
  // Once the faults are cleared, the held request arrives by itself. The synchronisation after it
  // must see that the site has the answer and not send the copy on the device: the count for page
  // 104 has gone from 0 to 1.
  await expect.poll(() => retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }] }])
  await sync()
  expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }] }])
  expect(await hasWaiting()).toBe(false)
})

test('where only the site can judge, a changed answer takes the place of the one that has failed', async () => {
  await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts: false } } } })
  const { retake, shown } = await openQuestion()
  await practiceSite.fault({ on: process, status: 502 })
  // Both answers fail and are kept in turn. Storing the second first forgets the one for the same
  // page, so only 1042 is left to send.
  for (const answerid of ['1041', '1042'])
    await expect(retake.processPage(shown, { answerid })).rejects.toBeTruthy()
  await practiceSite.clearFaults()
  const reopened = await Retake.open(app.qx, geneLesson)
  // Opening sends the waiting answer first, since this lesson cannot go on offline, and then
  // reports that the retake has moved on.
  expect(reopened.hasMovedOn).toBe(true)
  expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ answerid: 1042 }] }])
})

test('a downloaded lesson does not wait for a silent site', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  await practiceSite.fault({ hold: true })
  // Waiting for the site anew at each page would take longer.
  const played = await within(waitLimit, play(moves.slice(0, 5)))
  expect(played?.steps).toHaveLength(5)
  expect(await hasWaiting()).toBe(true)
})

test('the next page does not wait for a site that falls silent before it is read', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const { retake } = await openQuestion()
  // Set only after the launch, so the player still takes the site to be reachable when it asks for
  // page 105.
  await practiceSite.fault({ hold: true })
  const next = await within(waitLimit, retake.getPageData(105))
  expect(next).toMatchObject({ page: { id: 105 } })
})

test('a retake finished offline and reopened online is ended once, with the report of the site', async () => {
  await playOffline()
  const retake = await Retake.open(app.qx, geneLesson)
  // The end stored on the device makes the launch lead straight there, instead of beginning a new
  // retake.
  expect((await retake.launch()).pageId).toBe(LESSON_EOL)
  expect((await retake.finish(false))?.data.reviewlesson).toBeDefined()
  await expectWholeRetakeOnSite()
  // Nothing is noted for a later review, because the player has shown the report itself. After a
  // synchronisation outside the player, the note is there.
  expect(await app.qx.$qxaModLessonOffline.getRetakeFinishedInSync(1)).toBeUndefined()
})

test('a retake that was left at its end is only finished once its pages are sent', async () => {
  await playOffline()
  // Takes away the stored end but not the answers, so the synchronisation sends the pages and
  // leaves the retake open on the site.
  await app.qx.$qxaModLessonOffline.deleteRetake(1)
  await sync()
  const launches = () => practiceSite.requests('mod_lesson_launch_attempt')
  const earlier = await launches()
  const retake = await Retake.open(app.qx, geneLesson)
  expect((await retake.launch(LESSON_EOL)).pageId).toBe(LESSON_EOL)
  await retake.finish(false)
  // Launching at the end must send no request, as it would begin a retake with nothing left to
  // play.
  expect(await launches()).toEqual(earlier)
  await expectWholeRetakeOnSite()
})

test.each([true, false])(
  'a retake that was finished on the site meanwhile is discarded with one warning (retakes allowed: %s)',
  async (retake) => {
    await practiceSite.change({ lessons: { 1: { settings: { retake } } } })
    await playOffline()
    // Calls the service directly, past the player and its storage, to stand for another device.
    await app.qx.$qxaModLesson.finishRetakeOnline(1, false, {})
    const { warnings, updated } = await sync()
    // The warning quotes the typed answers of pages 111 and 114, so the user does not lose the
    // text along with the discarded retake.
    expect(warnings).toEqual([
      expect.stringMatching(/already been finished.*“.*The Ribosome.*To keep it safe/),
    ])
    expect([updated, await hasWaiting()]).toEqual([false, false])
  },
)

test.each([
  ['has closed', { deadline: 1 }],
  ['is protected by a password', { password: 'helix' }],
])(
  'whoever has played offline a lesson that then %s is told that it waits',
  async (why, change) => {
    await playOffline()
    await practiceSite.change({ lessons: { 1: change } })
    // Rejects without a reason to show; the explanation is stored as a warning, and the answers
    // stay on the device.
    await expect(sync()).rejects.toBeUndefined()
    expect(await app.qx.$qxaModLessonSync.getSyncWarnings(1)).toEqual([
      expect.stringContaining(why),
    ])
    expect(await hasWaiting()).toBe(true)
  },
)

test('the warning about a refused page outlasts a run that then fails', async () => {
  await playOffline()
  // A refusal is the site's verdict on the page, so it leads to a warning, while the 502 on
  // finishing only breaks off the run. The second run has to pass on the warning of the first.
  await practiceSite.fault({
    on: process,
    times: 1,
    refuse: { errorcode: 'no', message: 'Not so.' },
  })
  await practiceSite.fault({ on: finish, times: 1, status: 502 })
  await expect(sync()).rejects.not.toBeInstanceOf(Error)
  expect((await sync()).warnings).toEqual([expect.stringContaining('Not so.')])
})

test.each([true, false])(
  'a download (alone: %s) starts no timed retake; one that was started goes on offline',
  async (single) => {
    await app.qx.$qxaModLesson.storePassword(2, 'lens&light')
    await downloadLesson(app.qx, timedLesson.moduleId, single)
    expect(await retakesOnSite(2)).toEqual([])
    // Opens a new player each time, so the three calls show what a user meets offline, on a slow
    // site, and offline after the start.
    const start = async () => {
      const retake = await Retake.open(app.qx, timedLesson)
      const { pageId } = await retake.launch()
      return { endTime: await retake.readEndTime(), ...(await retake.getPageData(pageId)) }
    }
    app.goOffline()
    await expect(start()).rejects.toMatch(/time limit.* connection/)
    app.goOnline()
    // A slow site, too, can start the clock.
    await practiceSite.fault({ on: 'get_lesson_access_information', delay: 500 })
    // Makes the site look silent, so that the launch has to try it again instead of refusing to
    // start the clock.
    const isSilent = vi.spyOn(app.qx.$qxWS, 'isSilent').mockReturnValue(true)
    const { endTime = 0 } = await start()
    isSilent.mockRestore()
    const [{ starttime }] = await retakesOnSite(2)
    // The limit is 300 seconds. The player that launched counts from its own launch if that is
    // later than the site's start, so the end may lie somewhat after `starttime + 300`. A missing
    // end becomes 0 and fails here.
    expect(Math.abs(endTime - starttime - 300)).toBeLessThan(100)
    app.goOffline()
    // This player has not launched the timer itself, so it takes the stored start as it is and the
    // end is exact.
    expect(await start()).toMatchObject({
      endTime: starttime + 300,
      page: { title: 'Before you start' },
    })
  },
)

test.each([
  { on: process, status: 502 },
  { on: process, lose: true },
  { on: finish, status: 502 },
  { on: finish, lose: true },
])('an online-only lesson counts once what is tried again after %o', async (fault) => {
  await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts: false } } } })
  const { retake, shown } = await openQuestion()
  await practiceSite.fault({ ...fault, times: 1 })
  const answer = () => retake.processPage(shown, { answerid: '1042' })
  // Tries once more after a failure. If the reply was lost, the site's count for page 104 is 1
  // against 0 before sending, so the player takes the next page from the site instead of sending
  // again.
  expect((await answer().catch(answer)).newpageid).toBe(105)
  // If the first end was carried out, the second try finds the retake ended and sends nothing;
  // another end would finish a new, empty retake.
  await retake.finish(false).catch(() => retake.finish(false))
  expect(await retakesOnSite(1)).toMatchObject([{ isFinished: true, attempts: [{ pageid: 104 }] }])
})

test('an answer counts once although the site did not count the attempts at the start', async () => {
  await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts: false } } } })
  const counts = 'get_questions_attempts'
  await practiceSite.fault({ on: counts, status: 502 })
  const { retake, shown } = await openQuestion()
  const answer = () => retake.processPage(shown, { answerid: '1042' })
  await expect(answer()).rejects.toBeTruthy()
  // Without a count from before, a lost reply could not be told from a lost request, so the answer
  // is held back.
  expect(await practiceSite.requests(process)).toEqual([])
  await practiceSite.clearFaults()
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  // The failed count was not kept, so this answer reads it anew, and its own lost reply can then
  // be recognised.
  expect((await answer().catch(answer)).newpageid).toBe(105)
  expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }] }])
})

test('a second answer arrives although the database of the site was down at the first try', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const { retake, shown } = await openQuestion()
  await retake.processPage(shown, { answerid: '1041' })
  app.goOffline()
  await retake.processPage(shown, { answerid: '1042' })
  app.goOnline()
  const refuse = { errorcode: 'dmlreadexception', message: 'Error reading from database' }
  for (const on of ['get_questions_attempts', process]) await practiceSite.fault({ on, refuse })
  await sync().catch(() => {})
  // One request is the first answer and the other the refused try, which proves that the run got
  // as far as sending.
  expect(await practiceSite.requests(process)).toHaveLength(2)
  await practiceSite.clearFaults()
  await sync()
  // The site had one attempt at page 104 before, which must not be mistaken for the arrival of the
  // second. The database error must not count as a final refusal either.
  const attempts = [{ correct: 0 }, { correct: 1 }]
  expect(await retakesOnSite(1)).toMatchObject([{ attempts }])
})

test.each([{ status: 502 }, { lose: true }])(
  'a device that cannot take over leaves the retake to the site after %o',
  async (fault) => {
    const refuse = { errorcode: 'no', message: 'Not for you.' }
    // The device needs the possible jumps to judge an answer, so without them it cannot take the
    // retake over.
    await practiceSite.fault({ on: 'pages_possible_jumps', refuse })
    const { retake, shown } = await openQuestion()
    await practiceSite.fault({ ...fault, on: process, times: 1 })
    const answer = () => retake.processPage(shown, { answerid: '1042' })
    await expect(answer()).rejects.toThrow(refuse.message)
    expect((await answer()).newpageid).toBe(105)
    expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }] }])
  },
)

test('an answer that the device has stored counts, although its score cannot be worked out', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const { retake, shown } = await openQuestion()
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  // Set after `openQuestion`, which needs this method itself.
  vi.spyOn(app.qx.$qxaModLesson, 'getPageData').mockRejectedValue(undefined)
  expect((await retake.processPage(shown, { answerid: '1042' })).newpageid).toBe(105)
  expect(await hasWaiting()).toBe(true)
})

test('an answer that failed is sent again where the site does not tell what it has', async () => {
  const refuse = { errorcode: 'no', message: 'Not for you.' }
  await practiceSite.change({ lessons: { 1: { settings: { allowofflineattempts: false } } } })
  // Unlike a failed request for the count, a refusal does not hold the answer back. With no count
  // to compare, the repeated answer is sent rather than taken as arrived.
  await practiceSite.fault({ on: 'get_questions_attempts', refuse })
  const { retake, shown } = await openQuestion()
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  const answer = () => retake.processPage(shown, { answerid: '1042' })
  await answer().catch(answer)
  expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }] }])
})

test('the end of a retake is on the device while older answers are still being sent', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  app.goOffline()
  const { retake, shown } = await openQuestion()
  await retake.processPage(shown, { answerid: '1042' })
  app.goOnline()
  // Taken before the spy replaces the method, as the replacement would otherwise call itself;
  // `bind` keeps the service as `this`.
  const processPage = app.qx.$qxaModLesson.processPageOnline.bind(app.qx.$qxaModLesson)
  const isKept = vi.fn(() => app.qx.$qxaModLessonOffline.hasFinishedRetake(1))
  vi.spyOn(app.qx.$qxaModLesson, 'processPageOnline').mockImplementation(async (...args) => {
    // Looks at the storage just before the older answer goes out, the moment from which a restart
    // could otherwise lose the end.
    await isKept()
    return processPage(...args)
  })
  await retake.finish(false)
  expect(isKept).toHaveResolvedWith(true)
  expect(await retakesOnSite(1)).toMatchObject([{ isFinished: true, attempts: [{ pageid: 104 }] }])
})

test('limits of 0 that are sent as text limit nothing', async () => {
  // The text '0' is truthy in JavaScript, so a plain check would treat it as a limit. The five
  // moves include two answers to page 104, and each one must be stored.
  const settings = { maxattempts: '0', timelimit: '0' } as object
  await practiceSite.change({ lessons: { 1: { settings } } })
  await playOffline(moves.slice(0, 5))
  expect(await app.qx.$qxaModLessonOffline.attempts.list()).toHaveLength(5)
})

test('an answer given offline arrives although another device has answered the page meanwhile', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const { retake, shown } = await openQuestion()
  app.goOffline()
  await retake.processPage(shown, { answerid: '1042' })
  app.goOnline()
  // Raises the count for page 104 to 1 while 1042 waits. That answer was given offline and never
  // sent, so the higher count says nothing about it.
  await app.qx.$qxaModLesson.processPageOnline(1, 104, { answerid: '1041' }, {})
  await sync()
  expect(await retakesOnSite(1)).toMatchObject([{ attempts: [{ pageid: 104 }, { pageid: 104 }] }])
})

test('what another device has begun a moment ago can be continued', async () => {
  const { $qxaModLesson: lessons } = app.qx
  const lesson = await lessons.getLessonById(2, 1)
  // Asks before the retake begins, so the second call fails if it merely repeats what this one has
  // learnt.
  expect(await readEntry(app.qx, lesson)).toMatchObject({ canContinue: false })
  await lessons.launchRetake(1, undefined, {})
  await lessons.processPageOnline(1, 101, { jumpto: '102' }, {})
  expect(await readEntry(app.qx, lesson)).toMatchObject({ canContinue: true })
})

test.each([true, false])(
  'an end whose reply was lost is not repeated by showing it again (retakes allowed: %s)',
  async (retake) => {
    await practiceSite.change({ lessons: { 1: { settings: { retake } } } })
    await playOffline()
    await practiceSite.fault({ on: finish, lose: true, times: 1 })
    await expect(sync()).rejects.toBeDefined()
    if (retake) {
      await app.qx.$qxaModLesson.getAccessInformation(1, { cache: 'never' })
      app.goOffline()
      // Opens the player and shows the end again without a move. This must not leave an end that
      // the next run would send as a second one.
      await play([])
      app.goOnline()
    }
    expect((await sync()).warnings).toEqual([])
    await expectWholeRetakeOnSite()
  },
)

test('who has finished a retake on another device is told so, and finishes no empty one', async () => {
  // Both players are opened before the retake ends, so both still hold the old number of attempts.
  const [answering, ending] = [
    await Retake.open(app.qx, geneLesson),
    await Retake.open(app.qx, geneLesson),
  ]
  await answering.launch()
  const { page, ...data } = await answering.getPageData(104)
  if (!page) throw new Error('The page is missing.')
  await app.qx.$qxaModLesson.finishRetakeOnline(1, false, {})
  expect(await ending.finish(false)).toBeUndefined()
  await expect.element(shownText(/already been finished/)).toBeVisible()
  // Still one retake: the second player has looked for an end before sending its own.
  expect(await retakesOnSite(1)).toHaveLength(1)

  await answering.processPage({ ...data, page }, { answerid: '1041' })
  await expect.element(shownText(/counts for a new attempt/)).toBeVisible()
  // After the notice the player has read the new number of attempts, so this ends the new retake
  // and does not take the earlier end for its own.
  expect(await answering.finish(false)).toBeDefined()
})

test('a retake that has ended on the site is not played again from the cache', async () => {
  await downloadLesson(app.qx, geneLesson.moduleId)
  const failure = { on: 'get_lesson_access_information', status: 502 }
  // From the second move on, the site no longer tells how far the user is. The device then has to
  // keep its own note of the end, or the stale state in the cache would begin the retake again.
  await play(moves, (index) => index === 1 && practiceSite.fault(failure))
  app.goOffline()
  expect((await (await Retake.open(app.qx, geneLesson)).launch()).pageId).toBe(LESSON_EOL)
  app.goOnline()
  await practiceSite.clearFaults()
  expect((await sync()).warnings).toEqual([])
  await expectWholeRetakeOnSite()
})
