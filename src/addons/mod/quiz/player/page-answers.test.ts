/*
 * Checks which answers reach the practice site when windows, devices, auto-saves and lost replies
 * get in each other's way. Most tests open the page through `openWindow`, save through the session
 * and compare with `answersOnSite`, which synchronises first. Faults on the practice site hold,
 * fail or lose a call, and polling its requests fixes the order in which calls overlap. The last
 * tests look at the picking and matching of answers more directly, with forms and markup made for
 * them.
 */
import { expect, test, vi } from 'vitest'
import { getAnswersFromForm } from '@/core/components/question/form'
import { parseInertly } from '@/core/util/inert'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { QuestionForm } from '@/testing/questions'
import { bank, typeOf } from '../../../../../practice-site/questions/index.ts'
import { Preflight } from '../accessrules/preflight'
import { atStepOf, classifyAnswersInQuestions, isOwnStep } from '../sync/answers'
import { attemptOnSite } from '../testing'
import type { QuizQuestion } from '../wire'
import { PageAnswers } from './page-answers'
import { openAttempt, readStart } from './start'

const app = setUpActivityTests()

const item = { instance: 1, courseid: 2 }
/**
 * The number after the colon is the slot, so these are the fields of questions 1 and 2.
 */
const [choice, text] = ['q1:1_answer', 'q1:2_answer']

/** Opens the first page as another window or device does, and saves its form with changes. */
async function openWindow() {
  const start = await readStart(app.qx, { courseid: item.courseid, quizid: item.instance })
  const session = await openAttempt(app.qx, start, new Preflight(app.qx, ''))
  const { questions } = await session.openPage(0)
  const markup = questions.map(({ html }) => html).join('')
  const form = getAnswersFromForm(parseInertly(markup))
  // `Object.assign` writes into `form`, so changes add up over the calls. A later `save()` without
  // changes hands in the same form again, with all that was typed before.
  const save = (changes = {}) =>
    session.processAttempt(session.pickAnswers(Object.assign(form, changes)))
  return { session, save }
}

async function answersOnSite() {
  // Sends what is still waiting on the device. Without it, the tests that play on the device would
  // read a site that has no answers yet.
  await app.qx.$qxaModQuizSync.sync(item)
  const { responses } = await attemptOnSite()
  return responses.slice(0, 2).map(({ answer }) => answer)
}

const modes = [
  ['on the site', 0],
  ['on the device', 1],
] as const

const playIn = (allowofflineattempts: number) =>
  practiceSite.change({ quizzes: { 1: { settings: { allowofflineattempts } } } })

test.each(modes)('two windows save what each has answered %s', async (_, isOffline) => {
  await playIn(isOffline)
  // Both windows open before either saves, so each starts from the same unanswered page.
  const [first, second] = [await openWindow(), await openWindow()]
  await first.save({ [text]: 'blue' })
  await second.save({ [choice]: '0' })
  // The first window still shows question 1 as unanswered. Its second save must not carry that
  // over the '0' of the other window.
  await first.save()
  expect(await answersOnSite()).toEqual(['0', 'blue'])
})

test('a newer answer on the site gives way only to a user who knows of it', async () => {
  const [first, second] = [await openWindow(), await openWindow()]
  await first.save({ [text]: 'blue' })
  // Only question 2 is reported. The choice from the same call is saved all the same, as the '0'
  // below shows.
  await expect(second.save({ [text]: 'red', [choice]: '0' })).rejects.toMatchObject({
    error: { message: expect.stringMatching(/Questions: 2$/) },
  })
  // The form still contains 'red', but an answer that was turned down is not sent again unless the
  // user changes it. So 'blue' stays until 'green' is typed.
  await second.save()
  expect(await answersOnSite()).toEqual(['0', 'blue'])
  await second.save({ [text]: 'green' })
  expect(await answersOnSite()).toEqual(['0', 'green'])
})

