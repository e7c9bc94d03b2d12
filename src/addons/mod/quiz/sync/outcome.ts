import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import { siteTime } from '@/core/sites/time'
import { lookUp } from '@/core/util/failures'
import { isEmpty } from '@/core/util/records'
import { hasRunOut, isAttemptFinished, latency, timeLeftIn, type Attempt } from '../attempts'
import { allPages } from '../constants'
import type { PreflightData } from '../online'
import { ATTEMPT_ABANDONED, ATTEMPT_OVERDUE, type QuizRecord } from '../wire'
import { showsSubmission } from './answers'

export interface Submission {
  quiz: QuizRecord
  /** The attempt as it was before the submission. */
  attempt: Attempt
  /** The attempt's state after the submission. */
  state: string
  /** The answers as the site got them. */
  answers: Answers
  /** Whether a try may have reached the site. */
  wasSent?: boolean
  preflight: PreflightData
  siteId?: string
  /** Whether to assume that the site has the answers if the user may not see the attempt. */
  isLikely?: boolean
}

/**
 * Whether the site has the answers of a submission. It also replies when it ignores them because the attempt
 * has ended. So after a late reply, or when the reply `isLost`, this looks for them in the attempt. If the
 * user may not see it, the time at which the attempt has ended tells whether the site took them. Rejects while
 * neither can be read.
 */
export async function hasArrived(qx: Services, submission: Submission, isLost = false) {
  const { attempt, state, answers, wasSent = true, preflight, siteId, isLikely } = submission
  const { $qxaModQuiz: quizzes } = qx
  // Nothing of an abandoned attempt counts, also if the site has it.
  if (state === ATTEMPT_ABANDONED) return false
  if (isEmpty(answers)) return true
  const now = siteTime(qx, await qx.$qxSitesManager.getSite(siteId))
  const hasReplyInTime =
    !isLost && state !== ATTEMPT_OVERDUE && !(await isLate(qx, submission, now))
  if (hasReplyInTime) return true
  const how = { siteId, cache: 'never' } as const
  const reading = isAttemptFinished(state)
    ? quizzes
        .getAttemptReview(attempt.id, allPages, { ...how, filter: false })
        .then(({ questions }) => questions)
    : quizzes.getAttemptSummary(attempt.id, preflight, how)
  const shown = await lookUp(reading)
  if (shown?.length) return showsSubmission(shown, answers)
  if (isLikely || !wasSent || attempt.state === ATTEMPT_OVERDUE) return !!isLikely
  return isEndedBySubmission(qx, submission)
}

async function isEndedBySubmission(qx: Services, { quiz, attempt, siteId }: Submission) {
  const { $qxaModQuiz: quizzes } = qx
  const how = { siteId, cache: 'never' } as const
  const [attempts, timed] = await Promise.all([
    quizzes.getUserAttempts(quiz.id, how),
    lookUp(quizzes.withEndTime(attempt, how)),
  ])
  const ended = attempts.find(({ id }) => id === attempt.id)
  return !!ended && !hasRunOut(quiz, { ...ended, endtime: timed?.endtime })
}

/** Whether a time, in seconds, is so long after the attempt's end that the site may ignore answers. */
async function isLate(qx: Services, { quiz, attempt, siteId }: Submission, time: number) {
  if (attempt.state === ATTEMPT_OVERDUE) return true
  const isOver = (each: Attempt) => timeLeftIn(quiz, each, time) <= -latency
  if (!isOver(attempt)) return false
  // The user may have more time than the quiz says.
  const reading = qx.$qxaModQuiz.withEndTime(attempt, { siteId, cache: 'fallback' })
  return isOver((await lookUp(reading)) ?? attempt)
}
