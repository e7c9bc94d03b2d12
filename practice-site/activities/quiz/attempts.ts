/*
 * Decides what may happen to a user's attempts at a quiz: when they end, what they are worth, and
 * how they start and finish. The attempts live in the site state and are filtered anew on each
 * access, so a change to one shows at once in grades and limits. Creating an `OpenQuiz` is itself
 * a change, since it expires attempts that are overdue. Finishing one passes its marks on to the
 * gradebook and to completion.
 */
import * as wire from '../../../src/addons/mod/quiz/wire.ts'
import { now } from '../../content/dates.ts'
import type { Call } from '../../functions/define.ts'
import { setGrade } from '../../rules/gradebook.ts'
import { finishUsage, maxTotalMark, startUsage, totalMark } from '../../questions/index.ts'
import { findById, nextId } from '../../records.ts'
import { complete, openInstance, teaches } from '../modules.ts'
import type { Quiz, QuizAttempt } from './content.ts'

export function findQuiz({ state }: Call, id: number): Quiz {
  return findById(state.quizzes, id, 'quiz')
}

/**
 * Keeps the order of `quizAttempts`, to which `start` appends; `bestGrade` relies on it for the
 * first and last attempt.
 */
export function attemptsOf({ state, user }: Call, quizId: number): QuizAttempt[] {
  return state.quizAttempts.filter(({ quiz, userid }) => quiz === quizId && userid === user.id)
}

/**
 * An overdue attempt still counts as open: it can be submitted, though its pages can no longer be
 * read.
 */
export function isOpen({ state }: QuizAttempt): boolean {
  return state === wire.ATTEMPT_IN_PROGRESS || state === wire.ATTEMPT_OVERDUE
}

/** Seconds after its end in which an attempt still takes the answers that are on their way. */
const latency = 60

/** One quiz as one user sees it. Opening it closes the attempts whose time has long run out. */
export class OpenQuiz {
  readonly module
  readonly quiz
  /** Teachers preview, and are bound by no limit. */
  readonly isTeacher

  constructor(
    private readonly call: Call,
    id: number,
  ) {
    this.module = openInstance(call, 'quiz', id)
    this.quiz = findQuiz(call, id)
    this.isTeacher = teaches(call, this.module)
    // Comes last because `finish`, which `expire` may call, needs `module` and `quiz`. `filter`
    // has made a new array, so changing states in the loop skips nobody.
    for (const attempt of this.attempts.filter(isOpen)) this.expire(attempt, latency)
  }

  get attempts(): QuizAttempt[] {
    return attemptsOf(this.call, this.quiz.id)
  }

  /** Why the user may not start another attempt. */
  get obstacles(): string[] {
    const { attempts: allowed } = this.quiz.settings
    // An allowance of 0 means no limit. Open attempts count too: with 2 allowed, one finished and
    // one running bar a third.
    const isUsedUp = allowed > 0 && this.attempts.length >= allowed && !this.isTeacher
    return isUsedUp ? ['No more attempts are allowed.'] : []
  }

  get isClosed(): boolean {
    const { timeclose } = this.quiz.settings
    // A `timeclose` of 0 never closes the quiz. Otherwise it closes once more than `latency`
    // seconds have passed.
    return timeclose > 0 && timeclose + latency < now()
  }

  /** The grade that counts, by the quiz's method. */
  get bestGrade(): number | undefined {
    // Attempts without a mark drop out as empty arrays, while a grade of 0 stays in and counts.
    const grades = this.attempts
      .filter(({ preview }) => !preview)
      .flatMap((attempt) => this.gradeOf(attempt) ?? [])
    // Without this, `reduce` would throw on an empty list and `Math.max` would return -Infinity.
    if (!grades.length) return undefined
    const { grademethod } = this.quiz.settings
    if (grademethod === wire.ATTEMPTFIRST) return grades[0]
    if (grademethod === wire.ATTEMPTLAST) return grades.at(-1)
    if (grademethod === wire.GRADEAVERAGE) return grades.reduce((a, b) => a + b) / grades.length
    return Math.max(...grades)
  }

