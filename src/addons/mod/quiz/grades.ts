import type { GradeItem } from '@/core/components/grades/wire'
import { roundToDecimals, unrounded } from '@/core/util/numbers'
import { QUESTION_OPTIONS_MARK_AND_MAX, type BestGrade, type QuizRecord } from './wire'

export type Grade = number | string | null | undefined

/** The review options that apply to some, and to all, of the user's attempts. */
export type ReviewOptions = Record<'someoptions' | 'alloptions', Partial<Record<string, number>>>

/** A grade below this counts as zero. */
const leastGrade = 0.000005

/** A grade with the quiz's number of decimals. Undefined if there is none, which sites also send as -1. */
export function roundGrade(grade: Grade, decimals?: number): number | undefined {
  const value = parseFloat(String(grade))
  return Number.isNaN(value) || value === -1 ? undefined : roundToDecimals(value, decimals)
}

/** Marks as a share of the quiz's grade. */
export function rescaleGrade(marks: Grade, { grade = 0, sumgrades = 0 }: QuizRecord) {
  const value = parseFloat(String(marks))
  if (Number.isNaN(value)) return undefined
  return sumgrades >= leastGrade ? (value * grade) / sumgrades : 0
}

function quizHasGrades({ grade = 0, sumgrades = 0 }: QuizRecord): boolean {
  return grade >= leastGrade && sumgrades >= leastGrade
}

export function showsMarks(options: ReviewOptions['someoptions']): boolean {
  return (options.marks ?? 0) >= QUESTION_OPTIONS_MARK_AND_MAX
}

/** What the screens may show of a quiz's attempts. */
export function columnsOf(quiz: QuizRecord, { someoptions, alloptions }: ReviewOptions) {
  const showGradeColumn = showsMarks(someoptions) && quizHasGrades(quiz)
  return {
    showAttemptColumn: quiz.attempts !== 1,
    showGradeColumn,
    showMarkColumn: showGradeColumn && quiz.grade !== quiz.sumgrades,
    showFeedbackColumn: !!quiz.hasfeedback && !!alloptions.overallfeedback,
  }
}

export type Columns = ReturnType<typeof columnsOf>

/** The gradebook's grade, which is only display text. `best` stands in for one such as "B+" or "85 %". */
export function gradebookGrade(item: GradeItem | undefined, best: BestGrade): number | undefined {
  const text = String(item?.gradeformatted ?? '').trim()
  if (!/^-?\d+([.,]\d+)?$/.test(text)) return best.grade
  return unrounded(text, Number(text.replace(',', '.')), best.grade)
}

/** The grade to show, and whether a teacher has overridden it in the gradebook. */
export function resultOf(quiz: QuizRecord, gradebook: number, best: number | undefined) {
  const given = roundGrade(gradebook, quiz.decimalpoints)
  const earned = roundGrade(best, quiz.decimalpoints)
  // The gradebook caps a grade at the maximum, which is no override by a teacher.
  const isCapped = gradebook === quiz.grade && (earned ?? 0) > (given ?? 0)
  return { grade: isCapped ? earned : given, gradeOverridden: !isCapped && given !== earned }
}
