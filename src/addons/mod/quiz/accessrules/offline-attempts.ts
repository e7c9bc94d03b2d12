import { deviceTime } from '@/core/util/times'
import { qxaModQuizSyncTime } from '../constants'
import type { AccessRuleHandler, CheckArguments, DataArguments } from './delegate'

export const offlineAttemptsForm = 'qxa-quiz-access-offline-attempts-preflight'

/** Warns that another device may have continued the attempt since the last synchronisation. */
export class OfflineAttemptsRule implements AccessRuleHandler {
  isPreflightCheckRequired(...[, attempt, prefetch]: CheckArguments): boolean {
    if (prefetch) return false
    const age = deviceTime() - (attempt?.quizSyncTime ?? 0)
    // A negative age means that the clock has been set back since.
    return !attempt || age < 0 || age > qxaModQuizSyncTime
  }

  getPreflightDirectiveName() {
    return offlineAttemptsForm
  }

  getFixedPreflightData(...[, , data]: DataArguments) {
    data.confirmdatasaved = 1
  }
}
