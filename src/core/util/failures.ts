import { ignore, isProgrammingError, logFailure } from '@/kernel/log'
import { isEmpty } from './records'
import { ReadableError, Refusal, SiteFault } from './refusal'

/**
 * How a write to a site fails: refused (`wserror`), by the site or by the device after a conflict, or for any other
 * reason.
 */
export interface WriteFailure {
  /** The failure as it came: a `Refusal`, a text, or nothing when the site refused without a message. */
  error?: unknown
  wserror: boolean
  /**
   * The language key of what the user is told when refused work stays on the device: they can still change
   * it, or the refusal may end, as for a hidden activity.
   */
  advice?: string
}

/**
 * Whether a request was refused. Work is given up after the refusal of a write, so of the kinds of `Refusal` only
 * "refused" counts.
 */
export function isRefusal(failure: unknown): boolean {
  return isWriteFailure(failure) ? failure.wserror : findRefusal(failure)?.kind === 'refused'
}

/**
 * Whether a failed read is final: the site has refused it, lacks the function, or lists no such thing. After
 * any other failure a later try may succeed.
 */
export function isAnswer(failure: unknown): boolean {
  const kind = findRefusal(failure)?.kind
  return isRefusal(failure) || kind === 'not-offered' || kind === 'not-listed'
}

/** Whether the site failed by a fault of its own, such as of its database. */
export function isSiteFault(failure: unknown): boolean {
  return causeOf(failure) instanceof SiteFault
}

/** The site's "no" in a failure. */
function findRefusal(failure: unknown): Refusal | undefined {
  const cause = causeOf(failure)
  return cause instanceof Refusal ? cause : undefined
}

/** The failure itself, or the `error` of a record. */
function causeOf(failure: unknown): unknown {
  return isRecord(failure) && 'error' in failure ? failure.error : failure
}

/**
 * For a read that only guards a write, such as a search for doubles. Resolves with nothing if the site says
 * "no", so that the write decides. Rejects if nobody knows, as without a connection: then the work waits.
 */
export function lookUp<T>(read: Promise<T>): Promise<T | undefined> {
  return orNone<T | undefined>(read, undefined)
}

/**
 * Like `lookUp`, before the first attempt to send some work. Nothing can be doubled yet, so this also resolves with
 * nothing after a fault of the site itself, which must not hold the work back. After an attempt whose answer was
 * lost, use `lookUp`.
 */
export function lookUpFirst<T>(read: Promise<T>): Promise<T | undefined> {
  return lookUp(read).catch((failure) =>
    isSiteFault(failure) ? undefined : Promise.reject(failure),
  )
}

/** Like `lookUp`, where what a site refuses to show counts as `none`, such as an empty list. */
export async function orNone<T>(read: Promise<T>, none: T): Promise<T> {
  try {
    return await read
  } catch (failure) {
    if (!isAnswer(failure)) throw failure
    logFailure('The site has nothing to show', failure)
    return none
  }
}

/** For a read that work needs before it is sent. If the site refuses the read, that refuses no work: it waits. */
export function waitIfRefused<T>(read: Promise<T>): Promise<T> {
  return read.catch((error) =>
    Promise.reject(isRefusal(error) ? ({ error, wserror: false } satisfies WriteFailure) : error),
  )
}

/** A read that only names or shows something: the rest goes on without it. Nothing may be sent by its result. */
export function forDisplay<T>(attempt: string, read: Promise<T>): Promise<T | undefined> {
  return read.catch(ignore(attempt))
}

/**
 * Whether the site answers a read, where only that tells if the user has a feature. Rejects while the
 * site cannot be reached: that is no "no", and is asked again.
 */
export function isGranted(read: Promise<unknown>): Promise<boolean> {
  return orNone(
    read.then(() => true),
    false,
  )
}

/** Classifies any failure. One that is a `WriteFailure` already stays as it is. */
export function toWriteFailure(failure: unknown): WriteFailure {
  if (isWriteFailure(failure)) return failure
  logFailure('A write failed', failure)
  const advice = findRefusal(failure)?.advice
  return { error: failure, wserror: isRefusal(failure), ...(advice && { advice }) }
}

/** The rejection handler of a write: `site.write(…).catch(failWrite)`. */
export function failWrite(failure: unknown): Promise<never> {
  return Promise.reject(toWriteFailure(failure))
}

/**
 * Fails a write whose answer says no, such as by a warning, or that must not even be tried, as after a conflict. Both
 * count as a refusal by the site. `advice` is explained in `WriteFailure`.
 */
export function refuseWrite(message?: string, advice?: string): Promise<never> {
  const error = message && new Refusal(message, 'refused', advice)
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

/** The words that a failure has for the user; empty for a record, an error, or nothing. */
export function wordsFor(failure: unknown): string {
  return typeof failure === 'string' || failure instanceof ReadableError ? String(failure) : ''
}

export function isWriteFailure(failure: unknown): failure is WriteFailure {
  return isRecord(failure) && typeof failure.wserror === 'boolean'
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