  gradeOf({ sumgrades }: QuizAttempt): number | undefined {
    if (typeof sumgrades !== 'number') return undefined
    // Scales marks to the quiz's grade: 6 marks out of 8 in a quiz graded out of 10 give 7.5.
    return (sumgrades * this.quiz.settings.grade) / maxTotalMark(this.quiz.pages.flat())
  }

  feedbackFor(grade: number): string {
    const { feedback, settings } = this.quiz
    // The first share that is reached wins, so the list must run from high to low. With a grade of
    // 10, 6.5 misses 0.8 but reaches 0.5. A negative grade is treated as 0, so it still finds the
    // entry for 0.
    return feedback?.find(([share]) => Math.max(grade, 0) >= share * settings.grade)?.[1] ?? ''
  }

  /** 0 for none. */
  endOf({ timestart }: QuizAttempt): number {
    const { timelimit, timeclose } = this.quiz.settings
    // Zeros mean no limit and have to go before `Math.min`, which would otherwise pick them. Of
    // two real limits the earlier one holds.
    const ends = [timelimit && timestart + timelimit, timeclose].filter(Boolean)
    return ends.length ? Math.min(...ends) : 0
  }

  /**
   * Checks nothing itself; the caller must already have dealt with open attempts, obstacles and
   * the password.
   */
  start(): QuizAttempt {
    const { state, user } = this.call
    const { pages, settings } = this.quiz
    const id = nextId(state.quizAttempts)
    // Slots are numbered from 1 across all pages, and a 0 ends each page in `layout`: pages of
    // two, one and one questions give `1,2,0,3,0,4,0`.
    let slot = 0
    const attempt: QuizAttempt = {
      id,
      quiz: this.quiz.id,
      userid: user.id,
      attempt: this.attempts.length + 1,
      layout: pages.flatMap((page) => [...page.map(() => ++slot), 0]).join(),
      currentpage: 0,
      preview: Number(this.isTeacher),
      state: wire.ATTEMPT_IN_PROGRESS,
      timestart: now(),
      timefinish: 0,
      timemodified: now(),
      sumgrades: null,
      usage: startUsage(id, settings.preferredbehaviour, pages.flat()),
    }
    state.quizAttempts.push(attempt)
    return attempt
  }

  finish(attempt: QuizAttempt) {
    // The usage is finished before `totalMark` reads it.
    finishUsage(attempt.usage)
    attempt.state = wire.ATTEMPT_FINISHED
    attempt.timefinish = attempt.timemodified = now()
    attempt.sumgrades = totalMark(attempt.usage) ?? null
    // A preview ends here, without touching the gradebook or completion.
    if (attempt.preview) return
    // Read after `sumgrades` is set, so this attempt takes part. The gradebook gets the grade that
    // counts, which may come from an earlier attempt.
    const grade = this.bestGrade
    if (grade !== undefined) setGrade(this.call.state, this.module.id, attempt.userid, { grade })
    complete(this.module, attempt.userid)
  }

  /** Acts on an attempt whose time ran out more than `tolerance` seconds ago. */
  expire(attempt: QuizAttempt, tolerance: number) {
    const end = this.endOf(attempt)
    // With an end at 1000 and a tolerance of 60, lateness at 1100 is 40. A negative tolerance lets
    // the attempt expire shortly before its end.
    const lateness = now() - end - tolerance
    // Without the test for 0, an attempt with no end would look extremely late.
    if (!end || lateness < 0 || attempt.preview) return
    const { graceperiod } = this.quiz.settings
    if (!graceperiod) return this.finish(attempt)
    // An attempt that is already overdue comes through here again on later openings, and is
    // abandoned once the grace period is over.
    attempt.state = lateness > graceperiod ? wire.ATTEMPT_ABANDONED : wire.ATTEMPT_OVERDUE
  }
}
