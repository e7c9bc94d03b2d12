import {
  qxCoreSessionExpired,
  qxCoreSitePolicyNotAgreed,
  qxCoreUnicodeNotSupported,
  qxCoreUserDeleted,
  qxCoreUserNotFullySetup,
  qxCoreUserPasswordChangeForced,
} from '@/core/constants'
import type { Language } from '@/core/language'
import { hasUnicodeData } from '@/core/text/characters'
import { Refusal, SiteFault } from '@/core/util/refusal'
import { deprecatedFunctions, qxCoreWSPrefix } from '../wire'
import { answerShapes, type AnswerShape } from './answer-shapes'
import type { AnswerOptions, CallParams, ErrorMarker, UploadedFile } from '../types'

export type Failure =
  /** The language key of one of our own texts. */
  | { failureKey: string }
  /** The site's "no", a fault that it names by a code, an error marker, or a message without a code. */
  | { failure: Refusal | SiteFault | ErrorMarker | string }

export type Outcome<T = unknown> = { answer: T } | Failure

interface ErrorAnswer {
  exception?: unknown
  debuginfo?: unknown
  error?: unknown
  errorcode?: string
  message?: string
}

const noConnection: Failure = { failureKey: 'qx.core.serverconnection' }
const invalidResponse: Failure = { failureKey: 'qx.core.errorinvalidresponse' }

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

/** Troubles of the site's database: the same request may succeed later. */
const siteTroubles = ['dbconnectionfailed', 'dmlreadexception', 'dmlwriteexception']

/**
 * The HTTP status with which the web server in front of a site refuses a large request. Unlike other failures of
 * a gateway it does not pass.
 */
export const contentTooLarge = 413

/** Classifies the body of a 2xx answer to a call. `params` are those that were sent. */
export function judgeAnswer(body: unknown, options: AnswerOptions, params: CallParams): Outcome {
  return judge(body, options, params, (answer) => explainException(answer, params))
}

/** Like `judgeAnswer`, but for blocking calls, which fail with the site's own message for every exception. */
export function judgeSyncAnswer(
  body: unknown,
  options: AnswerOptions,
  params: CallParams,
): Outcome {
  return judge(body, options, params, ({ message, errorcode = '' }) => ({
    failure: message || errorcode,
  }))
}

function judge(
  body: unknown,
  options: AnswerOptions,
  params: CallParams,
  explain: (answer: ErrorAnswer) => Failure,
): Outcome {
  const answer = !body && options.responseExpected === false ? {} : body
  const shape = shapeOf(params, options)
  // An empty answer, 0 and `false` count as no answer, except the 0 of a function that answers a number.
  if (!answer && !(answer === 0 && shape === 'number')) return noConnection
  // An exception is a record, whatever type the function answers otherwise.
  const fields = answer as ErrorAnswer
  if (fields.exception !== undefined || fields.debuginfo !== undefined) return explain(fields)
  return hasShape(answer, shape) ? { answer } : invalidResponse
}

/** What the answer to a call must look like. */
export function shapeOf(
  { wsfunction }: CallParams,
  { typeExpected = 'object' }: AnswerOptions,
): AnswerShape | 'object' {
  const name = String(wsfunction).replace(qxCoreWSPrefix, '')
  return answerShapes[deprecatedFunctions[name] ?? name] ?? typeExpected
}

/** Whether an answer is the function's own, and not that of a gateway. */
function hasShape(answer: unknown, shape: AnswerShape | 'object'): boolean {
  if (shape === 'array') return Array.isArray(answer)
  if (typeof shape === 'string') return typeof answer === shape
  const fields = answer as Record<string, unknown>
  // The status of a function is a boolean, that of a gateway an HTTP code or a word.
  const hasMember = (name: string) =>
    name === 'status' ? typeof fields[name] === 'boolean' : (fields[name] ?? null) !== null
  const isEmpty = () => shape.includes('') && !Object.keys(fields).length
  return typeof answer === 'object' && (shape.some(hasMember) || isEmpty())
}

function explainException(answer: ErrorAnswer, params: CallParams): Failure {
  const { exception, errorcode = '', message = '' } = answer
  if (exception === undefined) return { failure: `Error. ${message}` }
  // The site names what it refuses by an error code. Messages of a gateway have none, nor have most faults of the site.
  if (!errorcode) return message ? { failure: message } : noConnection
  if (errorcode === 'dmlwriteexception' && hasUnicodeData(params)) {
    return { failure: qxCoreUnicodeNotSupported }
  }
  return explainCode(errorcode, message)
}

