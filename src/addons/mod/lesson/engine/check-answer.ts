/*
 * Turns what was submitted for one lesson page into a verdict: the answer it matched, whether that
 * is right, where it leads and the text to show back. `checkAnswer` settles content pages and
 * missing data itself and otherwise picks a check by `qtype`. A check returns just the fields it
 * decides, which are laid over the defaults in `initial`. The `newpageid` of a check is still the
 * raw jump, such as -1 for the next page, while that of a content page is already resolved.
 */
import { cleanTags, decodeHTML, s } from '@/core/text/markup'
import {
  LESSON_PAGE_BRANCHTABLE,
  LESSON_PAGE_ESSAY,
  LESSON_PAGE_MATCHING,
  LESSON_PAGE_MULTICHOICE,
  LESSON_PAGE_NUMERICAL,
  LESSON_PAGE_SHORTANSWER,
  LESSON_PAGE_TRUEFALSE,
} from '../constants'
import type { PageAnswer } from '../wire'
import { getNewPageId, isAnswerCorrect } from './pages'
import { matchExpression, matchPlainText } from './short-answer'
import type { Question, Setting, Submitted, Verdict } from './types'

/**
 * What a check works on. `isCorrect` is already bound to the lesson and the page, so a check need
 * not know whether scores or jumps decide.
 */
interface Check extends Question {
  data: Submitted
  isCorrect(answer: PageAnswer): boolean
}

/**
 * The verdict of a wrong answer that matched nothing. It is shared by all calls, so it is spread
 * into new objects and not changed.
 */
const initial: Verdict = {
  answerid: 0,
  noanswer: false,
  correctanswer: false,
  isessayquestion: false,
  inmediatejump: false,
  response: '',
  newpageid: 0,
  studentanswer: '',
  userresponse: null,
}
const noAnswer = { noanswer: true }

const checks: Record<number, ((check: Check) => Partial<Verdict>) | undefined> = {
  [LESSON_PAGE_ESSAY]: checkAnswerEssay,
  [LESSON_PAGE_MATCHING]: checkAnswerMatching,
  [LESSON_PAGE_MULTICHOICE]: checkAnswerMultichoice,
  [LESSON_PAGE_NUMERICAL]: checkAnswerNumerical,
  [LESSON_PAGE_SHORTANSWER]: checkAnswerShort,
  [LESSON_PAGE_TRUEFALSE]: checkAnswerTruefalse,
}

/** Judges a submitted page as the site would. Throws for a regular expression that cannot be read. */
export function checkAnswer(
  setting: Pick<Setting, 'lesson' | 'pages' | 'jumps'>,
  { page, answers }: Question,
  data?: Submitted,
): Verdict {
  // This has to come before the lookup, because content pages have no entry in `checks` and would
  // get the plain defaults.
  if (page.qtype === LESSON_PAGE_BRANCHTABLE) {
    const newpageid = getNewPageId(page, data?.jumpto, setting.jumps)
    return { ...initial, inmediatejump: true, newpageid }
  }
  const check = checks[page.qtype]
  const verdict = { ...initial, isessayquestion: page.qtype === LESSON_PAGE_ESSAY }
  if (!check) return verdict
  // Without data there is nothing to judge, and the student is led back to the same question.
  if (!data) return { ...verdict, inmediatejump: true, newpageid: page.id }
  const isCorrect = (answer: PageAnswer) => isAnswerCorrect(setting, page.id, answer)
  return { ...verdict, ...check({ page, answers, data, isCorrect }) }
}

/**
 * A missing answer or jump becomes 0, and 0 as a jump means this page.
 */
function jumpOf(answer?: PageAnswer) {
  return { answerid: answer?.id ?? 0, newpageid: Number(answer?.jumpto) || 0 }
}

/**
 * No matching answer gives no fields, so the defaults stand: wrong, answer 0, jump 0.
 */
function decidedBy(answer: PageAnswer | undefined, { isCorrect }: Check): Partial<Verdict> {
  if (!answer) return {}
  return { ...jumpOf(answer), response: answer.response ?? '', correctanswer: isCorrect(answer) }
}

/** The values under "name[key]", whether they were submitted nested or flat. */
function nested(data: Submitted, name: string): [key: string, value: unknown][] {
  const value = data[name]
  if (value && typeof value === 'object') return Object.entries(value)
  // The key is what stands between the brackets: 'response[3]' gives '3', just as `{ response: {
  // 3: … } }` does.
  return Object.entries(data)
    .filter(([key]) => key.startsWith(`${name}[`) && key.endsWith(']'))
    .map(([key, inner]) => [key.slice(name.length + 1, -1), inner])
}

function checkAnswerEssay({ answers, data }: Check): Partial<Verdict> {
  const text =
    typeof data.answer === 'string' ? data.answer : new Map(nested(data, 'answer')).get('text')
  if (typeof text !== 'string' || !text.trim()) return noAnswer
  const userresponse = {
    sent: 0,
    graded: 0,
    score: 0,
    answer: text,
    answerformat: 1,
    response: '',
    responseformat: 1,
  }
  // Nobody has graded the essay yet, so `correctanswer` stays false. The last answer supplies the
  // jump.
  return { ...jumpOf(answers.at(-1)), userresponse, studentanswer: text, studentanswerformat: 1 }
}

