/*
 * Turns the address of a quiz's review into a route of the app. The address has only the attempt
 * for certain, so the review is read first to learn the quiz, and the quiz leads to the course if
 * the link came without one.
 */
import type { LinkParams } from '@/core/components/contentlinks/handler'
import { canFindCourse, type ActivityLink } from '@/core/components/course/activity/links'
import { allPages } from './constants'

/**
 * `page=2` gives 2. A missing page parses to NaN and gives `allPages`, as does `showall=1`. The
 * text '0' is truthy, hence its own comparison.
 */
export function reviewPageOf({ showall, page }: LinkParams): number {
  const number = parseInt(String(page), 10)
  return (showall && showall !== '0') || Number.isNaN(number) ? allPages : number
}

export const reviewLink: ActivityLink = {
  pattern: /\/mod\/quiz\/review\.php.*[?&]attempt=\d+/,
  isEnabled: canFindCourse,
  async open(qx, { params, site, courseId }) {
    const siteId = site.getId()
    const attemptid = parseInt(String(params.attempt), 10)
    const review = await qx.$qxaModQuiz.getAttemptReview(attemptid, allPages, { siteId })
    const quizid = review.attempt.quiz
    const courseid =
      courseId || (await qx.$qxCourse.getModuleBasicInfoByInstance(quizid, 'quiz', siteId)).course
    const page = reviewPageOf(params)
    return { state: 'site.mod_quiz-review', params: { quizid, attemptid, courseid, page } }
  },
}
