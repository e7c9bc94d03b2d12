/*
 * Turns outcomes into text: one history in full, or the totals of many as tables and a few closing
 * lines.
 */
import type { Fate } from '../../src/testing/soak/protocol.ts'
import type { Outcome } from './history.ts'

/**
 * Also the order of the columns. A fate missing here would count as NaN, since its column would
 * not start at 0.
 */
const fates: Fate[] = ['arrived', 'replaced', 'refused', 'warned', 'conflict', 'cut', 'lost']

/** The seed, all that happened, and what is wrong. */
export function describeHistory({ seed, problems, lines }: Outcome): string {
  const title = `Seed ${seed}${problems.length ? ' FAILED' : ''}`
  // Lines from the device arrive in batches after those of the history. The sort is stable, so
  // lines of the same millisecond keep their order.
  const history = lines.toSorted((a, b) => a.time - b.time).map(({ text }) => text)
  return [title, ...history, ...problems.map((line) => `!! ${line}`), ''].join('\n')
}

/** Prints what the histories have exercised. */
export function printTotals(outcomes: Outcome[]) {
  const work: Record<string, Record<string, number>> = {}
  const pieces = outcomes.flatMap((outcome) => outcome.fates)
  // Sorted first, because the table's rows follow the order in which kinds are added.
  for (const { kind, fate } of pieces.toSorted((a, b) => a.kind.localeCompare(b.kind))) {
    work[kind] ??= Object.fromEntries(['pieces', ...fates].map((column) => [column, 0]))
    work[kind].pieces++
    work[kind][fate]++
  }
  const faults: Record<string, { times: number }> = {}
  for (const effect of outcomes.flatMap(({ struck }) => struck).sort()) {
    ;(faults[effect] ??= { times: 0 }).times++
  }
  console.table(work)
  console.table(faults)
  const doubles = outcomes.reduce((sum, { excusedDoubles }) => sum + excusedDoubles, 0)
  const failed = outcomes.filter(({ problems }) => problems.length).map(({ seed }) => seed)
  console.log(`${outcomes.length} histories, ${pieces.length} pieces of work.`)
  console.log(`In two versions on the site, as nobody knew that the first was there: ${doubles}.`)
  // Parallel histories finish out of order. The comparison is numeric, as a plain sort would put
  // 10 before 9.
  console.log(failed.length ? `FAILED seeds: ${failed.sort((a, b) => a - b)}` : 'None failed.')
}
