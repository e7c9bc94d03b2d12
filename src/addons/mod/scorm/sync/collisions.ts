/** What is known of an offline attempt when it is compared with the site. */
export interface OfflineAttempt {
  attempt: number
  timecreated: number
  /**
   * Only for an attempt whose number the site has too:
   * - "same": it continues the site's attempt
   * - "created": it is another attempt, which began on this device
   * - "diverged": it continues the site's attempt, which has also been continued elsewhere
   */
  collision?: 'same' | 'created' | 'diverged'
}

export type Move = [from: number, to: number]

/** Which attempts are given up, and how the others are renumbered. Made in order, no move overwrites another. */
export function planCollisions(
  attempts: OfflineAttempt[],
  lastOnline: number,
  isLastOfflineIncomplete: boolean,
): { dropped: number[]; moves: Move[] } {
  const sorted = attempts.toSorted((a, b) => a.attempt - b.attempt)
  const last = sorted[sorted.length - 1]
  const late = sorted.filter(
    (each) => each.collision === 'diverged' && each.timecreated > last.timecreated,
  )
  const inOrder = sorted.filter(
    (each) =>
      (each.collision === 'created' || each.collision === 'diverged') && !late.includes(each),
  )
  const above = inOrder.length ? sorted.filter(({ attempt }) => attempt > lastOnline).reverse() : []
  const moves = [
    ...above.map(({ attempt }): Move => [attempt, attempt + inOrder.length]),
    ...inOrder.map(({ attempt }, index): Move => [attempt, lastOnline + 1 + index]),
  ]
  // No attempt can follow an unfinished one, so the late attempts are given up.
  if (isLastOfflineIncomplete) return { dropped: late.map(({ attempt }) => attempt), moves }
  const end = Math.max(lastOnline, last.attempt) + inOrder.length
  late.sort((a, b) => a.timecreated - b.timecreated)
  moves.push(...late.map(({ attempt }, index): Move => [attempt, end + 1 + index]))
  return { dropped: [], moves }
}
