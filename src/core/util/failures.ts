import { isProgrammingError, logFailure } from '@/kernel/log'
import { isEmpty } from './records'

/** How a write to a site fails: refused by the site itself (`wserror`), or for any other reason. */
export interface WriteFailure {
  /** The failure as it came: usually a text, and absent when the site refused without a message. */
  error?: unknown
  wserror: boolean
  /**
   * The language key of what the user is told when refused work stays on the device: they can still change
   * it, or the refusal may end, as for a hidden activity.
   */
  advice?: string
}

/**
 * The texts with which sites have refused something, some with the `advice` of their `WriteFailure`. Failures
 * are plain strings, which cannot carry their origin.
 */
const refusals = new Map<string, string | undefined>()

/** Notes that a text stands for a refusal, and returns it. `advice` is explained in `WriteFailure`. */
export function asRefusal(text: string, advice?: string): string {
  refusals.set(text, advice)
  return text
}

/** Notes that a text stands for a failure of our own, although a site may have refused in the same words. */
export function asPassing(text: string): string {
  refusals.delete(text)
  return text
}

/** The texts with which a site was found not to offer a function: our own, or its own. */
const absences = new Set<string>()

/** Notes that a text says that the site does not offer what was called, and returns it. */
export function asAbsence(text: string): string {
  absences.add(text)
  return text
}

/**
 * Whether the site itself refused a request. Callers give up the user's work on a refusal and keep
 * it on every other failure, so only what is known to be a refusal counts.
 */
export function isRefusal(failure: unknown): boolean {
  if (typeof failure === 'string') return !!failure && refusals.has(failure)
  if (isWriteFailure(failure)) return failure.wserror
  // The only records that may hold a site's refusal are the error records of the transport.
  if (!isRecord(failure) || !(failure.error === true || 'errorcode' in failure)) return false
  return isRefusal(textOfFailure(failure))
}

/**
 * Whether a failed read is final: the site has refused it, lacks the function, or has no such thing (services
 * then reject with nothing). After any other failure a later try may succeed.
 */
export function isAnswer(failure: unknown): boolean {
  return failure === undefined || isRefusal(failure) || absences.has(textOfFailure(failure))
}

/**
 * For a read that only guards or names something, such as a search for doubles. Resolves with nothing if the
 * site refuses the read or lacks the function, so that the main job goes on. Rejects only if the site cannot
 * be reached.
 */
export async function lookUp<T>(read: Promise<T>): Promise<T | undefined> {
  try {
    return await read
  } catch (failure) {
    if (!isAnswer(failure)) throw failure
    logFailure('A look-up found nothing', failure)
    return undefined
  }
}

/**
 * Whether the site answers a read, where only that tells if the user has a feature. Rejects while the
 * site cannot be reached: that is no "no", and is asked again.
 */
export async function isGranted(read: Promise<unknown>): Promise<boolean> {
  return !!(await lookUp(read.then(() => true)))
}

/** Classifies any failure. One that is a `WriteFailure` already stays as it is. */
export function toWriteFailure(failure: unknown): WriteFailure {
  if (isWriteFailure(failure)) return failure
  logFailure('A write failed', failure)
  const advice = typeof failure === 'string' ? refusals.get(failure) : undefined
  return { error: failure, wserror: isRefusal(failure), ...(advice && { advice }) }
}

/** The rejection handler of a write: `site.write(…).catch(failWrite)`. */
export function failWrite(failure: unknown): Promise<never> {
  return Promise.reject(toWriteFailure(failure))
}

/** Fails a write whose answer says no, such as by a warning. `advice` is explained in `WriteFailure`. */
export function refuseWrite(message?: string, advice?: string): Promise<never> {
  const error = message && asRefusal(message, advice)
  const failure: WriteFailure = { error, wserror: true, advice }
  return Promise.reject(failure)
}

/**
 * Resolves with the member of a write's answer that shows success, such as the id of a new post. If that
 * member is empty, the site has refused. An answer without any member is no verdict.
 */
export async function confirmWrite<T extends object, Name extends keyof T>(
  answer: T | undefined,
  name: Name,
): Promise<NonNullable<T[Name]>> {
  return answer?.[name] || (isEmpty(answer ?? {}) ? failWrite(undefined) : refuseWrite())
}

const textFields = ['content', 'body', 'message', 'error']

/**
 * A failure as text: the string itself, a record's first text field, or the record's JSON. Empty for a
 * programming error, whose message is not for users.
 */
export function textOfFailure(failure: unknown): string {
  if (isProgrammingError(failure)) {
    logFailure('An error has no text for the user', failure)
    return ''
  }
  if (!isRecord(failure)) return String(failure ?? '')
  const field = textFields.find((name) => failure[name] !== undefined)
  if (field) return textOfFailure(failure[field])
  if (isWriteFailure(failure)) return ''
  try {
    return JSON.stringify(failure)
  } catch {
    return String(failure)
  }
}

export function isWriteFailure(failure: unknown): failure is WriteFailure {
  return isRecord(failure) && typeof failure.wserror === 'boolean'
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
