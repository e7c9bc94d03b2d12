import type { Attempt } from '../attempts'
import type { AccessRuleHandler, CheckArguments } from './delegate'

/** Seconds before the quiz closes from which the time left is shown. */
const QUIZ_SHOW_TIME_BEFORE_DEADLINE = 3600

export const timeLimitForm = 'qxa-quiz-access-time-limit-preflight'

/** Whether this is a teacher's preview, which may go on after its end. */
function isLatePreview(attempt: Attempt, endTime: number, timeNow: number): boolean {
  return !!attempt.preview && timeNow > endTime
}

/** The rule of quizzes with a time limit: asks before the clock starts, and shows the time left. */
export class TimeLimitRule implements AccessRuleHandler {
  isPreflightCheckRequired(...[, attempt]: CheckArguments): boolean {
    return !attempt
  }

  getPreflightDirectiveName() {
    return timeLimitForm
  }

  shouldShowTimeLeft(attempt: Attempt, endTime: number, timeNow: number): boolean {
    return !isLatePreview(attempt, endTime, timeNow)
  }
}

/** The rule of quizzes that close: shows the time left during the last hour. */
export class OpenCloseDateRule implements AccessRuleHandler {
  shouldShowTimeLeft(attempt: Attempt, endTime: number, timeNow: number): boolean {
    const isNear = timeNow > endTime - QUIZ_SHOW_TIME_BEFORE_DEADLINE
    return isNear && !isLatePreview(attempt, endTime, timeNow)
  }
}
