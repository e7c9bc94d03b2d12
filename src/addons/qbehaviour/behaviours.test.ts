import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import { bootForTest } from '@/testing/boot'
import { QuestionForm } from '@/testing/questions'
import { forgetSites, signIn } from '@/testing/signed-in'
import { bank, totalMark, type BankQuestion } from '../../../practice-site/questions/index.ts'

let qx: Services
let siteId: string

beforeEach(async () => {
  qx = bootForTest()
  await qx.$qxLang.changeCurrentLanguage('en')
  siteId = (await signIn(qx)).getId()
})
afterEach(() => forgetSites(qx))

const open = (question: BankQuestion, behaviour: string, offline = false) =>
  new QuestionForm(qx, [question], { behaviour, offline }).show()
const choose = (name: string | RegExp) => page.getByRole('radio', { name }).click()
const press = (name: string) => page.getByRole('button', { name }).click()
const see = (text: string) => expect.element(page.getByText(text)).toBeVisible()

async function stateAfter(behaviour: string, type: string, answers: Answers, state = 'todo') {
  const question = { slot: 1, html: '', type, state, answers }
  const { $qxQuestionBehaviourDelegate: behaviours } = qx
  const next = await behaviours.determineQuestionState(behaviour, 'quiz', 7, question, siteId)
  return next && next.name
}

test('offline states follow from the behaviour and the type, also after signing out', async () => {
  const cases: [string, string, Answers, string | false][] = [
    ['deferredfeedback', 'multichoice', { answer: '0' }, 'complete'],
    ['deferredfeedback', 'multichoice', { choice0: false }, 'todo'],
    ['deferredfeedback', 'multichoice', { ':sequencecheck': '1' }, false],
    ['deferredfeedback', 'match', { sub0: '1', sub1: '0' }, 'invalid'],
    ['deferredfeedback', 'match', { sub0: '0', ':sequencecheck': '1' }, 'todo'],
    ['deferredfeedback', 'numerical', { answer: '12' }, 'unknown'],
    ['deferredfeedback', 'numerical', { answer: '12 m' }, 'invalid'],
    ['deferredfeedback', 'formula', { answer: 'H2O' }, 'unknown'],
    ['deferredcbm', 'multichoice', { answer: '1', '-certainty': '2' }, 'complete'],
    ['deferredcbm', 'multichoice', { answer: '1' }, 'invalid'],
    ['deferredcbm', 'multichoice', { '-certainty': '2' }, 'todo'],
    ['deferredcbm', 'numerical', { answer: '12' }, 'unknown'],
    ['interactive', 'essay', { answer: 'Water' }, 'complete'],
    ['manualgraded', 'match', { sub0: '1', sub1: '0' }, 'todo'],
    ['adaptive', 'description', { '-seen': '1' }, 'complete'],
    ['adaptive', 'description', {}, false],
    ['adaptive', 'truefalse', { answer: '1' }, false],
    ['immediatecbm', 'truefalse', { answer: '1', '-certainty': '2' }, false],
    ['interactive', 'match', { sub0: '1' }, false],
    ['guesswork', 'truefalse', { answer: '1' }, false],
  ]
  await qx.$qxSitesManager.logout()
  qx = bootForTest()
  for (const [behaviour, type, answers, state] of cases) {
    const name = `${behaviour} ${type} ${JSON.stringify(answers)}`
    expect(await stateAfter(behaviour, type, answers), name).toBe(state)
  }
})

test("a finished question keeps its state, and a stored state overrides the site's", async () => {
  const answer = (state: string) =>
    stateAfter('deferredfeedback', 'truefalse', { answer: '1' }, state)
  expect(await answer('gaveup')).toBe(false)
  await qx.$qxQuestion.saveQuestion('quiz', 1, 7, 3, { slot: 1, type: '', html: '' }, 'gradedright')
  expect(await answer('todo')).toBe(false)
  expect(await stateAfter('adaptive', 'description', { '-seen': '1' })).toBe('complete')
})

test('the step fails when the earlier answers cannot be read', async () => {
  vi.spyOn(qx.$qxQuestion, 'getQuestionAnswers').mockRejectedValue('Disk failure')
  await expect(stateAfter('deferredfeedback', 'truefalse', {})).rejects.toBe('Disk failure')
})

test("a certainty stored offline is a change by itself, and replaces the site's", async () => {
  const form = await open(bank.bacteria, 'deferredcbm', true)
  await choose('False')
  await choose('C=3 (Quite sure: >80%)')
  await form.send()
  await form.store()
  await choose('C=1 (Unsure: <67%)')
  expect(await form.store()).toEqual(['complete'])

  await form.show()
  expect(form.answers['q7:1_-certainty']).toBe('1')
  expect(await form.store()).toEqual([false])
})

test('a description reports once that it was seen', async () => {
  const form = await open(bank.introduction, 'interactive')
  expect(form.slot().element().querySelectorAll('[name$="-seen"]')).toHaveLength(1)
  await form.send()
  expect(form.usage.slots[0].state).toBe('complete')
})

test('immediatecbm asks for the certainty, grades, and offers to redo', async () => {
  const form = await open(bank.bacteria, 'immediatecbm')
  await choose('True')
  await press('Check')
  await see('Please select a certainty.')
  await choose(/C=2/)
  await press('Check')
  await see('Your answer is incorrect.')

  await press('Try another question like this one')
  await expect.poll(() => form.answers).toEqual({ 'q7:1_:sequencecheck': '4' })
})

test('interactive locks a wrong answer until it is tried again', async () => {
  const form = await open(bank.powerhouse, 'interactive')
  await choose('The nucleus')
  await press('Check')
  await see('Muscle cells have thousands of them.')
  await expect.element(page.getByRole('radio', { name: 'The vacuole' })).toBeDisabled()

  await press('Try again')
  await choose('The mitochondrion')
  await press('Check')
  await see('Your answer is correct.')
  expect(totalMark(form.usage)).toBeCloseTo(2 / 3)
})

test.each([
  ['adaptive', 1],
  ['adaptivenopenalty', 1],
  ['immediatefeedback', 1],
  ['interactive', 1],
  ['deferredfeedback', 0],
])('an embedded-answers question under %s has %s check button', async (behaviour, count) => {
  await open(bank.onionSlide, behaviour)
  expect(page.getByRole('button', { name: 'Check' }).elements()).toHaveLength(count)
})
