/*
 * Runs the quiz synchronisation against a practice site and checks what reaches the site, what
 * stays stored on the device and which warnings come back. The usual path is that answerOffline
 * stores answers for attempt 1, a fault or a change is put on the site, and sync runs until it
 * settles the attempt. A run that fails rejects and the answers wait for the next one; a run that
 * completes resolves and names lost work in its warnings. App, site and faults are shared within a
 * test, so the order of storing, breaking and syncing decides what it proves. Later tests cover
 * downloads and the refresh after sending.
 */
import { expect, test, vi } from 'vitest'
import { bank } from '../../../../../practice-site/questions/index.ts'
import { qxCoreDontShowError } from '@/core/constants'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { gatherPreflightData } from '../accessrules/preflight'
import { qxaModQuizEventAutomSynced } from '../constants'
import { DeviceSession } from '../player/device-session'
import { readStart } from '../player/start'
import { readingFor } from '../quiz'
import { attemptOnSite, card, download, modules, next, press, process } from '../testing'

const app = setUpActivityTests()

const item = { instance: 2, courseid: 3 }
/**
 * Answers slots 1 and 3 of the quiz. Each sequencecheck is the number that the slot had when the
 * answer was given; once moveOn raises the site's number to 2, the '1' here no longer fits.
 */
const given = {
  'q1:1_answer': '1789',
  'q1:1_:sequencecheck': '1',
  'q1:3_answer': 'Vienna',
  'q1:3_:sequencecheck': '1',
}
/**
 * Holds markup and an entity on purpose: the warning that quotes it is expected without the
 * paragraph tags but with the ampersand still escaped.
 */
const essay = {
  'q1:1_answer': '<p>Salt draws the water out &amp; the cells sag.</p>',
  'q1:1_answerformat': '1',
  'q1:1_:sequencecheck': '1',
}
/**
 * What the site holds once the given answers are in, by slot from zero: index 2 is slot 3, and the
 * empty entries are slots without an answer.
 */
const arrived = [{ answer: '1789' }, {}, { answer: 'Vienna' }, {}]

const sync = () => app.qx.$qxaModQuizSync.sync(item)
const stored = () => app.qx.$qxaModQuizOffline.getAttemptAnswers(1)
/**
 * Acts as another device that answers a slot: the response becomes Paris and the sequencecheck 2,
 * so an answer stored with '1' is out of date. Slots count from 1 but the array from 0, so
 * moveOn(3) edits slots[2].
 */
const moveOn = async (slot: number) => {
  const { usage } = await attemptOnSite()
  Object.assign(usage.slots[slot - 1], { sequencecheck: 2, response: { answer: 'Paris' } })
  await practiceSite.change({ quizAttempts: { 1: { usage } } })
}

/** Downloads the sequential quiz and stores answers as its player does. */
async function answerOffline(finish = true, answers: Record<string, string> = given) {
  const { $qxaModQuiz: quizzes } = app.qx
  // Has to come first: the attempt is taken from the list below without a check, so one must exist
  // by then.
  await download(app, modules.sequential)
  const quiz = await quizzes.getQuizById(item.courseid, item.instance)
  const [attempt] = await quizzes.getUserAttempts(quiz.id)
  const session = new DeviceSession(app.qx, quiz, attempt, { confirmdatasaved: 1 })
  // With finish left true, the next synchronisation also closes the attempt. With false, it sends
  // the answers and the attempt stays open. The session is returned so that a test can answer
  // again over what is waiting.
  await session.processAttempt(answers, { finish })
  return session
}

