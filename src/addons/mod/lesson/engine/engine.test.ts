/*
 * Tests the offline rules of a lesson without a site: judging answers, processing a page,
 * resolving jumps, grading, progress, the closing report and the choice of the current timer.
 * Small builders make pages, answers and settings, and the tables of cases vary one condition at a
 * time. Answers are right or wrong by their jump unless a case sets `custom`.
 */
import { expect, test } from 'vitest'
import type { LessonRecord, Page, PageAnswer } from '../wire'
import { checkAnswer } from './check-answer'
import { describeEnd } from './end'
import { emptyGrade, lessonGrade } from './grade'
import { calculateProgress, createPagesIndex, getNewPageId, withoutSeen } from './pages'
import { processPage } from './process-page'
import { currentTimerOf } from '../rules'
import type { Setting } from './types'

/**
 * The next page is always `id + 1`, so pages with consecutive ids form a chain. The last one
 * points to an id outside the index, which ends the walk.
 */
const pageOf = (id: number, qtype: number, qoption = 0): Page => ({
  id,
  qtype,
  qoption,
  type: 0,
  nextpageid: id + 1,
  title: '',
  contents: '',
})
const indexOf = (...pages: Page[]) => createPagesIndex(pages.map((page) => ({ page })))

/**
 * The default lesson has the pages 10, 11 and 12, of which 12 is an essay. `more` replaces whole
 * fields of the setting.
 */
function settingOf(lesson: Partial<LessonRecord> = {}, more: Partial<Setting> = {}): Setting {
  return {
    lesson: { id: 1, coursemodule: 1, name: '', feedback: true, ...lesson },
    access: {
      canmanage: false,
      canviewreports: false,
      reviewmode: false,
      attemptscount: 0,
      firstpageid: 10,
    },
    review: false,
    pages: indexOf(pageOf(10, 2), pageOf(11, 2), pageOf(12, 10)),
    jumps: {},
    // Texts come back as their own names, so tests can look for a name instead of a wording.
    text: (name) => name,
    ...more,
  }
}

/**
 * Ids count up from 1 in the order given, and the expectations below rely on that.
 */
const answersOf = (...given: [answer: string, jumpto: number][]): PageAnswer[] =>
  given.map(([answer, jumpto], index) => ({ id: index + 1, answer, jumpto }))

// Without the option, a star stands for other text, but in 'a*b*c' the second one has to be typed
// as it is. With the option, an expression must fit the whole answer, which is why 'a|b' rejects
// 'ax'. "--" matches when the expression does not fit, and "++" finds it anywhere.
test.each([
  ['col*r', 0, -1, 'COLOUR', true],
  ['a.b', 0, -1, 'axb', false],
  ['a*b*c', 0, -1, 'a1b2c', false],
  ['a*b*c', 0, -1, 'a1b*c', true],
  ['colou?r/i', 1, -1, 'COLOR', true],
  ['(?i)colou?r', 1, -1, 'COLOR', true],
  ['colou?r', 1, -1, 'Colour', false],
  ['a|b', 1, -1, 'ax', false],
  ['--yes', 1, 0, 'no', true],
  ['--yes', 1, 0, 'yes', false],
  ['++foo', 1, 0, 'a foo', true],
])(
  'the short answer %s (expression: %i, jump %i) against %s',
  (expected, qoption, jump, answer, matches) => {
    const question = { page: pageOf(10, 1, qoption), answers: answersOf([expected, jump]) }
    // The single answer has id 1 and no match leaves 0, so `answerid` tells whether it matched.
    expect(checkAnswer(settingOf(), question, { answer }).answerid).toBe(Number(matches))
  },
)

test('an expression that cannot be read fails the page', () => {
  // Put between parentheses, this text would turn into the readable '(a)(b)', so it has to be
  // rejected as it stands.
  const question = { page: pageOf(10, 1, 1), answers: answersOf(['a)(b', -1]) }
  expect(() => checkAnswer(settingOf(), question, { answer: 'ab' })).toThrow()
})

