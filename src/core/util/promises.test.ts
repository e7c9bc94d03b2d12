/*
 * Checks that the promise helpers wait for slow work, log programming errors and limit
 * concurrency. Promises from `Promise.withResolvers` are settled by hand, so the order of events
 * does not hang on timers. The logging tests replace `console.error` with a spy, which
 * `onTestFinished` restores even when an assertion fails.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  allPromises,
  completeAll,
  filterEnabledSites,
  limitTo,
  promiseFails,
  promiseWorks,
  settleAll,
} from './promises'

test('waits for all promises before it rejects', async () => {
  const late = Promise.withResolvers<void>()
  const settled = vi.fn()
  const all = allPromises([Promise.reject('reason'), late.promise])
  all.catch(settled)
  // A second call that rejects takes as many microtask turns as the first would without its
  // pending promise. If `allPromises` rejected early, `settled` would have been called by the next
  // line.
  await expect(allPromises([Promise.reject('later')])).rejects.toBeUndefined()
  expect(settled).not.toHaveBeenCalled()
  late.resolve()
  await expect(all).rejects.toBeUndefined()
  await expect(allPromises()).resolves.toBeUndefined()
})

// Each handler deals with the rejection itself, so that awaiting it does not fail the test.
test.each<[string, (failing: Promise<never>) => Promise<unknown>]>([
  ['allPromises', (failing) => expect(allPromises([failing])).rejects.toBeUndefined()],
  ['promiseWorks', promiseWorks],
  ['promiseFails', promiseFails],
  ['filterEnabledSites', (failing) => filterEnabledSites(['a'], () => failing, true)],
  ['settleAll', (failing) => settleAll([failing])],
])('%s logs a programming error, whose reason it does not pass on', async (_, handle) => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => error.mockRestore())
  const fault = new TypeError('x is undefined')
  await handle(Promise.reject(fault))
  expect(error).toHaveBeenCalledExactlyOnceWith(expect.any(String), fault)
})

test('of several reasons a programming error is passed on', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => error.mockRestore())
  const fault = new TypeError('x is undefined')
  // The fault wins although it comes second; without one, the first reason wins.
  await expect(completeAll([Promise.reject('offline'), Promise.reject(fault)])).rejects.toBe(fault)
  await expect(completeAll([Promise.reject('first'), Promise.reject('next')])).rejects.toBe('first')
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
  // A failed task must free its place too. Tasks 2, 3 and 4 wait, so "oldest" starts 2 next and
  // "latest" starts 4.
  ends[0].reject()
  await expect(tasks[0]).rejects.toBeUndefined()
  expect(started).toEqual(order.slice(0, 3))
  // Resolving the first promise again has no effect, as it is already rejected.
  for (const { resolve } of ends) resolve()
  await allPromises(tasks.slice(1))
  expect(started).toEqual(order)
})

test('checks only the first site, or each one', async () => {
  const check = vi.fn(async (id: string, right: string) => {
    if (id === 'fails') return Promise.reject()
    return id === right
  })
  expect(await filterEnabledSites(['a', 'b'], check, false, 'a')).toEqual(['a', 'b'])
  expect(check).toHaveBeenCalledTimes(1)
  // The rejection for "fails" drops only that site; the others are still checked.
  expect(await filterEnabledSites(['fails', 'a', 'b'], check, true, 'b')).toEqual(['b'])
  expect(await filterEnabledSites([], check, false, 'a')).toEqual([])
})
