import { isSameJson } from '@/core/util/records'

export interface SendAttempt<A, V> {
  version: V
  /** The version as the site got it, if that differs: some sites refuse emoji, and get texts without them. */
  sent?: V
  /** The site's answer, once one is known. */
  answer?: A
  /** Whether a later search has not found the version on the site. */
  isMissing?: boolean
}

export type Step<A> = { do: 'send' } | { do: 'amend'; earlier: A } | { do: 'done'; answer: A }

interface Due<V> {
  version: V
  /** Whether an earlier version that has arrived can be changed into this one. */
  canAmend: boolean
}

/**
 * What is left to do for a version of the work. The attempts are those made before, each with an
 * answer if it has arrived.
 */
export function decide<A, V>(due: Due<V>, attempts: SendAttempt<A, V>[]): Step<A> {
  const isDue = ({ version }: SendAttempt<A, V>) => isSameJson(version, due.version)
  const answersOf = (list: SendAttempt<A, V>[]) =>
    list.flatMap(({ answer }) => (answer === undefined ? [] : [answer]))

  const others = answersOf(attempts.filter((attempt) => !isDue(attempt)))
  // Versions that differ only in markup or in a file's content look the same on the site. If the site's
  // answer fits the due version and another one, it counts as the other, so that the due one is still sent.
  const isOther = (answer: A) => others.some((other) => isSameJson(other, answer))
  const answer = answersOf(attempts.filter(isDue)).findLast((each) => !isOther(each))
  if (answer !== undefined) return { do: 'done', answer }
  const earlier = others.at(-1)
  return due.canAmend && earlier !== undefined ? { do: 'amend', earlier } : { do: 'send' }
}