test('the feedback marks what "++" found, and shows typed markup as text', () => {
  // The optional group also fits empty text, yet only 'foo' may be marked. The jump 0 makes the
  // answer wrong, hence the class 'incorrect'.
  const question = { page: pageOf(10, 1, 1), answers: answersOf(['++(foo)?', 0]) }
  const { feedback } = processPage(settingOf(), question, { answer: 'foo <b>' }, 0).result
  expect(feedback).toContain(' : <span class="incorrect matches">foo</span> &lt;b&gt;<div')
})

/**
 * From page 10, a jump to 12 leads forward and is right. Page 9 is not among the pages that
 * follow, so a jump there is wrong.
 */
const numerical = { page: pageOf(10, 8), answers: answersOf(['5:10', 12], ['0', 9]) }
const several = { page: pageOf(10, 3, 1), answers: answersOf(['a', -1], ['b', 9], ['c', -1]) }
const essay = { page: pageOf(10, 10), answers: answersOf(['', 11], ['', 12]) }
/**
 * The first two answers are feedback, which leaves answer 3 as the only pair.
 */
const matching = {
  page: pageOf(10, 5),
  answers: [...answersOf(['Good', -1], ['Bad', 0]), { id: 3, answer: 'x', response: 'A & B' }],
}

test.each([
  [numerical, { answer: '7 cm' }, { correctanswer: true, newpageid: 12 }],
  [numerical, { answer: 0 }, { correctanswer: false, answerid: 2 }],
  [numerical, { answer: 'seven' }, { noanswer: true }],
  [several, { 'answer[1]': true, 'answer[3]': true }, { correctanswer: true, newpageid: -1 }],
  [several, { answer: ['1', '2', '3'] }, { correctanswer: false, newpageid: 9 }],
  [several, { answer: [1] }, { correctanswer: false, newpageid: 0, answerid: 0 }],
  [essay, { answer: { text: 'Hm' } }, { correctanswer: false, newpageid: 12 }],
  [essay, { answer: { text: ' ' } }, { noanswer: true }],
  [essay, undefined, { inmediatejump: true, newpageid: 10 }],
  [matching, { 'response[3]': ' A &amp; B' }, { correctanswer: true, response: 'Good' }],
  [matching, { response: { 3: 'a & b' } }, { correctanswer: false, response: 'Bad' }],
  [matching, { 'response[3]': '' }, { noanswer: true }],
])('answer %# is judged', (question, data, verdict) => {
  // Only the fields named in a case are compared; the rest of the verdict may hold anything.
  expect(checkAnswer(settingOf(), question, data)).toMatchObject(verdict)
})

// With 3 tries, the first leaves 2, and the third leads on to page 11. A fourth is not stored. A
// limit of 1 leads on without reporting that the maximum was reached, and 0 sets no limit.
test.each([
  [3, 0, true, { newpageid: 10, attemptsremaining: 2 }],
  [3, 2, true, { newpageid: 11, maxattemptsreached: true }],
  [3, 3, false, { newpageid: 11, feedback: 'maximumnumberofattemptsreached' }],
  [1, 0, true, { newpageid: 11, maxattemptsreached: false }],
  [0, 7, true, { newpageid: 10, attemptsremaining: 0 }],
])(
  'a wrong answer with %i tries allowed and %i used',
  (maxattempts, earlier, isStored, expected) => {
    const question = { page: pageOf(10, 2), answers: answersOf(['No', 0]) }
    const { result, record } = processPage(
      settingOf({ maxattempts }),
      question,
      { answerid: '1' },
      earlier,
    )
    expect(result).toMatchObject(expected)
    expect(!!record).toBe(isStored)
  },
)

test('jumps lead where the site has calculated', () => {
  const jumps = { 10: { [-70]: { pageid: 10, jumpto: -70, calculatedjump: 12 } } }
  // The text '-70' finds the jump stored under the number. A jump of -80 has no calculated target
  // and stays as it is, and a missing one means the page itself.
  const targets = ['-70', -80, undefined].map((jump) => getNewPageId(pageOf(10, 20), jump, jumps))
  expect(targets).toEqual([12, -80, 10])
})

