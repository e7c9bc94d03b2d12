/*
 * Runs many histories from the command line and reports on them. Several workers share one `Soak`
 * and one iterator of seeds, and put their outcomes in a common list. Failed histories are
 * described as they finish, the totals follow once the pages and the practice server are closed,
 * and the exit code tells whether any had problems.
 */
import { availableParallelism } from 'node:os'
import { parseArgs } from 'node:util'
import { sabotages, type Sabotage } from '../../src/testing/soak/protocol.ts'
import type { HistoryOptions, Outcome } from './history.ts'
import { describeHistory, printTotals } from './report.ts'
import { Soak } from './runner.ts'

const { values } = parseArgs({
  options: {
    count: { type: 'string', default: '100' },
    seed: { type: 'string', default: '1' },
    kinds: { type: 'string' },
    workers: { type: 'string', default: String(Math.ceil(availableParallelism() / 2)) },
    sabotage: { type: 'string' },
    verbose: { type: 'boolean', default: false },
  },
})
const [count, firstSeed, workers] = (['count', 'seed', 'workers'] as const).map((name) => {
  // Refuses 0, signs, fractions and leading zeros.
  if (!/^[1-9]\d*$/.test(values[name])) throw new Error(`--${name} takes a positive whole number.`)
  return Number(values[name])
})

function sabotageOf(name?: string): Sabotage | undefined {
  const sabotage = sabotages.find((each) => each === name)
  if (name && !sabotage) throw new Error(`--sabotage takes one of ${sabotages.join(', ')}.`)
  return sabotage
}

const soak = await Soak.open()
const started = Date.now()
/**
 * One iterator for all workers, so each seed is handed out once. `--seed 5 --count 3` gives 5, 6
 * and 7.
 */
const seeds = Array.from({ length: count }, (_, index) => firstSeed + index).values()
const outcomes: Outcome[] = []

async function work(options: HistoryOptions) {
  for (const seed of seeds) {
    const outcome = await soak.play(seed, options)
    outcomes.push(outcome)
    if (outcome.problems.length || values.verbose) console.log(describeHistory(outcome))
    if (outcomes.length % 50 === 0) console.log(`${outcomes.length} of ${count} played`)
  }
}

try {
  const kinds = await soak.kinds(values.kinds?.split(','))
  const options = { kinds, sabotage: sabotageOf(values.sabotage) }
  await Promise.all(Array.from({ length: workers }, () => work(options)))
} finally {
  await soak.close()
}
printTotals(outcomes)
console.log(`${Math.round((Date.now() - started) / 1000)} s`)
// Sets the code without calling `exit`, which could cut off output still being written.
process.exitCode = outcomes.some(({ problems }) => problems.length) ? 1 : 0
