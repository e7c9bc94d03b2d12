import { expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { allPromises, executeOrderedPromises, filterEnabledSites, limitTo } from './promises'

const error = vi.fn()
const qx = { $qxLog: { getInstance: () => ({ error }) } } as unknown as Services

test('waits for all promises and then tells that one failed', async () => {
  const late = Promise.withResolvers<void>()
  const settled = vi.fn()
  const all = allPromises([Promise.reject('reason'), late.promise])
  all.catch(settled)
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(settled).not.toHaveBeenCalled()
  late.resolve()
  await expect(all).rejects.toBeUndefined()
  await expect(allPromises()).resolves.toBeUndefined()
})

test.each([
  ['oldest', [0, 1, 2, 3, 4]],
  ['latest', [0, 1, 4, 3, 2]],
] as const)('two works run at a time, and then the %s', async (next, order) => {
  const started: number[] = []
  const ends = Array.from({ length: 5 }, () => Promise.withResolvers<void>())
  const inTurn = limitTo(2, next)
  const works = ends.map(({ promise }, number) =>
    inTurn(() => {
      started.push(number)
      return promise
    }),
  )
  ends[0].reject()
  await expect(works[0]).rejects.toBeUndefined()
  expect(started).toEqual(order.slice(0, 3))
  for (const { resolve } of ends) resolve()
  await allPromises(works.slice(1))
  expect(started).toEqual(order)
})

test('a blocking step holds back what comes after it, also when it fails', async () => {
  const order: string[] = []
  const first = Promise.withResolvers<void>()
  const done = executeOrderedPromises(qx, [
    { func: () => first.promise.finally(() => order.push('first')), blocking: true },
    { func: (name: string) => order.push(name), params: ['second'] },
    { func: () => order.push('third') },
  ])
  first.reject()
  await expect(done).rejects.toBeUndefined()
  expect(order).toEqual(['first', 'second', 'third'])
})

test('a step that throws is written to the log and counts as done', async () => {
  const next = vi.fn()
  const breaks = () => {
    throw new Error('broken')
  }
  await executeOrderedPromises(qx, [{ func: breaks, blocking: true }, { func: next }])
  expect(error).toHaveBeenCalledWith('broken')
  expect(next).toHaveBeenCalled()
})

test('asks the first site for all of them, or each for itself', async () => {
  const check = vi.fn(async (id: string, right: string) => {
    if (id === 'fails') throw new Error()
    return id === right
  })
  expect(await filterEnabledSites(['a', 'b'], check, false, 'a')).toEqual(['a', 'b'])
  expect(check).toHaveBeenCalledTimes(1)
  expect(await filterEnabledSites(['fails', 'a', 'b'], check, true, 'b')).toEqual(['b'])
  expect(await filterEnabledSites([], check, false, 'a')).toEqual([])
})
