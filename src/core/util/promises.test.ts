import { expect, onTestFinished, test, vi } from 'vitest'
import { allPromises, filterEnabledSites, limitTo } from './promises'

test('waits for all promises before it rejects', async () => {
  const late = Promise.withResolvers<void>()
  const settled = vi.fn()
  const all = allPromises([Promise.reject('reason'), late.promise])
  all.catch(settled)
  await expect(allPromises([Promise.reject('later')])).rejects.toBeUndefined()
  expect(settled).not.toHaveBeenCalled()
  late.resolve()
  await expect(all).rejects.toBeUndefined()
  await expect(allPromises()).resolves.toBeUndefined()
})

test('logs the reasons that it does not pass on', async () => {
  const debug = vi.spyOn(console, 'debug').mockReturnValue()
  onTestFinished(() => debug.mockRestore())
  const reasons = ['offline', new TypeError('A fault.')]
  await expect(allPromises(reasons.map((reason) => Promise.reject(reason)))).rejects.toBeUndefined()
  expect(debug.mock.calls.map(([, reason]) => reason)).toEqual(reasons)
})

test.each([
  ['oldest', [0, 1, 2, 3, 4]],
  ['latest', [0, 1, 4, 3, 2]],
] as const)('runs two tasks at a time, and then the %s', async (next, order) => {
  const started: number[] = []
  const ends = Array.from({ length: 5 }, () => Promise.withResolvers<void>())
  const limit = limitTo(2, next)
  const tasks = ends.map(({ promise }, number) =>
    limit(() => {
      started.push(number)
      return promise
    }),
  )
  ends[0].reject()
  await expect(tasks[0]).rejects.toBeUndefined()
  expect(started).toEqual(order.slice(0, 3))
  for (const { resolve } of ends) resolve()
  await allPromises(tasks.slice(1))
  expect(started).toEqual(order)
})

test('checks only the first site, or each one', async () => {
  const check = vi.fn(async (id: string, right: string) => {
    if (id === 'fails') throw new Error()
    return id === right
  })
  expect(await filterEnabledSites(['a', 'b'], check, false, 'a')).toEqual(['a', 'b'])
  expect(check).toHaveBeenCalledTimes(1)
  expect(await filterEnabledSites(['fails', 'a', 'b'], check, true, 'b')).toEqual(['b'])
  expect(await filterEnabledSites([], check, false, 'a')).toEqual([])
})
