/*
 * Sets limits for the cost of database and site reads; each measurement runs a named function of a
 * bench script in the page.
 */
import type { Benchmark, Benchmarks } from '#bench'

/**
 * The three database comparisons share this limit: 1.3 means at most 30% slower than the bare
 * call.
 */
const database = (name: string): Benchmark => ({
  limit: 1.3,
  unit: 'times the bare IndexedDB call',
  measure: (bench) => bench.runInPage('src/testing/bench/database.ts', name),
})

export default {
  '5000 inserts': database('compareInserts'),
  '5000 reads': database('compareReads'),
  'a query by index': database('compareQueries'),
  'a cached read': {
    limit: 1.3,
    unit: 'times the bare IndexedDB read',
    measure: (bench) => bench.runInPage('src/testing/bench/sites.ts', 'compareCachedReads'),
  },
  '50 identical reads in parallel': {
    limit: 1,
    unit: 'requests',
    // Passes 50 as the number of reads, which together may cause one request.
    measure: (bench) => bench.runInPage('src/testing/bench/sites.ts', 'countRequests', 50),
  },
  '5 cached reads from a site that never answers': {
    limit: 1,
    unit: 'of them wait for a timeout',
    measure: (bench) => bench.runInPage('src/testing/bench/sites.ts', 'countTimeouts', 5),
  },
} satisfies Benchmarks