test('an auto-save that succeeds late leaves newer answers on the device', async () => {
  const { session, save } = await openWindow()
  await practiceSite.fault({ on: 'mod_quiz_save_attempt', hold: true })
  // `pickAnswers` gets a bare object here instead of the whole form, so the sequence check has to
  // be added by hand.
  const check = { 'q1:2_:sequencecheck': '1' }
  const saving = session.saveAttempt(session.pickAnswers({ [text]: 'blue', ...check }))
  // Goes on only once the auto-save is at the site and held there. Otherwise the submission could
  // overtake it.
  await expect.poll(() => practiceSite.requests('mod_quiz_save_attempt')).toHaveLength(1)
  // The submission fails once, which leaves 'green' on the device alone. When the held auto-save
  // of 'blue' succeeds later, it must not remove that newer answer.
  await practiceSite.fault({ on: 'mod_quiz_process_attempt', status: 502, times: 1 })
  await expect(save({ [text]: 'green' })).rejects.toBeTruthy()
  await practiceSite.clearFaults()
  await saving
  expect(await answersOnSite()).toEqual([undefined, 'green'])
})

test.each(['arrives', 'arrives without a reply', 'is that of a button'])(
  'an auto-save that comes after a submission changes nothing when that %s',
  async (how) => {
    // The button's case needs a behaviour that has one, and it is set before the window opens the
    // attempt.
    const settings = { preferredbehaviour: 'adaptive' }
    if (how === 'is that of a button') await practiceSite.change({ quizzes: { 1: { settings } } })
    const { session, save } = await openWindow()
    await practiceSite.fault({ on: 'mod_quiz_save_attempt', hold: true })
    const check = { 'q1:2_:sequencecheck': '1' }
    const saving = session.saveAttempt(session.pickAnswers({ [text]: 'blue', ...check }))
    await expect.poll(() => practiceSite.requests('mod_quiz_save_attempt')).toHaveLength(1)
    if (how === 'arrives without a reply') {
      // The site processes this submission but its reply is lost, so the save rejects although
      // 'green' has arrived.
      await practiceSite.fault({ on: 'mod_quiz_process_attempt', lose: true, times: 1 })
      await expect(save({ [text]: 'green' })).rejects.toBeTruthy()
    } else if (how === 'arrives') {
      await save({ [text]: 'green' })
    } else {
      const answers = session.pickAnswers({ [text]: 'green', ...check })
      await session.pressButton(answers, { 'q1:2_-submit': '1' })
    }
    await practiceSite.clearFaults()
    await saving
    // Slots count from zero here, so index 1 is question 2. An undefined `autosaved` shows that
    // the late 'blue' has left nothing behind.
    const { autosaved, response } = (await attemptOnSite()).usage.slots[1]
    expect([autosaved, response.answer]).toEqual([undefined, 'green'])
  },
)

test('an answer that was changed back is submitted only after the auto-save of the one in between', async () => {
  const { session, save } = await openWindow()
  await practiceSite.fault({ on: 'mod_quiz_save_attempt', hold: true })
  const check = { 'q1:2_:sequencecheck': '1' }
  const saving = session.saveAttempt(session.pickAnswers({ [text]: 'blue', ...check }))
  await expect.poll(() => practiceSite.requests('mod_quiz_save_attempt')).toHaveLength(1)
  // Not awaited: the submission waits for the held auto-save, which is released only further down,
  // so awaiting it here would never end.
  const submitting = save({ [text]: '' })
  const { $qxaModQuiz: quizzes, $qxaModQuizOffline: device } = app.qx
  // The answers are stored on the device before they are sent. Once the empty text is there, the
  // submission is under way.
  await expect.poll(() => device.getAttemptAnswers(1)).toMatchObject({ [text]: '' })
  // Reading past the cache takes a round trip to the site while the auto-save is still held. A
  // submission that did not wait could arrive in that time.
  await quizzes.getUserAttempts(item.instance, { cache: 'never' })
  await practiceSite.clearFaults()
  await Promise.all([saving, submitting])
  const { autosaved, response } = (await attemptOnSite()).usage.slots[1]
  expect([autosaved, response]).toEqual([undefined, {}])
})

