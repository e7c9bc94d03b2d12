/*
 * Decides where a lesson goes on, whether an answer is right, and how a retake scores. follow
 * turns a jump into a page, and enter either accepts that page or follows its first answer's jump,
 * until one is shown or the lesson ends. readGiven turns a form into the texts that judge compares
 * with the answers. Nothing here changes the lesson or the retake.
 */
import {
  LESSON_CLUSTERJUMP,
  LESSON_EOL,
  LESSON_NEXTPAGE,
  LESSON_PAGE_BRANCHTABLE,
  LESSON_PAGE_CLUSTER,
  LESSON_PAGE_ENDOFCLUSTER,
  LESSON_PAGE_ESSAY,
  LESSON_PAGE_MATCHING,
  LESSON_PAGE_NUMERICAL,
  LESSON_PAGE_SHORTANSWER,
  LESSON_THISPAGE,
} from '../../../src/addons/mod/lesson/constants.ts'
import { findById } from '../../records.ts'
import type { Answer, Lesson, Page, Retake } from './records.ts'

// Shares no code with the application's engine, so that the two can be checked against each other.

export const isQuestion = ({ qtype }: Page) => qtype < LESSON_PAGE_BRANCHTABLE
/**
 * Relies on the order of the type numbers: what lies above a branch table only steers.
 */
export const isShown = ({ qtype }: Page) => qtype <= LESSON_PAGE_BRANCHTABLE

export function findPage({ pages }: Lesson, pageid: number): Page {
  return findById(pages, pageid, 'page')
}

/**
 * Needs the lesson's own page object; a copy would have index -1 and yield the first page.
 */
export function pageAfter({ pages }: Lesson, page: Page): Page | undefined {
  return pages[pages.indexOf(page) + 1]
}

/** The page that a jump shows in the end. A cluster asks its first question not yet answered. */
export function follow(lesson: Lesson, from: Page, jump: number, retake?: Retake): number {
  if (jump === LESSON_THISPAGE) return from.id
  if (jump === LESSON_EOL) return jump
  if (jump === LESSON_CLUSTERJUMP) {
    const isOpen = (page: Page) =>
      isQuestion(page) && !retake?.attempts.some(({ pageid }) => pageid === page.id)
    // Once the questions are answered, the end of the cluster is found, and enter follows its jump
    // out.
    const next = lesson.pages
      .slice(lesson.pages.indexOf(from))
      .find((page) => isOpen(page) || page.qtype === LESSON_PAGE_ENDOFCLUSTER)
    return enter(lesson, next, retake)
  }
  return enter(
    lesson,
    jump === LESSON_NEXTPAGE ? pageAfter(lesson, from) : findPage(lesson, jump),
    retake,
  )
}

export function enter(lesson: Lesson, page: Page | undefined, retake?: Retake): number {
  if (!page) return LESSON_EOL
  // A page that isn't shown needs an answer, and such pages must not lead round in a circle.
  return isShown(page) ? page.id : follow(lesson, page, page.answers[0].jumpto, retake)
}

export function isRight(
  { settings, pages }: Lesson,
  page: Page,
  { score, jumpto }: Answer,
): boolean {
  if (settings.custom) return score > 0
  // Without custom scores the direction decides: from the second page, a jump to the third is
  // right and one to the first is wrong.
  return jumpto < 0 || pages.findIndex(({ id }) => id === jumpto) > pages.indexOf(page)
}

/** What the user gave, as texts; empty for no answer. */
export function readGiven(page: Page, form: Record<string, string | undefined>): string[] {
  if (page.qtype === LESSON_PAGE_MATCHING) {
    // The first two answers hold the outcomes, right and wrong; the pairs start at index 2. One
    // blank voids the whole response.
    const chosen = page.answers.slice(2).map(({ id }) => form[`response[${id}]`] ?? '')
    return chosen.includes('') ? [] : chosen
  }
  const ticked = page.answers
    .filter(({ id }) => `answer[${id}]` in form)
    .map(({ id }) => String(id))
  const single = (form.answerid ?? form.answer ?? form['answer[text]'])?.trim()
  return single ? [single] : ticked
}

/** The answer that decides where the lesson goes on, if any does. */
export function judge(
  lesson: Lesson,
  page: Page,
  given: string[],
): { answer?: Answer; correct: boolean } {
  const { answers, qtype } = page
  if (qtype === LESSON_PAGE_ESSAY) return { answer: answers[0], correct: false }
  if (qtype === LESSON_PAGE_MATCHING) {
    const correct = answers.slice(2).every(({ response }, row) => response === given[row])
    return { answer: answers[correct ? 0 : 1], correct }
  }
  const right = answers.filter((answer) => isRight(lesson, page, answer))
  const fitting = answers.filter((answer) => fits(page, answer, given))
  if (qtype === LESSON_PAGE_SHORTANSWER || !page.qoption)
    return { answer: fitting[0], correct: right.includes(fitting[0]) }
  // Takes all the right answers and no wrong one. If A and B are right, A with C goes on by C, and
  // A alone has no deciding answer.
  const wrong = fitting.find((answer) => !right.includes(answer))
  const correct = !wrong && fitting.length === right.length
  return { answer: correct ? right[0] : wrong, correct }
}

function fits({ qtype }: Page, { id, answer }: Answer, given: string[]): boolean {
  if (qtype === LESSON_PAGE_NUMERICAL) {
    // '2:3' accepts 2 to 3; a single number is both bounds.
    const bounds = answer.split(':').map(Number)
    return Math.min(...bounds) <= Number(given[0]) && Number(given[0]) <= Math.max(...bounds)
  }
  if (qtype !== LESSON_PAGE_SHORTANSWER) return given.includes(String(id))
  // Needs a text, so an empty response must not get this far.
  const typed = given[0].toLowerCase()
  // 'mito*ion' accepts 'mitochondrion'; without a star the whole text must match.
  const [start, end] = answer.toLowerCase().split('*')
  return end === undefined ? typed === start : typed.startsWith(start) && typed.endsWith(end)
}

export function scoreOf({ settings, pages }: Lesson, { attempts }: Retake) {
  const score = { questions: 0, essays: 0, essayPoints: 0, earned: 0, total: 0 }
  for (const page of pages) {
    const tries = attempts.filter(({ pageid }) => pageid === page.id)
    // Pages not tried don't lower the percentage.
    if (!tries.length) continue
    // Without custom scores each try counts: one right out of three earns 1 of 3.
    const best = settings.custom
      ? Math.max(...page.answers.map((answer) => answer.score))
      : tries.length
    const last = page.answers.find(({ id }) => id === tries.at(-1)?.answerid)
    score.questions++
    score.total += best
    if (page.qtype === LESSON_PAGE_ESSAY) {
      score.essays++
      score.essayPoints += best
    } else
      score.earned += settings.custom
        ? (last?.score ?? 0)
        : tries.filter(({ correct }) => correct).length
  }
  // A total of 0 gives 0 instead of NaN.
  return { ...score, percent: score.total && (100 * score.earned) / score.total }
}

export function progressOf({ pages }: Lesson, retake?: Retake): number {
  // The set counts a page once however often it was seen: 3 of 8 gives 38.
  const seen = new Set(
    [...(retake?.attempts ?? []), ...(retake?.views ?? [])].map(({ pageid }) => pageid),
  )
  const counted = pages.filter((page) => isShown(page) || page.qtype === LESSON_PAGE_CLUSTER)
  return Math.round((100 * seen.size) / counted.length)
}
