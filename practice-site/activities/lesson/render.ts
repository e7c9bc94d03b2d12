/*
 * Builds the HTML of a lesson as strings: the form to fill in, the answer as feedback repeats it,
 * and the cells of a report. The page's `qtype` picks the branch, and what is left at the end is a
 * choice among answers. It also decides what `given` holds: a text at index 0, one choice for each
 * matching row, or answer ids as strings. Short typed answers and matching choices are escaped,
 * while page contents, answer texts and essays go in as HTML.
 */
import {
  LESSON_PAGE_BRANCHTABLE,
  LESSON_PAGE_ESSAY,
  LESSON_PAGE_MATCHING,
  LESSON_PAGE_MULTICHOICE,
  LESSON_PAGE_NUMERICAL,
  LESSON_PAGE_SHORTANSWER,
  LESSON_PAGE_TRUEFALSE,
} from '../../../src/addons/mod/lesson/constants.ts'
import { escape } from '../../html.ts'
import { isRight } from './judge.ts'
import type { Answer, Lesson, Page } from './records.ts'

/**
 * Cluster and end pages have no entry, so looking one up gives undefined.
 */
export const typeNames: Record<number, string> = {
  [LESSON_PAGE_SHORTANSWER]: 'Short answer',
  [LESSON_PAGE_TRUEFALSE]: 'True/false',
  [LESSON_PAGE_MULTICHOICE]: 'Multiple choice',
  [LESSON_PAGE_MATCHING]: 'Matching',
  [LESSON_PAGE_NUMERICAL]: 'Numerical',
  [LESSON_PAGE_ESSAY]: 'Essay',
  [LESSON_PAGE_BRANCHTABLE]: 'Content',
}

/**
 * Essays are left out on purpose: they are HTML, and the branches for typed text escape.
 */
const isTyped = ({ qtype }: Page) =>
  qtype === LESSON_PAGE_SHORTANSWER || qtype === LESSON_PAGE_NUMERICAL
const hidden = (name: string, value: number) =>
  `<input type="hidden" name="${name}" value="${value}">`
const submit = (label: string) => `<input type="submit" value="${escape(label)}">`

/** A page as the site's own web page has it. With `given` it shows those answers, locked. */
export function renderPage(page: Page, contents: string, given?: string[]): string {
  const text = `<div class="contents">${contents}</div>`
  // The page id travels in the form, so that a submission tells which page it answers.
  const form = (inner: string) => `<form>${hidden('pageid', page.id)}${inner}</form>`
  if (page.qtype !== LESSON_PAGE_BRANCHTABLE) {
    return form(
      `${text}<div class="fcontainer">${renderFields(page, given)}</div>${submit(given ? 'Next page' : 'Submit')}`,
    )
  }
  // One form for each button, because the jump sits in a hidden field and the button itself has no
  // name.
  const buttons = page.answers.map(({ answer, jumpto }) =>
    form(hidden('jumpto', jumpto) + submit(answer)),
  )
  return `${text}<div class="branchbuttoncontainer">${buttons.join('')}</div>`
}

function renderFields(page: Page, given?: string[]): string {
  // An empty list locks the fields as well; only a missing `given` leaves them open.
  const locked = given ? ' disabled' : ''
  if (isTyped(page)) {
    return `<input type="text" name="answer" maxlength="200" value="${escape(given?.[0] ?? '')}"${given ? ' readonly' : ''}>`
  }
  if (page.qtype === LESSON_PAGE_ESSAY) {
    return given
      ? `<div class="reviewessay">${given[0] ?? ''}</div>`
      : '<textarea name="answer[text]"></textarea>'
  }
  if (page.qtype === LESSON_PAGE_MATCHING) {
    // `index` counts after the first two answers are cut off, so row 0 is the third answer. On
    // page 112 that is id 1123, whose choice is `given[0]`.
    const row = ({ id, answer }: Answer, index: number) =>
      `<div class="answeroption"><label>${answer}</label><select name="response[${id}]"${locked}>${renderOptions(page, given?.[index])}</select></div>`
    return page.answers.slice(2).map(row).join('')
  }
  const option = ({ id, answer }: Answer) => {
    // Checkboxes need a name each, so that several can be sent; radio buttons share one name, so
    // that one choice excludes the others.
    const control = page.qoption
      ? `type="checkbox" name="answer[${id}]" value="1"`
      : `type="radio" name="answerid" value="${id}"`
    return `<div><input ${control}${given?.includes(String(id)) ? ' checked' : ''}${locked}>${answer}</div>`
  }
  return page.answers.map(option).join('')
}

function renderOptions({ answers }: Page, chosen?: string): string {
  // The first two answers are verdicts, not pairs. Sorting stops the order of the options from
  // giving the pairs away, and works on the new array from `map`, so the page keeps its order.
  const texts = answers
    .slice(2)
    .map(({ response }) => response)
    .sort()
  const option = (text: string) =>
    `<option value="${escape(text)}"${text === chosen ? ' selected' : ''}>${escape(text)}</option>`
  return `<option value="">Choose…</option>${texts.map(option).join('')}`
}

/** The user's answer as the feedback repeats it. */
export function renderGiven(page: Page, given: string[]): string {
  // Needs at least one entry in `given`; `answerQuestion` has returned already when there is none.
  if (isTyped(page)) return escape(given[0])
  if (page.qtype === LESSON_PAGE_ESSAY) return given[0]
  if (page.qtype === LESSON_PAGE_MATCHING) {
    return page.answers
      .slice(2)
      .map(({ answer }, row) => `<br>${answer} = ${escape(given[row])}`)
      .join('')
  }
  // Filtering the page's answers gives page order, whatever the order in `given`.
  const chosen = page.answers.filter(({ id }) => given.includes(String(id)))
  return chosen.map(({ answer }) => (page.qoption ? `<br>${answer}` : answer)).join('')
}

/** The answer cells of a report, each with its remark. */
export function renderCells(lesson: Lesson, page: Page, given: string[]): string[][] {
  const isChosen = ({ id }: Answer) => given.includes(String(id))
  if (page.qtype === LESSON_PAGE_BRANCHTABLE) {
    return page.answers.map((each) => [
      `<input type="button" value="${escape(each.answer)}" disabled>${isChosen(each) ? 'Chosen' : ''}`,
      '',
    ])
  }
  // An unanswered question has no cells, and the branches below may read `given[0]`. Content pages
  // come before this, so their buttons show even if none was pressed.
  if (!given.length) return []
  if (isTyped(page)) return [[`<input type="text" value="${escape(given[0])}" disabled>`, '']]
  if (page.qtype === LESSON_PAGE_ESSAY) return [[given[0], 'Not graded yet']]
  if (page.qtype === LESSON_PAGE_MATCHING) {
    return page.answers
      .slice(2)
      .map(({ answer, response }, row) => [
        `${answer}<select disabled>${renderOptions(page, given[row])}</select>`,
        response === given[row] ? 'Correct' : 'Wrong',
      ])
  }
  return page.answers.map((each) => {
    // The highlight depends on `isRight` alone, so right answers stand out even when they were not
    // chosen.
    const text = isRight(lesson, page, each)
      ? `<span class="highlight">${each.answer}</span>`
      : each.answer
    return [
      `<input type="checkbox" name="answer[${each.id}]"${isChosen(each) ? ' checked' : ''} disabled>${text}`,
      '',
    ]
  })
}
