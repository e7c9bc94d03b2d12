import type { Attempt } from '../attempts'
import type { AccessRuleHandler, CheckArguments } from './delegate'

/** Seconds. */
const QUIZ_SHOW_TIME_BEFORE_DEADLINE = 3600

export const timeLimitForm = 'qxa-quiz-access-time-limit-preflight'

/** A teacher may go on with a preview after its end. */
function isLatePreview(attempt: Attempt, endTime: number, timeNow: number): boolean {
  return !!attempt.preview && timeNow > endTime
}

/** Asks before the clock starts, and shows it. */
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

/** Shows the clock during the last hour before the quiz closes. */
export class OpenCloseDateRule implements AccessRuleHandler {
  shouldShowTimeLeft(attempt: Attempt, endTime: number, timeNow: number): boolean {
    const isNear = timeNow > endTime - QUIZ_SHOW_TIME_BEFORE_DEADLINE
    return isNear && !isLatePreview(attempt, endTime, timeNow)
  }
}
