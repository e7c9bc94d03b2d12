import {
  qxCoreSessionExpired,
  qxCoreSitePolicyNotAgreed,
  qxCoreUnicodeNotSupported,
  qxCoreUserDeleted,
  qxCoreUserNotFullySetup,
  qxCoreUserPasswordChangeForced,
} from '@/core/constants'
import { hasUnicodeData } from '@/core/text/characters'
import type { AjaxError, AnswerOptions, CallParams, ErrorMarker } from './types'

/** Why there is no answer: the key of a text, a text of the site's own, or a marker. */
export type Failure = { failureKey: string } | { failure: string | ErrorMarker }

export type Verdict = { answer: unknown } | Failure

interface Refusal {
  exception?: unknown
  debuginfo?: unknown
  errorcode?: string
  message?: string
}

const markers: Record<string, ErrorMarker> = {
  invalidtoken: qxCoreSessionExpired,
  userdeleted: qxCoreUserDeleted,
  forcepasswordchangenotice: qxCoreUserPasswordChangeForced,
  usernotfullysetup: qxCoreUserNotFullySetup,
  sitepolicynotagreed: qxCoreSitePolicyNotAgreed,
}

const localTexts: Record<string, string> = {
  sitemaintenance: 'qx.core.sitemaintenance',
  upgraderunning: 'qx.core.upgraderunning',
}

/** Decides what the answer to a call comes to. `params` are those that were sent. */
export function judgeAnswer(body: unknown, options: AnswerOptions, params: CallParams): Verdict {
  return judge(body, options, (answer) => explainRefusal(answer, params))
}

/** The same for callers who want a text of the site's for every refusal. */
export function judgeSyncAnswer(body: unknown, options: AnswerOptions): Verdict {
  return judge(body, options, ({ message = '' }) => ({ failure: message }))
}

function judge(
  body: unknown,
  { typeExpected = 'object', responseExpected = true }: AnswerOptions,
  explain: (refusal: Refusal) => Verdict,
): Verdict {
  const answer = !body && !responseExpected ? {} : body
  // 0 and false count as no answer too.
  if (!answer) return { failureKey: 'qx.core.serverconnection' }
  // A refusal is a record, whatever the function answers otherwise.
  const refusal = answer as Refusal
  if (refusal.exception !== undefined || refusal.debuginfo !== undefined) return explain(refusal)
  if (typeof answer !== typeExpected) return { failureKey: 'qx.core.errorinvalidresponse' }
  return { answer }
}

function explainRefusal(refusal: Refusal, params: CallParams): Verdict {
  const { exception, errorcode = '', message = '' } = refusal
  if (exception === undefined) return { failure: `Error. ${message}` }
  if (errorcode === 'dmlwriteexception' && hasUnicodeData(params)) {
    return { failure: qxCoreUnicodeNotSupported }
  }
  return explainCode(errorcode, message)
}

/**
 * Tells the states of a site or an account, which pass, from a refusal of what was sent: only that
 * fails with the site's own words.
 */
export function explainCode(errorcode: string, message: string): Failure {
  const isExpired =
    errorcode === 'accessexception' && message.includes('Invalid token - token expired')
  if (isExpired) return { failure: qxCoreSessionExpired }
  if (Object.hasOwn(localTexts, errorcode)) return { failureKey: localTexts[errorcode] }
  return { failure: Object.hasOwn(markers, errorcode) ? markers[errorcode] : message }
}

interface AjaxAnswer {
  data?: unknown
  error?: unknown
  exception?: { message?: string; errorcode?: string }
}

type AjaxVerdict = { answer: unknown } | { error: string | undefined; errorcode: string }

const noAnswer: AjaxVerdict = { error: undefined, errorcode: '' }

/** What the answer to a call without a token comes to, and why there is none. */
export function judgeAjaxAnswer(body: unknown, responseExpected = true): AjaxVerdict {
  const answers = !body && !responseExpected ? [{}] : body
  if (!Array.isArray(answers)) {
    // In place of the list of answers, a refusal of everything that was asked.
    const { error, errorcode = '' } = (answers ?? {}) as { error?: unknown; errorcode?: string }
    return error ? { error: String(error), errorcode } : noAnswer
  }
  const [first] = answers as (AjaxAnswer | undefined)[]
  if (!first) return noAnswer
  if (!first.error) return { answer: first.data }
  return { error: first.exception?.message, errorcode: first.exception?.errorcode ?? '' }
}

/** Whether a function without a token exists on a site, as far as its error code tells. */
export function tellAvailability(errorcode: string): AjaxError['available'] {
  if (errorcode === 'invalidrecord') return -1
  return errorcode ? 1 : 0
}
