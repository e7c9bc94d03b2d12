/*
 * Pins down the rules for showing, answering, checking and reporting on feedback items. The cases
 * build plain items with small helpers and pass them to the real functions, with no site or stored
 * data involved. Where a form is needed, `getItemForm` prepares it first, as its output is what
 * the answer and error functions take.
 */
import { expect, test } from 'vitest'
import { collect } from '@/core/util/promises'
import { findGroupWarning, toAnalysisItems } from './analysis'
import { getItemForm, getPageItemsResponses, hasSameResponses, markErrors } from './item-forms'
import { buildPage, fillValues, findNextPage, withOtherAnswers, type AnsweredItem } from './pages'
import { walkPages } from './walk'
import { currentTimestamp, tooFewResponses } from './wire'

/**
 * Builds a required item that depends on nothing. `more` is spread last, so it can override any of
 * these defaults.
 */
function item(id: number, typ: string, presentation = '', more: Partial<AnsweredItem> = {}) {
  const hasvalue = !['label', 'pagebreak', 'captcha'].includes(typ)
  const usual = { name: typ, required: true, dependitem: 0, dependvalue: '' }
  return { id, typ, presentation, hasvalue, ...usual, ...more }
}

const pagebreak = item(0, 'pagebreak')
/**
 * Depends on item 1, so a form that uses it needs a parent with that id on an earlier page for the
 * condition to count.
 */
const dependent = (dependvalue: string) => item(9, 'textarea', '', { dependitem: 1, dependvalue })
const texts = { notSelected: 'None', formatTime: (time = 0) => new Date(time).toISOString() }
/**
 * Items that are not shown are dropped, so positions here need not match those of the arguments.
 */
const toForms = (...items: AnsweredItem[]) =>
  items.flatMap((each) => getItemForm(each, false, texts) ?? [])

// A choice is compared by its trimmed label, not its position: "1|3" out of a, b, c selects "a"
// and "c". A numeric answer of 0 matches "" because the wanted text is converted to a number
// first, while the text answer "" is not equal to "0".
test.each([
  ['multichoice', 'r>>>>> yes |no<<<<<1', '1', 'yes', true],
  ['multichoice', '>>>>>yes|no', 2, 'yes', false],
  ['multichoice', 'c>>>>>a|b|c', '1|3', 'c', true],
  ['multichoice', 'c>>>>>a|b|c', '', 'a', false],
  ['multichoicerated', 'r>>>>>1####yes|2####no', 2, 'no', true],
  ['numeric', '', 0, '', true],
  ['numeric', '', '', '0', false],
  ['textfield', '', undefined, '', false],
  ['label', '', '', '', false],
])('a %s "%s" answered %j shows what depends on "%s": %s', (typ, text, rawValue, wanted, shows) => {
  const form = [item(1, typ, text, { rawValue }), pagebreak, dependent(wanted)]
  expect(buildPage(form, 1).items).toHaveLength(Number(shows))
})

test('navigation skips pages that show nothing; an answer hides nothing on its own page', () => {
  const parent = item(1, 'textfield', '', { rawValue: 'no' })
  const hidden = [pagebreak, dependent('yes')]
  // Page 0 holds the parent and a dependent question, page 1 only a hidden one, page 2 a label,
  // and page 3 again only a hidden one. Going forwards from 0 therefore skips to 2, and going
  // forwards from 2 finds nothing more and completes the form.
  const form = [parent, dependent('yes'), ...hidden, pagebreak, item(3, 'label'), ...hidden]
  expect(buildPage(form, 0).items).toHaveLength(2)
  expect(findNextPage(form, 0, false)).toEqual({ jumpto: 2, completed: false })
  expect(findNextPage(form, 2, true)).toEqual({ jumpto: 0, completed: false })
  // There is no page before the first, so the result is page 0 and the form is not completed.
  expect(findNextPage(form, 0, true)).toEqual({ jumpto: 0, completed: false })
  expect(findNextPage(form, 2, false)).toEqual({ jumpto: 2, completed: true })
})

test('a page that is answered again keeps the answers of moved questions, not those of hidden ones', () => {
  const form = [item(1, 'textfield'), pagebreak, dependent('yes'), item(3, 'textfield')]
  // Question 9 is on page 1 without a new answer, so its old one is dropped. Question 5 is not on
  // that page, so its answer stays.
  const earlier = { textarea_9: 'hidden', textfield_3: 'old', textfield_5: 'moved' }
  expect(withOtherAnswers(form, 1, { textfield_3: 'new' }, earlier)).toEqual({
    textfield_3: 'new',
    textfield_5: 'moved',
  })
})

