/*
 * Computes the grade of a retake from its attempts and converts it to the lesson's scale.
 * `lessonGrade` sums points page by page, either one per attempt or, in a custom lesson, from the
 * scores of the answers, and derives a percentage that `scaledGrade` takes as its input.
 */
import { qxCoreGradeTypeNone } from '@/core/components/grades/constants'
import { roundToDecimals } from '@/core/util/numbers'
import { LESSON_PAGE_ESSAY } from '../constants'
import type { LessonRecord, PageAnswer } from '../wire'
import type { Attempt, Grade, Setting } from './types'

export const emptyGrade: Grade = {
  nquestions: 0,
  attempts: 0,
  total: 0,
  earned: 0,
  grade: 0,
  nmanual: 0,
  manualpoints: 0,
}

/**
 * Grades a retake from its attempts, oldest first. Only attempted pages count, each with its first
 * `maxattempts` attempts.
 */
export function lessonGrade(
  { lesson, pages }: Pick<Setting, 'lesson' | 'pages'>,
  attempts: Attempt[],
  answersByPage: Map<number, PageAnswer[]>,
): Grade {
  // `emptyGrade` is shared, so the sums go into a copy.
  const grade = { ...emptyGrade }
  if (!attempts.length) return grade
  for (const [pageId, all] of Map.groupBy(attempts, ({ pageid }) => Number(pageid))) {
    // A limit of 0 means no limit; passed on as it is, it would leave no attempts.
    const counted = all.slice(0, lesson.maxattempts || undefined)
    const isEssay = pages[pageId]?.qtype === LESSON_PAGE_ESSAY
    const points = lesson.custom
      ? customPoints(counted[counted.length - 1], answersByPage.get(pageId) ?? [], isEssay)
      : {
          earned: counted.filter(({ correct }) => correct).length,
          total: counted.length,
          manual: 1,
        }
    grade.nquestions++
    grade.attempts += counted.length
    grade.earned += points.earned
    grade.total += points.total
    if (!isEssay) continue
    grade.nmanual++
    grade.manualpoints += points.manual
  }
  // Questions missing from the minimum count as wrong: with 3 of 5 viewed, the total grows by 2.
  if (!lesson.custom) grade.total += Math.max((lesson.minquestions ?? 0) - grade.nquestions, 0)
  if (grade.total) grade.grade = roundToDecimals((100 * grade.earned) / grade.total, 5)
  return grade
}

function customPoints(last: Attempt, answers: PageAnswer[], isEssay: boolean) {
  const scores = answers.map(({ score = 0 }) => score)
  const chosen = answers.find(({ id }) => id === Number(last.answerid))?.score ?? 0
  // `Object` turns a missing `useranswer` into an empty object, so an essay without a score earns
  // 0.
  return {
    earned: isEssay ? Number(Object(last.useranswer).score) || 0 : chosen,
    total: scores.length ? Math.max(...scores) : 0,
    manual: chosen,
  }
}

/** A retake's grade on the lesson's own scale. */
export function scaledGrade({ grade: total = 0 }: LessonRecord, { grade }: Grade) {
  // A grade of 33.33333 percent on a scale up to 10 becomes 3.3.
  return { grade: roundToDecimals((grade * total) / 100, 1), total }
}

/** A maximum grade of 0 means that the lesson is not graded. */
export function isGraded(lesson: LessonRecord): boolean {
  return (lesson.grade ?? qxCoreGradeTypeNone) !== qxCoreGradeTypeNone
}
