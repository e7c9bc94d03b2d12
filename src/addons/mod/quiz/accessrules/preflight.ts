import { reactive } from 'vue'
import type { Services } from '@/kernel/services'
import { qxCoreDontShowError } from '@/core/constants'
import { accountIdOf } from '@/core/sites/fresh-view'
import { isRefusal, textOfFailure } from '@/core/util/failures'
import type { AccessRuleHandler } from './delegate'
import { hasOnlySummary, type Attempt } from '../attempts'
import type { PreflightData } from '../online'
import { readingFor } from '../quiz'
import type { AttemptPage, QuizRecord } from '../wire'

export interface PreflightRequest {
  /** The quiz's active rules. */
  rules: string[]
  quiz: QuizRecord
  /** Absent when a new attempt is about to start. */
  attempt?: Attempt
  /** For a download or a synchronisation, rather than for playing. */
  prefetch?: boolean
  siteId?: string
  offline?: boolean
}

/** An attempt, and its current page if that was read. */
export interface OpenedAttempt {
  attempt: Attempt
  page?: AttemptPage
}

/** Gathers what a quiz's access rules need, and tries it on the site. It needs no screen. */
export class Preflight {
  /** The forms write here, so what was typed outlasts the modal. */
  readonly data: PreflightData = reactive({})
  #cancel?: () => void
  #isClosed = false

  /** `title` is the language key of the modal's title. */
  constructor(
    private readonly qx: Services,
    private readonly title: string,
  ) {}

  /**
   * Shows the forms that the rules require, and resolves to whether there were any. When the user
   * closes the modal it rejects with a failure that is not shown.
   */
  async ask(request: PreflightRequest, onOpen?: () => void): Promise<boolean> {
    const { rules, quiz, attempt, prefetch, siteId } = request
    const handlers = await this.#rules.findRequiringCheck(rules, quiz, attempt, prefetch, siteId)
    if (!handlers.length) return false
    // Asks only the account's own user, who may have left it during a download or synchronisation.
    if (accountIdOf(siteId ?? '') !== this.qx.$qxSite.getId()) {
      return Promise.reject(qxCoreDontShowError)
    }
    const unsupported = this.qx.$qxaModQuiz.getUnsupportedRules(rules)
    if (unsupported.length) {
      const message = this.qx.$qxLang.instant('qxa.mod_quiz.errorrulesnotsupported')
      return Promise.reject(`${message} ${JSON.stringify(unsupported)}`)
    }
    onOpen?.()
    await this.#showModal(handlers, request)
    return true
  }

  /** Asks nothing any more. Closes the modal as the user would. */
  close() {
    this.#isClosed = true
    this.#cancel?.()
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  /** Shows an error and waits until it is closed: the modal that opens again would cover it. */
  async showError(failure: unknown) {
    const title = this.qx.$qxLang.instant('qx.core.error')
    await this.qx.$qxOverlays.openPopup({ title, body: textOfFailure(failure) || title })
  }

  /** Makes the first call on the attempt, which starts one when there is none, and returns it. */
  async checkPreflightData(request: PreflightRequest): Promise<OpenedAttempt> {
    const { rules, quiz, attempt, prefetch, siteId } = request
    const about = [rules, quiz, attempt, this.data, prefetch, siteId] as const
    await this.#rules.getFixedPreflightData(...about)
    try {
      const opened = await this.#open(request)
      await this.#rules.notifyPreflightCheckPassed(...about)
      return opened
    } catch (failure) {
      if (isRefusal(failure)) await this.#rules.notifyPreflightCheckFailed(...about)
      throw failure
    }
  }

  async #open(request: PreflightRequest): Promise<OpenedAttempt> {
    const { rules, quiz, attempt, prefetch, offline = false, siteId } = request
    const { $qxaModQuiz: quizzes, $qxaModQuizOffline: device, $qxaModQuizOnline: online } = this.qx
    if (!attempt) return { attempt: await online.startAttempt(quiz.id, this.data, siteId) }
    // A download or synchronisation reads the attempt anyway.
    if (prefetch && !this.#rules.hasRefusable(rules, prefetch)) return { attempt }
    const how = readingFor(offline, siteId)
    if (hasOnlySummary(attempt)) {
      await quizzes.getAttemptSummary(attempt.id, this.data, how)
      return { attempt }
    }
    const page = await quizzes.getAttemptData(attempt.id, attempt.currentpage, this.data, how)
    if (!offline) return { attempt, page }
    const waiting = await device.getAttemptById(attempt.id, siteId)
    return { attempt: { ...attempt, currentpage: waiting?.currentpage ?? attempt.currentpage } }
  }

  #showModal(handlers: AccessRuleHandler[], { quiz, attempt }: PreflightRequest): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    this.#cancel = () => {
      for (const handler of handlers) handler.cleanPreflight?.(this.data)
      reject(qxCoreDontShowError)
    }
    const close = this.qx.$qxOverlays.showDialog(() => import('../ui/PreflightModal.vue'), {
      title: this.title,
      forms: handlers.map((handler) => handler.getPreflightDirectiveName?.() ?? ''),
      subject: { quiz, attempt, data: this.data },
      onSend: () => resolve(),
      onClose: this.#cancel,
    })
    return promise.finally(() => {
      this.#cancel = undefined
      close()
    })
  }

  get #rules() {
    return this.qx.$qxaModQuizAccessRulesDelegate
  }
}

/**
 * The preflight data for a download or a synchronisation, and the attempt, which is started when there is none, with
 * its current page if that was read. Given a `title` for the modal it may ask the user, otherwise it takes only what
 * the device holds.
 */
export async function gatherPreflightData(
  qx: Services,
  subject: PreflightRequest,
  title?: string,
): Promise<OpenedAttempt & { preflight: PreflightData }> {
  const request = { ...subject, prefetch: true }
  if (title) {
    const preflight = new Preflight(qx, title)
    await preflight.ask(request)
    return { preflight: preflight.data, ...(await preflight.checkPreflightData(request)) }
  }
  const { quiz, rules, attempt, siteId } = request
  const data: PreflightData = {}
  const { $qxaModQuizAccessRulesDelegate: registry } = qx
  await registry.getFixedPreflightData(rules, quiz, attempt, data, true, siteId)
  return {
    preflight: data,
    attempt: attempt ?? (await qx.$qxaModQuizOnline.startAttempt(quiz.id, data, siteId)),
  }
}