/**
 * Separates the passing states of a site or an account from a refusal of what was sent. `noAccess` is the kind of
 * refusal that an access exception stands for.
 */
export function explainCode(
  errorcode: string,
  message: string,
  noAccess: Refusal['kind'] = 'not-offered',
): Failure {
  const isExpired =
    errorcode === 'accessexception' && message.includes('Invalid token - token expired')
  if (isExpired) return { failure: qxCoreSessionExpired }
  if (Object.hasOwn(localTexts, errorcode)) return { failureKey: localTexts[errorcode] }
  if (Object.hasOwn(markers, errorcode)) return { failure: markers[errorcode] }
  const text = message || errorcode
  if (errorcode === 'accessexception') return { failure: new Refusal(text, noAccess) }
  // A refusal with an advice lets work wait, here until a teacher shows the activity again or enrols the user.
  if (errorcode === 'requireloginerror')
    return { failure: new Refusal(text, 'refused', 'qx.core.warningtextrefused') }
  // The site lists its functions in this table. One that is missing there may have been renamed by an upgrade.
  const isUnknownFunction = message.includes('external_functions')
  const isFault = isUnknownFunction || siteTroubles.includes(errorcode)
  return { failure: isFault ? new SiteFault(text) : new Refusal(text) }
}

/** Classifies the answer to an upload. Outside 2xx nothing is a verdict on the file. */
export function judgeUpload(status: number, text: string): Outcome<UploadedFile> {
  const outcome = judgeUploadBody(text)
  if (status >= 200 && status < 300) return outcome
  const isAccountState =
    'failure' in outcome && Object.values<unknown>(markers).includes(outcome.failure)
  return isAccountState ? outcome : noConnection
}

function judgeUploadBody(text: string): Outcome<UploadedFile> {
  if (!text.trim()) return noConnection
  let answer
  try {
    answer = JSON.parse(text)
  } catch {
    return invalidResponse
  }
  if (!answer) return noConnection
  if (typeof answer !== 'object') return invalidResponse
  const { exception, error, errorcode = '', message = '' } = answer as ErrorAnswer
  const reason = exception === undefined ? error : message
  // An access exception means that the site takes no files from the application.
  if (reason !== undefined)
    return errorcode ? explainCode(errorcode, String(reason), 'refused') : noConnection
  const [first] = Array.isArray(answer) ? answer : []
  if (first?.error !== undefined) return explainCode(first.errorcode ?? '', String(first.error))
  return first ? { answer: first } : invalidResponse
}

/** How a call without a token fails. */
export interface AjaxError {
  error: Refusal | string
  errorcode?: string
  /** 1: the function exists and failed; -1: the site lacks it; 0: unknown. */
  available: -1 | 0 | 1
}

interface AjaxAnswer {
  data?: unknown
  error?: unknown
  exception?: { message?: string; errorcode?: string }
}

type AjaxOutcome = { answer: unknown } | { error?: Refusal | string; errorcode: string }

const noAnswer: AjaxOutcome = { error: undefined, errorcode: '' }

/** Classifies the answer to a call without a token. */
export function judgeAjaxAnswer(body: unknown, responseExpected = true): AjaxOutcome {
  const answers = !body && !responseExpected ? [{}] : body
  if (!Array.isArray(answers)) {
    // The site answers a list, or a single record if it refuses all calls together.
    const { error, errorcode = '' } = (answers ?? {}) as ErrorAnswer
    return error ? explainAjaxError(errorcode, String(error)) : noAnswer
  }
  const [first] = answers as (AjaxAnswer | undefined)[]
  if (!first) return noAnswer
  if (!first.error) return { answer: first.data }
  return explainAjaxError(first.exception?.errorcode, first.exception?.message)
}

function explainAjaxError(errorcode = '', message = ''): AjaxOutcome {
  const explained = errorcode && message ? explainCode(errorcode, message) : noConnection
  const failure = 'failure' in explained && explained.failure
  return { error: failure instanceof Refusal ? failure : message, errorcode }
}

/** Whether a function without a token exists on a site, judging by its error code. */
export function availabilityOf(errorcode: string): AjaxError['available'] {
  if (errorcode === 'invalidrecord') return -1
  return errorcode ? 1 : 0
}

/** Rejects with a failure, our own texts translated. Waits for the language files if they are still loading. */
export function rejectWith(failure: Failure, language: Language): Promise<never> {
  return 'failureKey' in failure
    ? language.translateAndReject(failure.failureKey)
    : Promise.reject(failure.failure)
}