test('a page that one window could not send stays on the device when another saves its own', async () => {
  const [first, second] = [await openWindow(), await openWindow()]
  await practiceSite.fault({ on: 'mod_quiz_process_attempt', status: 502, times: 1 })
  await expect(first.save({ [text]: 'blue' })).rejects.toBeTruthy()
  await second.save({ [choice]: '0' })
  expect(await answersOnSite()).toEqual(['0', 'blue'])
  // The synchronisation has sent the first window's answer, so no attempt may be left on the
  // device.
  expect(await app.qx.$qxaModQuizOffline.getAllAttempts()).toEqual([])
})

test('an answer that was saved and then taken back is saved once more', async () => {
  const { session, save } = await openWindow()
  await session.saveAttempt(session.pickAnswers({ [text]: 'blue', 'q1:2_:sequencecheck': '1' }))
  // The empty text equals what the page was opened with. Compared with the page alone it would
  // count as unchanged, and the auto-saved 'blue' would stay.
  await save({ [text]: '' })
  const { autosaved, response } = (await attemptOnSite()).usage.slots[1]
  expect([autosaved, response]).toEqual([undefined, {}])
})

test('what only an auto-save has brought to the site is submitted with the page', async () => {
  const { session } = await openWindow()
  await session.saveAttempt(session.pickAnswers({ [text]: 'blue', 'q1:2_:sequencecheck': '1' }))
  const next = await openWindow()
  // Nothing was changed in this window. Its page came with the auto-saved text, which still has to
  // be submitted for the status to become 'Answer saved'.
  await next.save()
  const states = (await next.session.openSummary()).map(({ status }) => status)
  expect(states.slice(0, 2)).toEqual(['Not yet answered', 'Answer saved'])
})

test('what another device has only auto-saved counts as answered on this one', async () => {
  await playIn(1)
  const { session } = await openWindow()
  const answers = { [text]: 'blue', 'q1:2_:sequencecheck': '1' }
  // Calls the site directly, past the session, so this device has no record of the answer, as if
  // another one had sent it.
  await app.qx.$qxaModQuizOnline.saveAttempt(session.attempt.id, answers, { confirmdatasaved: 1 })
  const states = (await session.openSummary()).map(({ status }) => status)
  expect(states.slice(0, 2)).toEqual(['Not yet answered', 'Answer saved'])
})

test("on a site without emoji, an answer whose reply was lost is no one else's", async () => {
  await practiceSite.change({ settings: { refusesEmoji: true } })
  const { save } = await openWindow()
  const refusal = { error: expect.stringContaining('emojis') }
  await expect(save({ [text]: 'blue 👍' })).rejects.toMatchObject(refusal)
  await practiceSite.fault({ on: 'mod_quiz_process_attempt', lose: true, times: 1 })
  await expect(save()).rejects.toBeDefined()
  // The site already has the text from the call whose reply was lost, without its emoji. This save
  // must recognise that as the user's own answer rather than reject it as one given elsewhere.
  await save()
  expect((await attemptOnSite()).responses[1].answer?.trim()).toBe('blue')
})

test('an attempt that one window has finished stays finished', async () => {
  await playIn(1)
  const [first, second] = [await openWindow(), await openWindow()]
  // Empty answers are normally skipped, but not when the attempt is finished. The second window's
  // later save has no `finish` and must not undo this one.
  await first.session.processAttempt({}, { finish: true })
  await second.save({ [text]: 'blue' })
  expect(await answersOnSite()).toEqual([undefined, 'blue'])
  expect((await attemptOnSite()).state).toBe('finished')
})

/** A field that only the site's own pages show, as for the files of an essay. */
const files = (slot: number) => `<input type="hidden" name="q7:${slot}_files" value="2">`

