import type { Bench } from './bench.ts'

export type { Bench }
export { compareFigures, compareTimes, median, time } from '../../src/testing/bench/measure.ts'

/** A figure that must not exceed its limit. */
export interface Benchmark {
  limit: number
  unit: string
  measure(bench: Bench): Promise<number>
}

/** The default export of a feature's `bench.ts`: its benchmarks, by name. */
export type Benchmarks = Record<string, Benchmark>
