import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Answers } from '@/core/components/question/answers'
import { siteTime } from '@/core/sites/time'
import { isAttemptFinished, timeLeftIn, type Attempt } from '../attempts'
import type { PreflightData } from '../online'
import { ATTEMPT_OVERDUE, type QuizQuestion, type QuizRecord } from '../wire'
import { showsSubmission } from './answers'

/** Seconds after the end in which every site still takes what is sent as the time runs out. */
const latency = 10

interface Submission {
  quiz: QuizRecord
  /** As it was before. */
  attempt: Attempt
  /** The attempt's state since then. */
  state: string
  /** As the site got them. */
  answers: Answers
  preflight: PreflightData
  siteId?: string
}

/**
 * Whether the site may have ignored answers. It does so without a word when they come after the attempt's end,
 * and need not let the user look.
 */
export async function areIgnored(qx: Services, submission: Submission): Promise<boolean> {
  const { attempt, state, answers } = submission
  if (!Object.keys(answers).length) return false
  const isOverdue = attempt.state === ATTEMPT_OVERDUE || state === ATTEMPT_OVERDUE
  if (!isOverdue && !(await isLate(qx, submission))) return false
  const shown = await findQuestions(qx, submission).catch(ignore('look for late answers'))
  return !shown || !showsSubmission(shown, answers)
}

/** The user may have more time than the quiz says. */
async function isLate(qx: Services, { quiz, attempt, siteId }: Submission): Promise<boolean> {
  const now = siteTime(qx, await qx.$qxSitesManager.getSite(siteId))
  const isOver = (each: Attempt) => timeLeftIn(quiz, each, now) <= -latency
  if (!isOver(attempt)) return false
  const reading = qx.$qxaModQuiz.withEndTime(attempt, { siteId, cache: 'fallback' })
  return isOver(await reading.catch(ignore('read when the attempt ends', () => attempt)))
}

/** Nothing where the user may not review the attempt. */
async function findQuestions(
  { $qxaModQuiz: quizzes }: Services,
  { attempt: { id }, state, preflight, siteId }: Submission,
): Promise<QuizQuestion[] | undefined> {
  if (isAttemptFinished(state)) return (await quizzes.findAttemptReview(id, siteId))?.questions
  return quizzes.getAttemptSummary(id, preflight, { siteId, cache: 'never' })
}
