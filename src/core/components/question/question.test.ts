/*
 * Exercises the question engine through booted services and a signed-in practice site. One group
 * shows questions in a `QuestionForm` and checks the answers it would send, the calls of `abort`
 * and the error messages; another saves, reads and removes records through `$qxQuestion`. The last
 * tests call the helper directly, for prefetching files and preparing answers. Services are booted
 * and signed in before each test, and mocks and sites are cleared after it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { QuestionForm } from '@/testing/questions'
import { forgetSites, signIn } from '@/testing/signed-in'
import { awkwardQuestions, bank } from '../../../../practice-site/questions/index.ts'

let qx: Services

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.changeCurrentLanguage('en')
  await signIn(qx)
})
// Mocks go first, so that the sites are forgotten with the real methods and not with a test's
// replacements.
afterEach(async () => {
  vi.restoreAllMocks()
  await forgetSites(qx)
})

describe('QxQuestion', () => {
  const spyOnErrors = () => vi.spyOn(qx.$qxUtil, 'showErrorModal').mockImplementation(() => {})

  test('says that a type is not supported, and leaves the other questions working', async () => {
    const form = await new QuestionForm(qx, [awkwardQuestions.glucose, bank.pigment]).show()
    await expect
      .element(form.slot(1))
      .toHaveTextContent('This question type is not supported by the app: formula.')
    await page.getByRole('textbox').fill('green')
    // Slot 1 adds nothing here: an unsupported type has no fields, not even a sequence check, so
    // only the second question's pair is in the form.
    expect(form.answers).toEqual({ 'q7:2_answer': 'green', 'q7:2_:sequencecheck': '1' })
    expect(form.abort).not.toHaveBeenCalled()
  })

  test('shows a type that an add-on has registered', async () => {
    const getDirectiveName = () => 'qxa-qtype-formula'
    // `getDirectiveName` is the one method a handler must have. The name it returns is the link
    // between the two registries, so the component has to be registered under the same name.
    qx.$qxQuestionDelegate.registerHandler('formula', 'qtype_formula', { getDirectiveName })
    qx.$qxQuestionComponents.register(getDirectiveName(), async () => ({
      default: () => h('input', { name: 'q7:1_answer', value: 'H2O' }),
    }))
    const form = await new QuestionForm(qx, [awkwardQuestions.glucose]).show()
    expect(form.answers['q7:1_answer']).toBe('H2O')
  })

  test('aborts a question whose component is broken, and logs the fault', async () => {
    const showError = spyOnErrors()
    const logged = vi.spyOn(console, 'error').mockReturnValue()
    const fault = new TypeError('A programming error')
    // One failed load is enough, because the type's component and those of the behaviour are
    // awaited together.
    vi.spyOn(qx.$qxQuestionComponents, 'load').mockRejectedValueOnce(fault)
    const form = await new QuestionForm(qx, [bank.pigment]).show()
    expect(form.abort).toHaveBeenCalledOnce()
    expect(showError).toHaveBeenCalledOnce()
    expect(logged).toHaveBeenCalledExactlyOnceWith(expect.any(String), fault)
  })

  // Both questions fail at nearly the same moment. `showDirectiveError` aborts each one, but shows
  // no second message within 500 ms of the first.
  test('aborts every question of an unsupported behaviour, with one message', async () => {
    const showError = spyOnErrors()
    const form = new QuestionForm(qx, [bank.pigment, bank.bacteria], { behaviour: 'guesswork' })
    await form.show()
    expect(form.abort).toHaveBeenCalledTimes(2)
    expect(showError.mock.calls).toEqual([[expect.stringMatching(/behaviour: guesswork$/)]])
  })

  // Each piece is something a reader depends on. Without `sequencecheck` the preparation itself
  // throws; without `qtext` or `type="text"` the model functions find no text or no field; and one
  // choice without its label, or one row without its select, makes `isComplete` refuse the whole
  // list.
  test.each([
    ['pigment', 'sequencecheck'],
    ['pigment', 'type="text"'],
    ['wilting', 'qtext'],
    ['powerhouse', 'for='],
    ['organelles', '<select'],
    ['onionSlide', 'formulation'],
  ] as const)('aborts %s without its %s', async (name, piece) => {
    const showError = spyOnErrors()
    const form = new QuestionForm(qx, [bank[name]])
    // Given a string, `replace` takes out the first occurrence only, so a single damaged choice or
    // row must be enough. The copy keeps the shared bank unchanged for other tests.
    form.alter = (question) => ({ ...question, html: question.html.replace(piece, '') })
    await form.show()
    expect(form.abort).toHaveBeenCalledOnce()
    expect(showError).toHaveBeenCalledWith(expect.stringMatching(/^Error processing the question/))
  })

  // The stored check is 9 and the site's is 1. Offline, the stored "iodine" is filled in but the
  // check stays 1, because it is read before stored answers are written into the HTML. Online,
  // nothing stored is used, so the answer is empty too.
  test.each([
    [true, { 'q7:1_sub1_answer': 'iodine', 'q7:1_:sequencecheck': '1' }],
    [false, { 'q7:1_sub1_answer': '', 'q7:1_:sequencecheck': '1' }],
  ])("offline %s: the sequence check is always the site's", async (offline, answers) => {
    const stored = { 'q7:1_sub1_answer': 'iodine', 'q7:1_:sequencecheck': '9' }
    await qx.$qxQuestion.saveAnswers('qxaModQuiz', 1, 7, 3, stored)
    const form = await new QuestionForm(qx, [bank.onionSlide], { offline }).show()
    expect(form.answers).toMatchObject(answers)
  })

  test('keeps a question out of the form while its stored answers cannot be read', async () => {
    await qx.$qxQuestion.saveAnswers('qxaModQuiz', 1, 7, 3, { 'q7:1_answer': 'chlorophyll' })
    // Only the first read fails, so the retry below reaches the real store and finds the saved
    // answer.
    vi.spyOn(qx.$qxQuestion, 'getQuestionAnswers').mockRejectedValueOnce(new Error('Disk error'))
    const form = await new QuestionForm(qx, [bank.pigment], { offline: true }).show()
    await expect.element(form.slot()).toHaveTextContent('could not be read')
    // An empty form matters here: a blank field in it could be saved over the stored
    // "chlorophyll".
    expect(form.answers).toEqual({})
    expect(form.abort).not.toHaveBeenCalled()

    await page.getByRole('button', { name: 'Try again' }).click()
    await expect.element(page.getByRole('textbox')).toHaveValue('chlorophyll')
  })

  test("runs nothing of the site's markup", async () => {
    const attack = '<img src="x" onerror="window.wasAttacked = true"> {{ 1 + 1 }}'
    const choices = [{ text: attack }]
    const form = await new QuestionForm(qx, [{ ...bank.bacteria, text: attack, choices }]).show()
    // The braces must appear as typed. A "2" in their place would mean that the site's text had
    // been compiled as a template.
    await expect.element(form.slot()).toHaveTextContent('{{ 1 + 1 }}')
    expect(form.slot().element().querySelector('script, [onerror]')).toBeNull()
  })
})

describe('the store', () => {
  const question = (slot: number) => ({ slot, number: slot, type: 'essay', html: '' })

  test('keeps the last value of each field, and removes by question or attempt', async () => {
    const { $qxQuestion: store } = qx
    const namesOf = async (attempt: number) =>
      (await store.getAttemptAnswers('quiz', attempt)).map(({ name }) => name)
    await store.saveAnswers('quiz', 1, 7, 3, { 'q5:1_answer': 'a', 'q5:2_answer': 'b', next: '1' })
    // Saves "c" over "a" for the same field, adds a second field to slot 1, and sets the time
    // explicitly so that it can be checked.
    await store.saveAnswers('quiz', 1, 7, 3, { 'q5:1_answer': 'c', 'q5:1_-seen': '1' }, 99)
    await store.saveAnswers('quiz', 1, 8, 3, { 'q6:1_choice0': false })
    expect(await store.getAnswer('quiz', 7, 'q5:1_answer')).toMatchObject({
      value: 'c',
      questionslot: 1,
      timemodified: 99,
    })
    // With `true` as the last argument, `q5:1_answer` is left out and only `q5:1_-seen` comes
    // back. In the next check, slot -1 finds `next`, whose name carries no slot.
    expect(await store.getQuestionAnswers('quiz', 7, 1, true)).toMatchObject([{ value: '1' }])
    expect(await store.getQuestionAnswers('quiz', 7, -1)).toMatchObject([{ name: 'next' }])

    await store.removeQuestionAnswers('quiz', 7, 1)
    expect(await namesOf(7)).toEqual(['next', 'q5:2_answer'])
    await store.removeAttemptAnswers('quiz', 7)
    // Attempt 8 keeps its answer, which shows that the removal was limited to attempt 7.
    expect([await namesOf(7), await namesOf(8)]).toEqual([[], ['q6:1_choice0']])
  })

  test('keeps states for the site that is named, not the current one', async () => {
    const { $qxQuestion: store } = qx
    const siteId = qx.$qxSite.getId()
    await signIn(qx, 'teacher')
    await store.saveQuestion('quiz', 1, 7, 3, question(1), 'complete', siteId)
    await store.saveQuestion('quiz', 1, 7, 3, question(2), 'invalid', siteId)
    // Without a site the current one is searched, which is now the teacher's and has no such
    // record. A missing record rejects with no reason at all.
    await expect(store.getQuestion('quiz', 7, 1)).rejects.toBeUndefined()
    expect(await store.getQuestion('quiz', 7, 2, siteId)).toMatchObject({ state: 'invalid' })
    await store.removeAttemptQuestions('quiz', 7, siteId)
    expect(await store.getAttemptQuestions('quiz', 7, siteId)).toEqual([])
  })
})

test.each([
  [true, ['/pluginfile.php/1/cell.png', '/theme/image.php/tick']],
  [false, []],
])('where downloads are %s, a prefetch queues %j', async (canDownload, queued) => {
  const queue = vi.spyOn(qx.$qxFilepool, 'addFilesToQueueByUrl').mockResolvedValue()
  vi.spyOn(await qx.$qxSitesManager.getSite(), 'canDownloadFiles').mockReturnValue(canDownload)
  // The third image is dropped although downloads are allowed, since its address has both
  // `theme/image.php` and "flagged", here as part of "unflagged". The tick is a theme image too,
  // but is kept.
  const html = ['/pluginfile.php/1/cell.png', '/theme/image.php/tick', '/theme/image.php/unflagged']
    .map((path) => `<img src="${practiceSite.url}${path}">`)
    .join('')
  await qx.$qxQuestionHelper.prefetchQuestionFiles({ slot: 1, type: 'essay', html })
  const urls = queue.mock.calls.flatMap(([, files]) => files.map(({ fileurl }) => fileurl))
  expect(urls.map((url) => url?.replace(practiceSite.url, ''))).toEqual(queued)
})

// The failure of one type is held back until every question has been prepared, and then rejects
// the whole call with the type's own reason, unwrapped.
test('preparing answers fails with the error of a type', async () => {
  qx.$qxQuestionDelegate.registerHandler('formula', 'qtype_formula', {
    getDirectiveName: () => '',
    prepareAnswers: () => Promise.reject('Unbalanced'),
  })
  const questions = ['formula', 'essay'].map((type) => ({ slot: 1, type, html: '' }))
  await expect(qx.$qxQuestionHelper.prepareAnswers(questions, {}, false)).rejects.toBe('Unbalanced')
})
