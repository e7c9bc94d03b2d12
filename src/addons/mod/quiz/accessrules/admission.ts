import type { Services } from '@/kernel/services'
import { isRefusal, lookUp } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import type { AttemptSession } from '../player/session'
import { readingFor } from '../quiz'
import type { Preflight, PreflightRequest } from './preflight'

/**
 * Keeps an open attempt admitted: a teacher may change its access rules, such as the password, and the site then
 * refuses every call on it.
 */
export class Admission {
  constructor(
    private readonly qx: Services,
    private readonly preflight: Preflight,
    private readonly session: AttemptSession,
    private request: PreflightRequest,
  ) {}

  get rules(): string[] {
    return this.request.rules
  }

  /** Does what the site may refuse because of a rule. Then asks for what the rules need now, and tries again. */
  async during<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (failure) {
      if (!isRefusal(failure) || !(await this.#renew())) throw failure
      return this.during(work)
    }
  }

  /**
   * Gathers again what the rules need. Resolves to whether that is new, and the site accepts it. Rejects while
   * nobody knows: the refusal is then no verdict on the answers.
   */
  async #renew(): Promise<boolean> {
    const { $qxaModQuizAccessRulesDelegate: registry } = this.qx
    let isNew = await this.#renewRules()
    while (!this.preflight.isClosed) {
      const request = { ...this.request, attempt: this.session.attempt }
      try {
        await this.preflight.checkPreflightData(request)
        return isNew
      } catch (failure) {
        if (!isRefusal(failure)) throw failure
        if (!(await this.session.isInProgress())) return false
        const { rules, quiz, attempt, siteId } = request
        const asks = await registry.isPreflightCheckRequired(rules, quiz, attempt, false, siteId)
        if (!asks) return false
        await this.preflight.showError(failure)
        isNew = await this.preflight.ask(request)
      }
    }
    return false
  }

  /** Reads the rules again. Resolves to whether a teacher has changed them. */
  async #renewRules(): Promise<boolean> {
    const { quiz, rules, siteId } = this.request
    const reading = this.qx.$qxaModQuiz.getQuizAccessInformation(quiz.id, readingFor(false, siteId))
    const access = await lookUp(reading)
    if (!access || isSameJson(access.activerulenames, rules)) return false
    this.request = { ...this.request, rules: access.activerulenames }
    return true
  }
}
