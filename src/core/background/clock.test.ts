import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Clock } from './clock'

const minute = 60000
const day = 24 * 60 * minute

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
  vi.setSystemTime(Date.now() + 9 * minute)
  vi.advanceTimersByTime(minute)
  expect(callback).toHaveBeenCalledOnce()

  new Clock().after(10 * minute, callback)
  vi.setSystemTime(Date.now() - day)
  vi.advanceTimersByTime(10 * minute)
  expect(callback).toHaveBeenCalledTimes(2)
})