test('answers become fields, and stored fields override the saved answers', () => {
  const items = [
    item(1, 'multichoice', 'c>>>>>a|b|c', { rawValue: '1|3' }),
    item(2, 'multichoice', 'd>>>>>a|b', { rawValue: '2' }),
    item(3, 'multichoicerated', 'r>>>>>1####a', { options: 'h' }),
    item(4, 'numeric', '|10', { rawValue: '2.5' }),
    item(5, 'info', '1', { rawValue: currentTimestamp }),
    item(6, 'captcha', '', { otherdata: '["short"]' }),
    item(7, 'label'),
  ]
  // Several choices give a leading 0 and then one field per choice, holding its position or 0. The
  // captcha data has fewer than four parts, so no challenge field is sent, and the label gives no
  // field at all.
  const responses = getPageItemsResponses(toForms(...items))
  expect(responses).toEqual({
    'multichoice_1[0]': 0,
    'multichoice_1[1]': 1,
    'multichoice_1[2]': 0,
    'multichoice_1[3]': 3,
    'multichoice_2[0]': 2,
    multichoicerated_3: 0,
    numeric_4: 2.5,
    info_5: currentTimestamp,
    captcha_6: 1,
    recaptcha_response_field: '',
    recaptcha_element: 'dummyvalue',
  })
  // Item 2 has the saved answer "1", but the stored field wins with 2. The fields of item 1 are
  // joined again without their zeros.
  const filled = fillValues(items, [{ item: 2, value: '1' }], [responses])
  expect(filled.slice(0, 4).map(({ rawValue }) => rawValue)).toEqual(['1|3', 2, 0, 2.5])
})

// A typed 0 is an answer to a numeric question, whereas 0 for a choice means none. A missing lower
// bound leaves that side open, so -3 passes "|10", and the bounds themselves are in range.
test.each([
  ['numeric', '0|10', '0', {}],
  ['numeric', '0|10', '', { isEmpty: true }],
  ['numeric', '|10', '10.5', { hasError: true }],
  ['numeric', '|10', '-3', {}],
  ['numeric', '0.5|2.5', '2.5', {}],
  ['numeric', '0.5|2.5', '0.25', { hasError: true }],
  ['multichoice', 'r>>>>>a', '0', { isEmpty: true }],
  ['multichoice', 'c>>>>>a', '', { isEmpty: true }],
  ['multichoice', 'c>>>>>a', '1', {}],
  ['label', '', '', {}],
])('a required %s "%s" answered "%s" is marked %j', (typ, presentation, rawValue, marks) => {
  const forms = toForms(item(1, typ, presentation, { rawValue }))
  markErrors(forms)
  expect(forms[0]).toMatchObject({ isEmpty: false, hasError: false, ...marks })
})

// Blank text stays text, so it differs from 0, while "2.50" is read as the number 2.5.
test.each([
  ['12 apples', '12 pears', false],
  [0, '', false],
  [2.5, '2.50', true],
])('%j is the same answer as %j: %s', (a, b, isSame) => {
  expect(hasSameResponses({ field: a }, { field: b })).toBe(isSame)
})

test('the analysis keeps its numbering, averages decimals and chooses its charts', () => {
  const json = (...entries: object[]) => entries.map((entry) => JSON.stringify(entry))
  // Makes a question with the given number of choices; 5 and 6 lie on either side of the switch to
  // horizontal bars.
  const boxes = (count: number) => ({
    item: item(4, 'multichoice', 'c>>>>>'),
    data: json(...Array(count).fill({ answertext: 'a', answercount: 1, quotient: 1 })),
  })
  const ratings = json(
    { answertext: 'Poor', answercount: 0, quotient: 0, value: 1, avg: 0 },
    { answertext: 'Good', answercount: 2, quotient: 1, value: 3, avg: '3' },
  )
  // The second item has no data and is left out of the result, yet the third keeps number 3. The
  // numeric average is (2.5 + 3.5) / 2 = 3.
  const analysis = {
    completedcount: 2,
    itemscount: 5,
    itemsdata: [
      { item: item(1, 'numeric'), data: ['2.5', '3.5'] },
      { item: item(2, 'textfield'), data: [] },
      { item: item(3, 'multichoicerated', 'r>>>>>'), data: ratings },
      boxes(5),
      boxes(6),
    ],
    warnings: [{ warningcode: tooFewResponses, message: 'Too few.' }],
  }
  // A choice that nobody picked gets no percentage in its label.
  const series = [
    { label: '(1) Poor', value: 0 },
    { label: '(3) Good (100.00%)', value: 2 },
  ]
  expect(toAnalysisItems(analysis, (number) => `${number}%`)).toMatchObject([
    { number: 1, average: 3 },
    { number: 3, average: 3, chart: { kind: 'doughnut', series } },
    { chart: { kind: 'bar', horizontal: false } },
    { chart: { kind: 'bar', horizontal: true } },
  ])
  expect(findGroupWarning(analysis)).toBe('Too few.')
})

test('a walk ends on a page that adds nothing, whatever the total says', async () => {
  // Page 2 repeats the 3 of page 1 and so adds nothing. The walk stops there and never yields the
  // 4, although the reported total is 99.
  const pages = [[1, 2], [3], [3], [4]]
  const walk = walkPages<number>(async (page) => [[pages[page], 99]], Number)
  expect(await collect(walk)).toEqual([1, 2, 3])
})
