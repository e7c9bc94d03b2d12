import { core } from '@/core'
import { bootForTest } from '../boot'
import { databaseBenchmarks } from './database'
import type { Benchmark } from './measure'
import { siteBenchmarks } from './sites'

// Without the screens, which take time to read and have no part in this.
const qx = bootForTest({ modules: core })

/** Read by the program that opens this page. */
export const benchmarks: Benchmark[] = [...databaseBenchmarks(qx), ...siteBenchmarks(qx)]
