/*
 * Checks the application and the soak itself. Healthy histories must end without problems, and
 * deliberately sabotaged ones must show the problem expected of them. All share one `Soak`, opened
 * once.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { KindSummary, Sabotage } from '../../src/testing/soak/protocol.ts'
import { maxKinds } from './plan.ts'
import { describeHistory } from './report.ts'
import { Soak } from './runner.ts'

vi.setConfig({ testTimeout: 1_200_000, maxConcurrency: 2 })

let soak: Soak
let kinds: KindSummary[]

beforeAll(async () => {
  soak = await Soak.open()
  kinds = await soak.kinds()
})
// `soak` is still undefined if opening it failed.
afterAll(() => soak?.close())

const seeds = [1, 2, 3, 4, 5, 6]

test.concurrent.for(seeds)('history %i loses and doubles nothing', async (seed) => {
  // Together the histories play every kind.
  const share = kinds.filter((_, index) => index % seeds.length === seed - 1)
  // With more, `makePlan` would leave some kinds out. Six seeds of three kinds cover 18; a 19th
  // kind fails here for seed 1.
  expect(share.length).toBeLessThanOrEqual(maxKinds)
  const outcome = await soak.play(seed, { kinds: share })
  expect(outcome.problems, describeHistory(outcome)).toEqual([])
  // Without any work, the check for problems would prove nothing.
  expect(outcome.fates.length).toBeGreaterThan(0)
})

const broken: [Sabotage, kind: string, problem: RegExp][] = [
  ['delete-first', 'discussion', /^(lost|wrong files): /],
  ['never-look', 'reply', /^doubled: /],
  ['ignore-claims', 'twin', /^lost: /],
  ['false-conflicts', 'grade', /^given up needlessly: /],
]

test.concurrent.for(broken)('sabotage is found out: %s', async ([sabotage, name, problem]) => {
  const played = kinds.filter((kind) => kind.name === name)
  const problems: string[] = []
  // A sabotage need not show in the first history, so up to ten seeds are tried.
  for (let seed = 1; seed <= 10 && !problems.length; seed++) {
    problems.push(...(await soak.play(seed, { kinds: played, sabotage })).problems)
  }
  expect(problems).toContainEqual(expect.stringMatching(problem))
})
