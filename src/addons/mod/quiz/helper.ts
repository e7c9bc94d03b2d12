/*
 * Turns quiz data into display text for the current language. Most methods pick a language key and
 * fill in a grade or date; `describeAttempt` combines them into one attempt's row, limited to the
 * columns that may be shown. The class keeps no state besides the services. Due dates reach it in
 * milliseconds, an attempt's own times in seconds.
 */
import type { Services } from '@/kernel/services'
import { qxToLocaleString } from '@/core/ui/filters'
import { getAttemptDueDate, isAttemptFinished, type Attempt } from './attempts'
import { rescaleGrade, roundGrade, type Columns, type Grade } from './grades'
import * as wire from './wire'

const gradeMethods: Partial<Record<number, string>> = {
  [wire.GRADEHIGHEST]: 'gradehighest',
  [wire.GRADEAVERAGE]: 'gradeaverage',
  [wire.ATTEMPTFIRST]: 'attemptfirst',
  [wire.ATTEMPTLAST]: 'attemptlast',
}

const stateNames: Partial<Record<string, string>> = {
  [wire.ATTEMPT_IN_PROGRESS]: 'stateinprogress',
  [wire.ATTEMPT_OVERDUE]: 'stateoverdue',
  [wire.ATTEMPT_FINISHED]: 'statefinished',
  [wire.ATTEMPT_ABANDONED]: 'stateabandoned',
}

/** Puts quizzes, attempts and grades into words. */
export class QuizHelper {
  constructor(private readonly qx: Services) {}

  /** One of the quiz's texts, by the end of its language key. */
  text(key: string | undefined, $a?: unknown): string {
    // An absent key gives an empty text, so the lookups in the two tables above need no check for
    // unknown values.
    return key ? this.qx.$qxLang.instant(`qxa.mod_quiz.${key}`, { $a }) : ''
  }

  formatGrade(grade: Grade, { decimalpoints }: wire.QuizRecord): string {
    // Rounding yields undefined for a missing grade or -1, which then reads as not yet graded.
    const rounded = roundGrade(grade, decimalpoints)
    return this.qx.$qxUtil.formatFloat(rounded) || this.text('notyetgraded')
  }

  getQuizGradeMethod({ grademethod }: wire.QuizRecord): string {
    return this.text(gradeMethods[Number(grademethod)])
  }

  getAttemptReadableStateName(state: string): string {
    return this.text(stateNames[state])
  }

  /** The state's name, and perhaps a sentence with its date. */
  getAttemptReadableState(quiz: wire.QuizRecord, attempt: Attempt): string[] {
    // This comes first because `state` is still the one the site last reported.
    if (attempt.finishedOffline) return [this.text('finishnotsynced')]
    const name = this.getAttemptReadableStateName(attempt.state)
    const dueDate = getAttemptDueDate(quiz, attempt)
    if (attempt.state === wire.ATTEMPT_FINISHED) {
      // `timefinish` is already in seconds, so it skips the conversion that the due date below
      // needs.
      return [name, this.text('statefinisheddetails', qxToLocaleString(attempt.timefinish))]
    }
    // The due date is 0 when the attempt has no end, and then the name stands alone.
    if (attempt.state === wire.ATTEMPT_OVERDUE && dueDate) {
      return [name, this.text('stateoverduedetails', this.getReadableTimeFromTimestamp(dueDate))]
    }
    return name ? [name] : []
  }

  /**
   * Empty unless the attempt is in progress or overdue and has an end. Overdue adds the grace
   * period: an end at 1000 s with 60 s of grace gives 1060000 ms.
   */
  getAttemptDueDateWarning(quiz: wire.QuizRecord, attempt: Attempt): string {
    const dueDate = getAttemptDueDate(quiz, attempt)
    const isOverdue = attempt.state === wire.ATTEMPT_OVERDUE
    const key = isOverdue ? 'overduemustbesubmittedby' : 'mustbesubmittedby'
    return dueDate ? this.text(key, this.getReadableTimeFromTimestamp(dueDate)) : ''
  }

  /** Why the attempt cannot be submitted from the application. */
  getPreventSubmitMessages(questions: wire.QuizQuestion[]): string[] {
    const { $qxLang: language, $qxQuestionDelegate: types } = this.qx
    return questions.flatMap((question) => {
      const reason = types.getPreventSubmitMessage(question)
      if (!reason) return []
      // Questions without a number are identified by their slot.
      const params = { $a: question.number ?? question.slot, $b: language.instant(reason) }
      return language.instant('qx.question.questionmessage', params)
    })
  }

  getReadableTimeFromTimestamp(milliseconds?: number): string {
    // Zero counts as no time, just like undefined.
    if (!milliseconds) return this.qx.$qxLang.instant('qx.core.never')
    return qxToLocaleString(milliseconds / 1000)
  }

  /** What may be shown of an attempt; the rest is empty. `best` is the grade to highlight. */
  describeAttempt(quiz: wire.QuizRecord, columns: Columns, attempt: Attempt, best?: number) {
    const finished = isAttemptFinished(attempt.state)
    // With 8 marks out of 10 and a quiz grade of 50, this is 40.
    const rescaledGrade = rescaleGrade(attempt.sumgrades, quiz)
    const format = (grade: Grade, isShown: boolean) =>
      finished && isShown ? this.formatGrade(grade, quiz) : ''
    const readableGrade = format(rescaledGrade, columns.showGradeColumn)
    // Stricter than `finished`, which includes abandoned attempts: those and previews show their
    // grades but are never highlighted.
    const counts = !attempt.preview && attempt.state === wire.ATTEMPT_FINISHED
    // The highlight compares formatted texts, so grades that differ only beyond the shown decimals
    // match, and several attempts can be highlighted. The check for undefined matters: an ungraded
    // attempt and an absent best grade would both read as not yet graded.
    return {
      id: attempt.id,
      name: attempt.preview ? this.text('preview') : String(attempt.attempt),
      finished,
      rescaledGrade,
      readableState: this.getAttemptReadableState(quiz, attempt),
      readableMark: format(attempt.sumgrades, columns.showMarkColumn),
      readableGrade,
      highlightGrade:
        counts && best !== undefined && readableGrade === this.formatGrade(best, quiz),
    }
  }

  /** The headings of marks and grades, each with its maximum. */
  getGradeHeadings(quiz: wire.QuizRecord) {
    return {
      marks: `${this.text('marks')} / ${this.formatGrade(quiz.sumgrades, quiz)}`,
      grade: `${this.text('grade')} / ${this.formatGrade(quiz.grade, quiz)}`,
    }
  }

  /** "Question 3", or "Information" for what has no number. */
  getQuestionTitle({ number }: { number?: number }): string {
    // A number of 0 is treated as none, too.
    const key = number ? 'qx.question.questionno' : 'qx.question.information'
    return this.qx.$qxLang.instant(key, { $a: number })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModQuizHelper: QuizHelper
  }
}