// The first three rows break a read, the others the submission in three ways: an error from the
// gateway, a reply that gets lost after the site has acted, and a refusal. In the lost case the
// site has already finished the attempt, so the second run must recognise its own answers instead
// of reporting a loss.
test.each([
  ['mod_quiz_get_user_attempts', { status: 502 }],
  ['mod_quiz_get_quiz_access_information', { status: 502 }],
  ['mod_quiz_get_attempt_data', { status: 502 }],
  [process, { status: 502 }],
  [process, { lose: true }],
  [process, { refuse: { errorcode: 'no', message: 'Not now.' } }],
])('after a failure of %s (%j) the next run completes, without a warning', async (on, fault) => {
  // Stored before the fault is set, so that the fault meets the synchronisation and not the
  // download.
  await answerOffline()
  await practiceSite.fault({ on, ...fault })
  await expect(sync()).rejects.toBeDefined()
  expect(await stored()).toEqual(given)
  // These faults have no limit on their number of uses and would stop the second run too.
  await practiceSite.clearFaults()
  expect(await sync()).toMatchObject({ attemptFinished: true, warnings: [] })
  expect(await attemptOnSite()).toMatchObject({ state: 'finished', responses: arrived })
  expect(await stored()).toEqual({})
})

test('an attempt that the site refuses keeps waiting, and the user is told why', async () => {
  const { $qxaModQuizSync: service } = app.qx
  await answerOffline()
  await practiceSite.fault({ on: process, refuse: { errorcode: 'no', message: 'Not now.' } })
  // The refusal shows up twice: the run rejects, and its message is kept under the warnings id of
  // the quiz, where it can be read later.
  await expect(sync()).rejects.toBeDefined()
  expect(await service.getSyncWarnings(service.warningsIdOf(item))).toEqual([
    expect.stringContaining('Not now.'),
  ])
})

test('an attempt that ends after it was listed is given up at once, not called waiting', async () => {
  await answerOffline(false, { 'q1:1_answer': '1789', 'q1:1_:sequencecheck': '0' })
  const readPage = 'mod_quiz_get_attempt_data'
  // The download may have read pages already. Counting them first lets the poll below wait for
  // exactly one more read, the one from the synchronisation.
  const { length } = await practiceSite.requests(readPage)
  await practiceSite.fault({ on: readPage, hold: true })
  const syncing = sync()
  await expect.poll(() => practiceSite.requests(readPage)).toHaveLength(length + 1)
  // Changed while the page read is held, so the run has already listed the attempt as open and
  // meets its end halfway. Clearing the faults then lets the read go on.
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  await practiceSite.clearFaults()
  expect((await syncing).warnings).toEqual([expect.stringContaining('was discarded')])
})

test('an answer that is changed after a lost reply is still sent', async () => {
  const session = await answerOffline(false)
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  // The lost submission left Vienna on the site. Wien replaces it on the device, so the second run
  // may not conclude from the earlier arrival that nothing is left to send.
  await session.processAttempt({ 'q1:3_answer': 'Wien' })
  expect(await sync()).toMatchObject({ attemptFinished: false, warnings: [] })
  expect((await attemptOnSite()).responses[2]).toEqual({ answer: 'Wien' })
})

test('a question changed on the site is reported, and no second try closes the attempt', async () => {
  await answerOffline()
  // The stored answer for slot 3 has check 1 while the site is now at 2, so it may not overwrite
  // Paris.
  await moveOn(3)
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  expect((await sync()).warnings).toEqual([expect.stringContaining('was not finished')])
  // Slot 1 still gets its 1789. The with call returns a copy, which leaves the shared list intact
  // for other tests.
  expect(await attemptOnSite()).toMatchObject({
    state: 'inprogress',
    responses: arrived.with(2, { answer: 'Paris' }),
  })
})

test('an answer over a waiting one does not replace what the site has got since', async () => {
  const session = await answerOffline(false)
  await moveOn(3)
  await download(app, modules.sequential)
  // The check 2 fits the site, since the quiz was downloaded again after moveOn. Still, this
  // answer was put over Vienna, which waited with check 1, so it is discarded and Paris stays.
  await session.processAttempt({ 'q1:3_answer': 'Wien', 'q1:3_:sequencecheck': '2' })
  expect((await sync()).warnings).toEqual([expect.stringContaining('were discarded')])
  expect((await attemptOnSite()).responses[2]).toEqual({ answer: 'Paris' })
})