/** Judges pairs. The first two answers are the feedback for right and wrong; the rest are the pairs. */
function checkAnswerMatching({ answers, data }: Check): Partial<Verdict> {
  // Empty pairs are dropped, since they could not be hit and would keep `hits` below `pairs` for
  // good.
  const pairs = answers.slice(2).filter(({ answer, response }) => answer || response)
  const chosen = nested(data, 'response').sort(([a], [b]) => Number(a) - Number(b))
  // One pair left open makes the whole page count as not answered.
  if (chosen.some(([, text]) => !text)) return noAnswer
  // Submitted texts can hold entities: 'A &amp; B' has to become 'A & B' before it is compared.
  const rows = chosen.map(([id, text]) => ({
    pair: pairs.find((pair) => pair.id === Number(id)),
    text: decodeHTML(text),
  }))
  const hits = rows.filter(
    ({ pair, text }) => pair?.response && pair.response.trim() === text.trim(),
  )
  const correctanswer = hits.length === pairs.length
  const feedback = answers.at(correctanswer ? 0 : 1)
  return {
    ...jumpOf(feedback),
    correctanswer,
    response: feedback?.answer ?? '',
    userresponse: rows.map(({ text }) => text).join(','),
    studentanswer: rows
      .map(({ pair, text }) => (pair ? `<br />${pair.answer} = ${text}` : ''))
      .join(''),
    studentanswerformat: 1,
  }
}

function checkAnswerMultichoice(check: Check): Partial<Verdict> {
  if (check.page.qoption) return checkSeveralChoices(check)
  // An `answerid` of exactly 0 keeps the defaults and so is a wrong answer, while a missing one
  // ends as `noanswer`.
  return check.data.answerid === 0 ? {} : checkAnswerTruefalse(check)
}

function checkSeveralChoices({ answers, data, isCorrect }: Check): Partial<Verdict> {
  if (data.answer !== undefined && !Array.isArray(data.answer)) return noAnswer
  // An array holds the ids as its values, but flat fields hold them in their keys: 'answer[3]'
  // gives 3.
  const given: unknown[] = data.answer ?? nested(data, 'answer').map(([id]) => id)
  const ids = given.map((id) => parseInt(String(id), 10))
  const used = answers.filter(({ answer }) => answer)
  const chosen = used.filter(({ id }) => ids.includes(id))
  const correct = used.filter(isCorrect)
  // The choice must be exactly the correct set. If 1 and 3 are correct, then 1, 2, 3 fails on the
  // count, and so does 1 alone.
  const correctanswer = ids.length === correct.length && correct.every(({ id }) => ids.includes(id))
  const responses = chosen.map(({ response }) => response ?? '')
  // A wrong choice leads where its first wrong answer points. If correct answers were merely left
  // out, there is none, and id and jump are 0.
  return {
    ...jumpOf(correctanswer ? correct[0] : chosen.find((answer) => !isCorrect(answer))),
    correctanswer,
    response: responses.filter((response) => cleanTags(response, true).trim()).join('<br />'),
    userresponse: ids.join(','),
    studentanswer: chosen.map(({ answer }) => `<br />${answer}`).join(''),
    studentanswerformat: 1,
  }
}

function checkAnswerTruefalse(check: Check): Partial<Verdict> {
  if (!check.data.answerid) return noAnswer
  const answerid = Number(check.data.answerid)
  const chosen = check.answers.find(({ id }) => id === answerid)
  // An id that is not among the answers is still reported, but it brings no jump or text.
  if (!chosen) return { answerid }
  const text = chosen.answer ?? ''
  return { ...decidedBy(chosen, check), studentanswer: text, userresponse: text }
}

/** Judges a number. An expected answer is a number or a range such as "5:10". */
function checkAnswerNumerical(check: Check): Partial<Verdict> {
  // Text after the number is ignored, so '7 cm' is 7. A 0 is a proper answer; only NaN means that
  // none was given.
  const number = parseFloat(String(check.data.answer))
  if (Number.isNaN(number)) return noAnswer
  const matching = check.answers.find(({ answer }) => {
    // A single number is a range from itself to itself. Both ends count, so 5 and 10 fit "5:10".
    // An expected answer that is not a number becomes NaN and fits nothing.
    const [minimum, maximum = minimum] = String(answer).split(':').map(parseFloat)
    return minimum <= number && number <= maximum
  })
  return {
    ...decidedBy(matching, check),
    studentanswer: number,
    userresponse: number,
  }
}

function checkAnswerShort(check: Check): Partial<Verdict> {
  const text = typeof check.data.answer === 'string' && check.data.answer.trim()
  if (!text) return noAnswer
  const match = check.page.qoption ? matchExpression : matchPlainText
  // The order of the answers matters, because the first one that matches decides the verdict.
  for (const answer of check.answers) {
    const marked = answer.answer && match(answer.answer, text, check.isCorrect(answer))
    if (marked)
      return { ...decidedBy(answer, check), userresponse: marked, studentanswer: s(marked) }
  }
  // Text that matches nothing is still kept, so the student sees what was typed, judged as wrong.
  return { userresponse: text, studentanswer: s(text) }
}
