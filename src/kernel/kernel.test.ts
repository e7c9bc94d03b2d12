/*
 * Checks the promises that the kernel makes to its modules: the order of booting, the lookup of
 * services by string, progress and failures of jobs, and what gets logged when a failure is
 * ignored. Services come from a real `boot` with tiny modules. The console is mocked where a test
 * expects errors in it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Job } from './job'
import { ExpectedError, ignore } from './log'
import { boot } from './module'
import { resolveObject } from './resolve'

test('every module is configured before the first one runs', () => {
  const order: string[] = []
  const module = (name: string) => ({
    name,
    configure: () => void order.push(`configure ${name}`),
    run: () => void order.push(`run ${name}`),
  })
  boot([module('a'), module('b')])
  expect(order).toEqual(['configure a', 'configure b', 'run a', 'run b'])
})

test('strings resolve to services and their bound methods', () => {
  class Counter {
    step = 2
    next() {
      return { value: this.step }
    }
  }
  const qx = boot([{ name: 'test', services: { $counter: Counter } }])
  // Called below without its object, so `this.step` is found only if the method comes back bound.
  const next = resolveObject(qx, '$counter.next') as () => unknown
  expect(next()).toEqual({ value: 2 })
  // With `true` the function is called and its result returned.
  expect(resolveObject(qx, '$counter.next', true)).toEqual({ value: 2 })
  expect(() => resolveObject(qx, '$counter.missing')).toThrow('Unexpected argument object passed')
  expect(() => resolveObject(qx, '$missing')).toThrow()
})

test('a late subscriber gets the latest progress of a job and its result', async () => {
  const done = Promise.withResolvers<string>()
  const job = new Job<string, number>((report) => {
    // Runs inside the constructor, before anyone can subscribe, so the listener's single call has
    // to be the replay.
    report(1)
    return done.promise
  })
  const listener = vi.fn()
  job.onProgress(listener)
  done.resolve('file')
  expect(await job).toBe('file')
  expect(listener.mock.calls).toEqual([[1]])
})

test('a listener that fails stops neither the job nor the other listeners', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const listener = vi.fn()
  const job = new Job<string, number>(async (report) => {
    // Delays the report until both listeners are subscribed. Otherwise the value would be replayed
    // by `onProgress`, which does not catch what a listener throws.
    await Promise.resolve()
    report(1)
    return 'file'
  })
  job.onProgress(() => {
    throw new Error('Broken screen')
  })
  expect(await job.onProgress(listener)).toBe('file')
  expect(listener).toHaveBeenCalledWith(1)
  logged.mockRestore()
})

test.each([
  ['a text of the site', 'The forum is closed.', false],
  ['nothing', undefined, false],
  ['a missing file', new ExpectedError('No such file'), false],
  ['a full disk', new DOMException('Full', 'QuotaExceededError'), false],
  ['a fault', new TypeError('x is undefined'), true],
  ['an object that cannot be stored', new DOMException('A function', 'DataCloneError'), true],
])('an ignored failure that is %s', (_, failure, isError) => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  // Restores the console even when an expectation below fails.
  onTestFinished(() => error.mockRestore())
  expect(ignore('save', () => 'instead')(failure)).toBe('instead')
  // Passes the same failure a second time. A fault must still be logged as an error only once,
  // under the first attempt's text.
  ignore('tell the user')(failure)
  expect(error.mock.calls).toEqual(isError ? [['Could not save:', failure]] : [])
})
