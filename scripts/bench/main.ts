/*
 * Collects the benchmarks that match the command line, then measures them in turn with one shared
 * browser and one shared set of built pages. Each gets a `Bench` of its own, which is ended before
 * the next one starts. A figure over its limit or an error sets the exit code to 1, yet the
 * remaining benchmarks still run.
 */
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import { launchBrowser } from '../../tour/browser.ts'
import { BuiltPages } from '../../tour/pages.ts'
import { root } from '../setup.mjs'
import { Bench } from './bench.ts'
import type { Benchmark, Benchmarks } from './index.ts'

/*
 * Runs the benchmarks of every `bench.ts`, one after the other, and prints each figure beside its limit.
 * A word on the command line selects by folder ("forum", "mod/forum") or by a part of the name.
 */

const words = process.argv.slice(2)
const benchmarks = await findBenchmarks()
if (!benchmarks.length) throw new Error(`No bench.ts has a benchmark for: ${words.join(' ')}`)

const pages = new BuiltPages()
const browser = await launchBrowser()
try {
  for (const [name, benchmark] of benchmarks) {
    if (!(await run(name, benchmark))) process.exitCode = 1
  }
} finally {
  await Promise.all([browser.close(), pages.close()])
}

async function findBenchmarks(): Promise<[string, Benchmark][]> {
  const sources = await readdir(join(root, 'src'), { recursive: true })
  const files = sources.filter((file) => basename(file) === 'bench.ts').sort()
  const found: [string, Benchmark][] = []
  for (const file of [
    ...files.map((file) => join('src', file)),
    'scripts/bench/desktop/bench.ts',
  ]) {
    // The slashes at both ends make a word match whole folder names: `src/mod/forum/bench.ts`
    // gives `/src/mod/forum/`, which "forum" and "mod/forum" select but "for" does not.
    const folder = `/${dirname(file).replaceAll(sep, '/')}/`
    const isWanted = (name: string) =>
      !words.length || words.some((word) => folder.includes(`/${word}/`) || name.includes(word))
    const listed: Benchmarks = (await import(pathToFileURL(join(root, file)).href)).default
    found.push(...Object.entries(listed).filter(([name]) => isWanted(name)))
  }
  return found
}

/** Whether the benchmark keeps within its limit. */
async function run(name: string, { limit, unit, measure }: Benchmark): Promise<boolean> {
  const bench = new Bench(browser, pages)
  try {
    const value = await measure(bench)
    // Rounded for display only; the unrounded value decides, so 1.004 against a limit of 1 prints
    // as 1 and is still SLOW.
    const [shown, most] = [value, limit].map((number) => Number(number.toFixed(2)))
    console.log(`${value <= limit ? 'good' : 'SLOW'}  ${name}: ${shown} ${unit} (at most ${most})`)
    return value <= limit
  } catch (error) {
    console.error(`FAIL  ${name}:`, error)
    return false
  } finally {
    await bench.end()
  }
}