// The columns are a title, changes to the quiz, the answers and the words that the warning must
// quote. An unclosed tag in a short answer is text and comes back escaped, while an essay loses
// its tags.
test.each([
  ['answers', {}, { ...given, 'q1:3_answer': '<b>Vienna' }, '“&lt;b&gt;Vienna”'],
  ['essay', { pages: [[bank.wilting]] }, essay, '“Salt draws the water out &amp; the cells sag.”'],
])(
  'an attempt that was closed on the site without its %s is given up with a warning that has them',
  async (_, quiz, answers, words) => {
    // Set before the download, so that the device gets the quiz with these pages.
    await practiceSite.change({ quizzes: { 2: quiz } })
    await answerOffline(true, answers)
    // Fails once and without reaching the attempt, so the site later closes it with neither answer
    // in it.
    await practiceSite.fault({ on: process, status: 502, times: 1 })
    await expect(sync()).rejects.toBeDefined()
    await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
    expect((await sync()).warnings).toEqual([expect.stringMatching(`was discarded.*${words}`)])
    expect(await stored()).toEqual({})
  },
)

test('of an attempt that was finished on another device, only the answers that the site lacks are called lost', async () => {
  await answerOffline(true, { ...given, 'q1:1_answer': 'In summer' })
  const { usage } = await attemptOnSite()
  Object.assign(usage.slots[0], { response: { answer: 'In summer' } })
  Object.assign(usage.slots[2], { response: { answer: 'Paris' } })
  await practiceSite.change({ quizAttempts: { 1: { usage, state: 'finished' } } })
  // The pattern allows one quotation up to the end of the text. In summer is on the site as well,
  // so a warning that quoted it too would not match.
  expect((await sync()).warnings).toEqual([expect.stringMatching(/was discarded[^“]*“Vienna”$/)])
  expect(await practiceSite.requests('get_attempt_review')).toHaveLength(1)
})

test.each([
  ['answers, and a review', given, {}],
  ['an essay, and a review', essay, { pages: [[bank.wilting]] }],
  ['answers, but no review', given, { forbidsReview: true }],
])('a finish that arrived without a reply is no lost work, with %s', async (_, answers, quiz) => {
  await practiceSite.change({ quizzes: { 2: quiz } })
  await answerOffline(true, answers)
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  // A gateway page that looks like a success: status 200, but a body that is no review. It must
  // not be read as a review without answers, which would turn arrived work into lost work.
  const gateway = { status: 200, body: { request_id: 'a1' } }
  await practiceSite.fault({ on: 'get_attempt_review', times: 1, ...gateway })
  // The run has to fail with an ordinary rejection value, not with an Error thrown by code that
  // stumbled over the odd body. The third run then reads the attempt properly.
  await expect(sync()).rejects.not.toBeInstanceOf(Error)
  expect(await sync()).toMatchObject({ attemptFinished: true, warnings: [] })
})

test('a finish without answers that arrived without a reply is no lost work', async () => {
  // With no answers there is nothing to look for: hasArrived returns true for an empty set before
  // it reads the attempt, unless the attempt was abandoned.
  await answerOffline(true, {})
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  expect(await sync()).toMatchObject({ attemptFinished: true, warnings: [] })
})

