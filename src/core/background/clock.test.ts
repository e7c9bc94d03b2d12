/*
 * Checks under Vitest's fake timers that `Clock.after` waits for the right span when the delay is
 * very long, when the device's clock is moved and when the machine sleeps. `setSystemTime` moves
 * only the date, whereas advancing the timers moves the date and `performance.now()` together, and
 * the tests play one off against the other.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Host } from '@/core/host'
import { Clock } from './clock'

const minute = 60000
const hour = 60 * minute
const day = 24 * hour

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('a wait of a month, longer than any timer of the browser, ends when it should', () => {
  const callback = vi.fn()
  new Clock().after(31 * day, callback)
  const cancelled = vi.fn()
  new Clock().after(31 * day, cancelled)()
  vi.advanceTimersByTime(31 * day - 1)
  expect(callback).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(callback).toHaveBeenCalledOnce()
  expect(cancelled).not.toHaveBeenCalled()
})

test('the time that a machine slept counts, a clock that was set back does not', () => {
  const callback = vi.fn()
  new Clock().after(10 * minute, callback)
  // The first piece of one minute then ends with the date 10 minutes on, so nothing is left to
  // wait.
  vi.setSystemTime(Date.now() + 9 * minute)
  vi.advanceTimersByTime(minute)
  expect(callback).toHaveBeenCalledOnce()

  new Clock().after(10 * minute, callback)
  vi.setSystemTime(Date.now() - day)
  vi.advanceTimersByTime(10 * minute)
  expect(callback).toHaveBeenCalledTimes(2)
})

test('in the desktop program a clock that was set forward ends no wait, but sleep does', async () => {
  const callback = vi.fn()
  let slept = 0
  const uptime = async () => (performance.now() + slept) / 1000
  const $qxHost = { isAvailable: true, call: uptime } as Partial<Host> as Host
  new Clock({ $qxHost }).after(2 * hour, callback)
  await vi.advanceTimersByTimeAsync(minute)
  vi.setSystemTime(Date.now() + 5 * hour)
  await vi.advanceTimersByTimeAsync(59 * minute)
  expect(callback).not.toHaveBeenCalled()
  // `uptime` now gains an hour on `performance.now()`, as the date does, so the jump counts as
  // sleep: 61 minutes awake plus 60 asleep exceed two hours.
  slept = hour
  vi.setSystemTime(Date.now() + hour)
  await vi.advanceTimersByTimeAsync(minute)
  expect(callback).toHaveBeenCalledOnce()
})