test('questions of every type save nothing until they are answered, and then all fields', async () => {
  const questions = Object.values(bank).filter(({ type }) => type !== 'description')
  const form = new QuestionForm(app.qx, questions, { behaviour: 'deferredcbm' })
  const shown = new Map<number, QuizQuestion>()
  // Adds two fields to each question: a hidden one that the app itself does not show, and a
  // checkbox in the question's text whose name has no question prefix. `shown` keeps the altered
  // markup, since the answers are compared with what was displayed.
  form.alter = (question) => {
    const html = question.html
      .replace('<div class="im-controls">', files(question.slot) + '$&')
      .replace(/class="qtext"[^>]*>/, '$&<input type="checkbox" name="scratch">')
    const altered = { ...question, html }
    shown.set(question.slot, altered as QuizQuestion)
    return altered
  }
  // Counts what is not ready yet: drag areas without a button and elements marked as busy. Answers
  // read before this is 0 could be incomplete.
  const countBusy = () =>
    document.querySelectorAll('.qxa-drag:not(:has([role=button])), [aria-busy=true]').length

  const responses = questions.map((question) => typeOf(question).rightResponse(question))
  // The first round leaves the questions unanswered, the second shows them with their right
  // responses. In both, the form is as it was opened, so nothing counts as changed.
  for (const given of [[], responses]) {
    given.forEach((response, index) => {
      form.usage.slots[index].response = { ...response, '-certainty': '2' }
    })
    await form.show()
    await expect.poll(countBusy).toBe(0)
    // Keeps the next check from passing for the wrong reason: an empty form would have nothing to
    // pick either.
    expect(Object.keys(form.answers).length).toBeGreaterThan(questions.length)
    const page = new PageAnswers([...shown.values()])
    expect(page.pick(form.answers)).toEqual({})
    for (const { slot, html } of shown.values()) {
      const fields = getAnswersFromForm(parseInertly(html))
      delete fields.scratch
      // `replace` does nothing when its text is not found. This makes sure that the hidden field
      // really got into the markup.
      expect(fields).toHaveProperty(`q7:${slot}_files`, '2')
      // Given a slot, `pick` returns the fields of that question even if they are unchanged,
      // including the one that the app does not show.
      expect(page.pick(form.answers, slot)).toMatchObject(fields)
    }
  }
})

test('an answer is saved with the files that its question has by then', async () => {
  const { session } = await openWindow()
  const { $qxaModQuiz: quizzes, $qxaModQuizOnline: online } = app.qx
  // Bound before the spy takes its place. Otherwise the mock would call itself.
  const read = quizzes.getAttemptData.bind(quizzes)
  // The window was opened before, so its own page lacks the attachments field. Only pages read
  // from now on have it, with the value 9.
  vi.spyOn(quizzes, 'getAttemptData').mockImplementation(async (...request) => {
    const page = await read(...request)
    const area = '<input type="hidden" name="q1:2_attachments" value="9">'
    return { ...page, questions: page.questions.map((q) => ({ ...q, html: q.html + area })) }
  })
  const process = vi.spyOn(online, 'processAttempt')
  const [check, files] = ['q1:2_:sequencecheck', 'q1:2_attachments']
  await session.processAttempt({ [text]: 'blue', [files]: '5', [check]: '1' })
  // The given '5' has become '9', and the check '1' the number 1: both come from the page as it
  // was read again for the submission.
  expect(process.mock.lastCall?.[1]).toEqual({ [text]: 'blue', [files]: '9', [check]: 1 })
})

test('an answer keeps its files when the site has made their draft area anew', () => {
  const markup = (area: number) => `<textarea name="q7:1_answer">Hello</textarea>
    <input type="hidden" name="q7:1_attachments" value="${area}">`
  const submission = { ...getAnswersFromForm(parseInertly(markup(5))), 'q7:1_:sequencecheck': '1' }
  const question = { slot: 1, type: 'essay', html: markup(9), sequencecheck: 2 }
  // The draft areas differ, 5 against 9, and so do the sequence checks, 1 against 2. The step
  // still counts as the user's own because the text is the same.
  expect(isOwnStep(question, [submission])).toBe(true)
  const [group] = classifyAnswersInQuestions(submission).values()
  // The text stays, while the area and the sequence check are those of the question as it is now.
  // The names in a group have lost their 'q7:1_' prefix.
  expect(atStepOf(question, group).answers).toEqual({
    answer: 'Hello',
    attachments: '9',
    ':sequencecheck': 2,
  })
})