test.each([
  ['the next question of a cluster', -80, [12], 13],
  ['nothing else while the drawn one is unseen', -80, [], 12],
  ['the way out of a cluster', -80, [12, 13], 20],
  ['an unseen question of a cluster that is entered again', -1, [12], 13],
])('a jump leads to %s', (_, jumpto, seenIds, expected) => {
  // Page 10 stands before a cluster that starts at 11, holds the questions 12 and 13 and ends at
  // 14.
  const pages = indexOf(
    pageOf(10, 20),
    pageOf(11, 30),
    pageOf(12, 2),
    pageOf(13, 2),
    pageOf(14, 31),
  )
  const from = jumpto === -1 ? 10 : 13
  const jump = { pageid: from, jumpto, calculatedjump: jumpto === -1 ? 11 : 12 }
  // The jump of page 14 is the way out: once 12 and 13 are both seen, its calculated target 20 is
  // used.
  const jumps = { [from]: { [jumpto]: jump }, 14: { [-1]: { ...jump, calculatedjump: 20 } } }
  const updated = withoutSeen(pages, jumps, pageOf(from, 2), seenIds)
  expect(getNewPageId(pageOf(from, 2), jumpto, updated)).toBe(expected)
})

/**
 * Page 10 is tried twice, first wrongly, so a limit of one attempt changes its result.
 */
const attempts = [
  { pageid: 10, answerid: 2, correct: false },
  { pageid: 10, answerid: 1, correct: true },
  { pageid: 11, answerid: 1, correct: true },
  { pageid: 12, answerid: 1, correct: false },
]

// With 3 attempts, 2 of 4 are right, which is 50. A minimum of 5 questions adds the 2 missing ones
// to the total, and 2 of 6 is 33.33333. With scores, pages 10 and 11 earn 10 each, and the
// ungraded essay earns 0 of its 10.
test.each([
  [{ maxattempts: 3 }, { nquestions: 3, attempts: 4, earned: 2, total: 4, grade: 50, nmanual: 1 }],
  [
    { maxattempts: 3, minquestions: 5 },
    { total: 6, grade: 33.33333 },
  ],
  [{ maxattempts: 1 }, { earned: 1, total: 3 }],
  [
    { maxattempts: 3, custom: true },
    { earned: 20, total: 30, manualpoints: 10 },
  ],
])('a retake is graded with %o', (lesson, grade) => {
  const scored = [
    { id: 1, score: 10 },
    { id: 2, score: 0 },
  ]
  const answers = new Map([10, 11, 12].map((id) => [id, scored]))
  expect(lessonGrade(settingOf(lesson), attempts, answers)).toMatchObject(grade)
})

test('the questions of a cluster count as one viewed page', () => {
  const pages = indexOf(
    pageOf(10, 20),
    pageOf(11, 30),
    pageOf(12, 2),
    pageOf(13, 2),
    pageOf(14, 31),
  )
  // The end marker does not count, which leaves 4 pages. Pages 12 and 13 both count as the cluster
  // 11, so 2 of 4 are viewed.
  expect(calculateProgress(pages, 10, [10, 12, 13])).toBe(50)
})

test.each([
  [{}, ['progresscompleted', 'welldone', 'gradelesson']],
  [{ timelimit: 60 }, ['progresscompleted', 'eolstudentoutoftimenoanswers', 'gradelesson']],
  [{ custom: true, minquestions: 2 }, []],
])('the end without answers of a lesson with %o', (lesson, names) => {
  const { data } = describeEnd(settingOf(lesson), emptyGrade, 0, true)
  // The order of the names is checked as well. In the last case the notice about too few questions
  // takes the place of the results.
  expect(Object.keys(data)).toEqual(['offline', 'gradeinfo', ...names])
})

test.each([
  ['the first retake', { attemptscount: 0 }, undefined, true],
  ['a new retake', { attemptscount: 1 }, undefined, false],
  ['a retake that has begun', { lastpageseen: 2, leftduringtimedsession: true }, undefined, true],
  ['a new retake, if the site says that it is over', { attemptscount: 1 }, 1, false],
  ['a new retake, if the site says that it goes on', { attemptscount: 1 }, 0, true],
])('the last timer and %s', (_, state, completed, isCurrent) => {
  // `state` comes last so that it can override the count. The last case shows that a `completed`
  // of 0 keeps the timer although the count alone would drop it.
  const access = { ...settingOf().access, attemptscount: 1, ...state }
  expect(!!currentTimerOf([{ starttime: 5, completed }], access)).toBe(isCurrent)
})
