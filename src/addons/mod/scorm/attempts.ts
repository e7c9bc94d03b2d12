import type { Attempt, Attempts, AttemptState, Mode, Scorm } from './types'

export function summariseAttempts(online: number[], offline: number[]): Attempts {
  const number = Math.max(0, ...online, ...offline)
  return {
    online,
    offline,
    lastAttempt: { number, offline: offline.includes(number) },
    total: new Set([...online, ...offline]).size,
  }
}

/**
 * A copy of the package whose `maxattempt` is higher by the number of deleted attempts: these do not count
 * against the limit, but their numbers are not given again.
 */
export function withoutDeleted<T extends Pick<Scorm, 'maxattempt'>>(scorm: T, online: number[]): T {
  const deleted = (online.at(-1) ?? 0) - online.length
  return { ...scorm, maxattempt: scorm.maxattempt && scorm.maxattempt + deleted }
}

export function countAttemptsLeft({ maxattempt }: Pick<Scorm, 'maxattempt'>, last: number): number {
  return maxattempt ? maxattempt - last : Number.MAX_VALUE
}

export function isWithinMaximum(scorm: Pick<Scorm, 'maxattempt'>, attempt: number): boolean {
  return countAttemptsLeft(scorm, attempt) >= 0
}

export function lastAllowedAttempt({ maxattempt }: Scorm, attempts: Attempts): Attempt {
  const number = Math.min(attempts.lastAttempt.number, maxattempt || Infinity)
  return { number, offline: attempts.offline.includes(number) }
}

export interface Launch {
  mode: Mode
  attempt: number
  newAttempt: boolean
}

/** What a launch opens. `asked.attempt` is the attempt to continue, to which `state` refers. */
export function determineAttemptAndMode(
  scorm: Partial<Scorm>,
  asked: Launch,
  { incomplete, improvable }: AttemptState,
): Launch {
  const { mode, attempt } = asked
  if (mode === 'browse' && !scorm.hidebrowse) {
    return attempt ? asked : { mode, attempt: 1, newAttempt: true }
  }
  const newAttempt = !attempt || (!incomplete && (!!scorm.forcenewattempt || asked.newAttempt))
  if (newAttempt && countAttemptsLeft(scorm, attempt) > 0) {
    return { mode: 'normal', attempt: attempt + 1, newAttempt }
  }
  return { mode: improvable ? 'normal' : 'review', attempt, newAttempt }
}