test('without a review, an attempt that the site finished when its time ran out is given up with a warning', async () => {
  const timeclose = Math.floor(Date.now() / 1000)
  await practiceSite.change({ quizzes: { 2: { forbidsReview: true, settings: { timeclose } } } })
  await answerOffline()
  await practiceSite.fault({ on: process, status: 502, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  // The attempt ends 60 seconds after the closing time, which marks an end by the clock and not by
  // the submission. With no review to compare, that time is the evidence that the answers are
  // missing.
  const finished = { state: 'finished', timefinish: timeclose + 60 }
  await practiceSite.change({ quizAttempts: { 1: finished } })
  expect((await sync()).warnings).toEqual([expect.stringContaining('was discarded')])
})

test('without a review, what the site has refused is not taken for sent when the attempt ends elsewhere', async () => {
  await practiceSite.change({ quizzes: { 2: { forbidsReview: true } } })
  await answerOffline()
  // A refusal is a reply, so it is known that the site did not take the answers. Without that
  // knowledge, the later end of the attempt could pass for the result of this submission.
  const refuse = { errorcode: 'no', message: 'Not now.' }
  await practiceSite.fault({ on: process, refuse, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  expect((await sync()).warnings).toContainEqual(expect.stringContaining('was discarded'))
})

test('a site without emoji gets the finished attempt, and its lost reply counts as one', async () => {
  // What the site ends up with differs from what was typed: Vienna with an emoji arrives as
  // Vienna. After the lost reply, the comparison must therefore use the text as it was sent, or
  // the work would seem lost.
  await answerOffline(true, { ...given, 'q1:1_answer': '😀', 'q1:3_answer': 'Vienna 👍' })
  await practiceSite.change({ settings: { refusesEmoji: true } })
  await expect(sync()).rejects.toBeDefined()
  await practiceSite.fault({ on: process, lose: true, times: 1 })
  await expect(sync()).rejects.toBeDefined()
  expect(await sync()).toMatchObject({ attemptFinished: true, warnings: [] })
  const { responses, state } = await attemptOnSite()
  expect([state, responses[2]?.answer?.trim()]).toEqual(['finished', 'Vienna'])
})

test.each([
  [true, 'finished'],
  [false, 'overdue'],
])(
  'answers for an attempt that is overdue by now do not hold it up, and their loss is told (finished: %s)',
  async (finish, state) => {
    // Set before answering, because answers are also copied to the site as they are given. A copy
    // that got through would leave nothing to lose.
    await practiceSite.fault({ on: 'mod_quiz_save_attempt', status: 502 })
    await answerOffline(finish)
    // Closed 100 seconds ago with 600 seconds of grace, so the attempt is overdue and can still be
    // submitted, but new answers come too late.
    const settings = { timeclose: Math.floor(Date.now() / 1000) - 100, graceperiod: 600 }
    await practiceSite.change({ quizzes: { 2: { settings } } })
    expect((await sync()).warnings).toEqual([expect.stringContaining('after the time')])
    expect(await attemptOnSite()).toMatchObject({ state })
    expect(await stored()).toEqual({})
  },
)

test.each([false, true])(
  'answers that the site ignores as it finishes an attempt are not taken for sent (no review: %s)',
  async (forbidsReview) => {
    const { $qxaModQuizOnline: online } = app.qx
    await answerOffline()
    const timeclose = Math.floor(Date.now() / 1000) - 20
    await practiceSite.change({ quizzes: { 2: { forbidsReview, settings: { timeclose } } } })
    // Bound before the spy replaces the method, so the mock reaches the real one and does not call
    // itself.
    const send = online.processAttempt.bind(online)
    // Drops the answers on the way. The site finishes the attempt and replies as usual, so the
    // reply alone cannot prove that it took them.
    vi.spyOn(online, 'processAttempt').mockImplementation((id, _answers, ...more) =>
      send(id, {}, ...more),
    )
    expect((await sync()).warnings).toEqual([expect.stringContaining('after the time')])
  },
)

test('without a review, answers that were sent in time are not late when only their reply is', async () => {
  const { $qxaModQuizOnline: online } = app.qx
  const timeclose = Math.floor(Date.now() / 1000) + 60
  await practiceSite.change({ quizzes: { 2: { forbidsReview: true, settings: { timeclose } } } })
  await answerOffline()
  const send = online.processAttempt.bind(online)
  // The clock moves once the request has settled: sent 60 seconds before closing, the answers get
  // their reply about 30 seconds after it. Judging by the time of the reply alone would call them
  // late.
  vi.spyOn(online, 'processAttempt').mockImplementation((...submission) =>
    send(...submission).finally(() => app.passTime(90)),
  )
  expect(await sync()).toMatchObject({ attemptFinished: true, warnings: [] })
})

test('what is saved on the device is on the site when that closes the attempt, and no loss is told', async () => {
  await practiceSite.change({ quizzes: { 2: { forbidsReview: true } } })
  await answerOffline(false)
  const { $qxaModQuizOffline: device } = app.qx
  // Waits until slots 1 and 3 are recorded as copied to the site. If the quiz closed earlier, the
  // answers would not be there.
  await expect.poll(() => device.getAllAttempts()).toMatchObject([{ copied: [1, 3] }])
  const settings = { timeclose: Math.floor(Date.now() / 1000) - 100 }
  await practiceSite.change({ quizzes: { 2: { settings } } })
  expect(await sync()).toMatchObject({ attemptFinished: true, warnings: [] })
  expect(await attemptOnSite()).toMatchObject({ state: 'finished', responses: arrived })
})

test('without a review, answers that were copied to the site before others are not called lost', async () => {
  await practiceSite.change({ quizzes: { 2: { forbidsReview: true } } })
  const session = await answerOffline(false, { ...given, 'q1:1_answer': 'In summer' })
  const { $qxaModQuizOffline: device } = app.qx
  await expect.poll(() => device.getAllAttempts()).toMatchObject([{ copied: [1, 3] }])
  // From here copies fail, so Wien stays on the device while In summer is known to be on the site.
  // That is why the warning quotes just Wien, even with no review to compare.
  await practiceSite.fault({ on: 'mod_quiz_save_attempt', status: 502 })
  await session.processAttempt({ 'q1:3_answer': 'Wien', 'q1:3_:sequencecheck': '1' })
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  expect((await sync()).warnings).toEqual([expect.stringMatching(/was discarded[^“]*“Wien”$/)])
})

test('without a review, an answer that was changed while the site got the old one is called lost', async () => {
  await practiceSite.change({ quizzes: { 2: { forbidsReview: true } } })
  await practiceSite.fault({ on: 'mod_quiz_save_attempt', hold: true })
  const session = await answerOffline(false)
  await expect.poll(() => practiceSite.requests('mod_quiz_save_attempt')).toHaveLength(1)
  // Changes slot 3 while the held request still carries Vienna. When that request succeeds, slot 1
  // counts as copied but slot 3 does not, since the device now holds something else.
  await session.keep({ 'q1:3_answer': 'Wien', 'q1:3_:sequencecheck': '1' })
  await practiceSite.clearFaults()
  const { $qxaModQuizOffline: device } = app.qx
  await expect.poll(() => device.getAllAttempts()).toMatchObject([{ copied: [1] }])
  await practiceSite.change({ quizAttempts: { 1: { state: 'finished' } } })
  expect((await sync()).warnings).toEqual([expect.stringMatching(/was discarded[^“]*“Wien”$/)])
})

test('an attempt that was only submitted offline is finished on the site', async () => {
  await answerOffline(true, {})
  expect(await sync()).toMatchObject({ attemptFinished: true })
})

test('answers that no handler can judge keep waiting', async () => {
  await answerOffline()
  // No question type has a handler now, so nothing can tell whether the answers may be sent. The
  // run must stop before it submits anything and keep them.
  vi.spyOn(app.qx.$qxQuestionDelegate, 'getRegistered').mockReturnValue(undefined)
  await expect(sync()).rejects.toContain('not supported')
  expect(await stored()).toEqual(given)
  expect(await practiceSite.requests(process)).toEqual([])
})

test('the periodic task sends while nobody is signed in, though the refresh fails', async () => {
  await answerOffline()
  // Puts the last synchronisation at time 0, so a recent one is no reason for the periodic task to
  // pass over this quiz.
  await app.qx.$qxaModQuizSync.setSyncTime(item.instance, undefined, 0)
  // Breaks a read that belongs to the refresh after sending. The answers have arrived by then, so
  // the event must still report the finished attempt.
  await practiceSite.fault({ on: 'mod_quiz_get_user_best_grade', status: 502 })
  const listener = vi.fn()
  app.qx.$qxEvents.on(qxaModQuizEventAutomSynced, listener)
  await app.qx.$qxSitesManager.logout()
  await app.qx.$qxaModQuizSync.syncAll()
  expect(await attemptOnSite()).toMatchObject({ state: 'finished', responses: arrived })
  expect(listener).toHaveBeenCalledWith(expect.objectContaining({ attemptFinished: true }))
})

test.each([
  [false, 'downloaded'],
  [true, 'notdownloaded'],
])('after sending an attempt (finished: %s) the quiz is %s', async (finish, status) => {
  await answerOffline(finish)
  await sync()
  const siteId = app.qx.$qxSite.getId() ?? ''
  const { timemodified } = await attemptOnSite()
  // Polled, because the package record may be written after the run has resolved. The matching
  // timemodified shows that the record belongs to the attempt as the site has it now.
  await expect
    .poll(() => app.qx.$qxFilepool.getPackageData(siteId, 'qxaModQuiz', modules.sequential))
    .toMatchObject({ status, timemodified })
})

test('a synchronisation does not wait for files that need the next connection', async () => {
  await answerOffline(false)
  // A promise that never settles: if the synchronisation awaited the files, this test would time
  // out.
  const never = new Promise<never>(() => {})
  vi.spyOn(app.qx.$qxQuestionHelper, 'prefetchQuestionFiles').mockReturnValue(never)
  await sync()
  expect(await stored()).toEqual({})
})

test('a download that may not ask starts no timed attempt', async () => {
  await practiceSite.change({ quizzes: { 2: { settings: { timelimit: 600 } } } })
  const reason = { message: expect.stringContaining('timed quiz') }
  // The last argument, false, forbids questions to the user. Starting a timed attempt needs
  // consent, so the download rejects and the site must list no attempt.
  await expect(download(app, modules.sequential, false)).rejects.toMatchObject(reason)
  expect((await practiceSite.state()).quizAttempts).toEqual([])
})

test('the download of a course takes the results of a finished quiz, and the next attempt its pages', async () => {
  const rules = { confirmdatasaved: 1 }
  const { id } = await app.qx.$qxaModQuizOnline.startAttempt(2, rules)
  await app.qx.$qxaModQuizOnline.processAttempt(id, {}, rules, { finish: true })
  const reason = { message: expect.stringContaining('another attempt') }
  await expect(download(app, modules.sequential, false)).rejects.toMatchObject(reason)
  expect((await practiceSite.state()).quizAttempts).toHaveLength(1)
  app.goOffline()
  // Read offline, this shows that the review was stored although the download rejected for want of
  // another attempt.
  expect(await app.qx.$qxaModQuiz.getAttemptReview(id)).toHaveProperty('questions')
  app.goOnline()

  await app.openActivity(modules.sequential)
  await press('Re-attempt quiz')
  await card(1)
  // The connection goes once the first page is showing, so moving on works just if the new attempt
  // brought its other pages along.
  app.goOffline()
  await next(3)
})

test('the download of a finished quiz asks before it begins another attempt', async () => {
  const { $qxaModQuizOnline: online } = app.qx
  const finish = (id: number) =>
    online.processAttempt(id, {}, { confirmdatasaved: 1 }, { finish: true })
  const countAttempts = async () => (await practiceSite.state()).quizAttempts.length
  await download(app, modules.sequential)
  await finish(1)
  // The expectation is attached before Cancel is pressed, so the rejection has a handler when it
  // comes.
  const declined = expect(download(app, modules.sequential)).rejects.toBe(qxCoreDontShowError)
  await press('Cancel')
  await declined
  expect(await countAttempts()).toBe(1)

  // Not awaited yet: the download waits for the dialog, which the next line answers.
  const agreed = download(app, modules.sequential)
  await press('OK')
  await agreed
  expect(await countAttempts()).toBe(2)
})

test('a download can be read offline when a teacher has changed the access rules since', async () => {
  const { $qxaModQuiz: quizzes, $qxaModQuizOnline: online } = app.qx
  await practiceSite.change({ quizzes: { 2: { password: 'nucleus' } } })
  const rules = { confirmdatasaved: 1 }
  const { id } = await online.startAttempt(2, { ...rules, quizpassword: 'nucleus' })
  await quizzes.getAttemptData(id, 0, { ...rules, quizpassword: 'nucleus' })
  app.goOffline()
  // These rules lack the password with which the page was read online. The stored page must be
  // found all the same, as nobody can check a password offline.
  expect(await quizzes.getAttemptData(id, 0, rules, readingFor(true))).toHaveProperty('questions')
})

test('a download that outlasts the session of its user asks nobody for the password', async () => {
  const quiz = await app.qx.$qxaModQuiz.getQuizById(2, 5)
  // The site id is taken while the user is still signed in, since the request has to name its site
  // after the logout.
  const request = { quiz, rules: ['quizaccess_password'], siteId: app.qx.$qxSite.getId() }
  await app.qx.$qxSitesManager.logout()
  const asking = gatherPreflightData(app.qx, request, 'qx.core.download')
  await expect(asking).rejects.toBe(qxCoreDontShowError)
})

test('while its pages are read again after sending, the quiz does not count as downloaded', async () => {
  await answerOffline(false)
  await practiceSite.fault({ on: 'mod_quiz_view_attempt', hold: true })
  const syncing = sync()
  await expect.poll(() => practiceSite.requests('mod_quiz_view_attempt')).toHaveLength(1)
  // What a restart at this moment would find.
  const siteId = app.qx.$qxSite.getId() ?? ''
  // Read while the refresh is held but compared after it is released, so a failed comparison
  // leaves no request hanging. The answers are gone by now, and the old pages must already have
  // lost their downloaded status.
  const found = await app.qx.$qxFilepool.getPackageData(siteId, 'qxaModQuiz', modules.sequential)
  const answers = await stored()
  await practiceSite.clearFaults()
  await syncing
  expect([found.status, answers]).toEqual(['notdownloaded', {}])
})

test('a player that opens during a synchronisation whose refresh fails uses no stale pages', async () => {
  await answerOffline(false)
  await practiceSite.fault({ on: 'mod_quiz_get_user_best_grade', status: 502 })
  // Both start together, so the player opens while the answers are being sent. It must read from
  // the site, not from pages that the failing refresh left behind.
  const [, start] = await Promise.all([sync(), readStart(app.qx, { ...item, quizid: 2 })])
  expect(start.offline).toBe(false)
})

test('after sending, the attempt continues on the page on which it was left', async () => {
  const settings = { allowofflineattempts: 0 }
  await answerOffline(false)
  await app.qx.$qxaModQuizOffline.setAttemptCurrentPage(1, 1)
  await practiceSite.change({ quizzes: { 2: { settings } } })
  // The setting changed after the download, so the stored quiz data has to be dropped for the run
  // to see it.
  await app.qx.$qxaModQuiz.invalidateQuizData(item.courseid)
  // The delay makes the order visible: if the run did not wait for this request, the page checked
  // below would not be set yet.
  await practiceSite.fault({ on: 'mod_quiz_view_attempt', delay: 500 })
  await sync()
  expect(await attemptOnSite()).toMatchObject({ currentpage: 1 })
})
