import {
  ATTEMPT_ABANDONED,
  ATTEMPT_FINISHED,
  ATTEMPT_IN_PROGRESS,
  ATTEMPT_OVERDUE,
  type AttemptRecord,
  type QuizQuestion,
  type QuizRecord,
} from './wire'

/** An attempt with what the device knows about it. */
export interface Attempt extends AttemptRecord {
  /** The user has finished it, but the site does not know yet. */
  finishedOffline?: boolean
  /** When the quiz was last synchronised, in milliseconds. */
  quizSyncTime?: number
  /** When the site ends it, in seconds; 0 for never. Some users are given more time than the quiz says. */
  endtime?: number
}

export function isAttemptFinished(state: string | undefined): boolean {
  return state === ATTEMPT_FINISHED || state === ATTEMPT_ABANDONED
}

export function getLastFinishedAttemptFromList(attempts: Attempt[]): Attempt | undefined {
  return attempts.findLast(({ state }) => isAttemptFinished(state))
}

export function countFinished(attempts: Attempt[]): number {
  return attempts.filter(({ state }) => isAttemptFinished(state)).length
}

/** The last attempt, when it can be continued. */
export function findUnfinished(attempts: Attempt[]): Attempt | undefined {
  const last = attempts.at(-1)
  return isAttemptFinished(last?.state) ? undefined : last
}

/** Whether the attempt's pages can no longer be opened. */
export function hasOnlySummary({ state, finishedOffline }: Attempt): boolean {
  return state === ATTEMPT_OVERDUE || !!finishedOffline
}

export function isNavigationSequential(quiz: QuizRecord): boolean {
  return quiz.navmethod === 'sequential'
}

export function isQuizOffline(quiz: QuizRecord): boolean {
  return !!quiz.allowofflineattempts
}

/** When the attempt ends, in seconds since 1970; infinite if it has no end. */
export function deadlineOf(quiz: QuizRecord, { timestart, endtime }: Attempt): number {
  if (endtime !== undefined) return endtime || Infinity
  const { timelimit, timeclose } = quiz
  return Math.min(timelimit ? timestart + timelimit : Infinity, timeclose || Infinity)
}

/** Seconds after an attempt's end in which every site still takes its answers. */
export const latency = 10

/**
 * Whether the site may have finished an attempt by itself, because its time had run out. It dates that to the
 * end or later, but not to the seconds in which it still takes answers.
 */
export function hasRunOut(quiz: QuizRecord, attempt: Attempt): boolean {
  const lateness = attempt.timefinish - deadlineOf(quiz, attempt)
  return lateness === 0 || lateness > latency
}

/** Until when an open attempt can be submitted, in milliseconds since 1970; 0 if there is no such time. */
export function getAttemptDueDate(quiz: QuizRecord, attempt: Attempt): number {
  const { graceperiod = 0 } = quiz
  const deadline = deadlineOf(quiz, attempt)
  if (!Number.isFinite(deadline)) return 0
  if (attempt.state === ATTEMPT_IN_PROGRESS) return deadline * 1000
  return attempt.state === ATTEMPT_OVERDUE ? (deadline + graceperiod) * 1000 : 0
}

/** Seconds in which the attempt still takes answers; infinite without a limit. `now` is the site's time. */
export function timeLeftIn(quiz: QuizRecord, attempt: Attempt, now: number): number {
  return attempt.state === ATTEMPT_IN_PROGRESS ? deadlineOf(quiz, attempt) - now : 0
}

export function bySlot(questions: QuizQuestion[]): Map<number, QuizQuestion> {
  return new Map(questions.map((question) => [question.slot, question]))
}

function slotsByPage(layout: string): number[][] {
  const pages: number[][] = [[]]
  for (const slot of layout.split(',').map(Number)) {
    if (slot) pages[pages.length - 1].push(slot)
    else pages.push([])
  }
  return pages.slice(0, -1)
}

export function getPagesFromLayout(layout: string): number[] {
  return [...slotsByPage(layout).keys()]
}

/** The pages that hold any of the slots. */
export function getPagesFromLayoutAndQuestions(
  layout: string,
  bySlot: ReadonlyMap<number, unknown>,
): number[] {
  return slotsByPage(layout).flatMap((slots, page) =>
    slots.some((slot) => bySlot.has(slot)) ? [page] : [],
  )
}

/** The pages that can be opened. The site refuses those that a sequential attempt has passed. */
export function openPages(
  quiz: QuizRecord,
  attempt: Attempt,
  pages = getPagesFromLayout(attempt.layout),
): number[] {
  return isNavigationSequential(quiz) ? pages.filter((page) => page >= attempt.currentpage) : pages
}
