/*
 * Checks with fake timers how the wait for an answer grows with the size of an upload.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { IdleTimeout } from './idle-timeout'

test('what the system still holds of an upload gets time to leave', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const isAborted = (uploaded: number, seconds: number) => {
    const idle = new IdleTimeout()
    idle.awaitAnswer(uploaded)
    vi.advanceTimersByTime(seconds * 1000)
    return idle.signal.aborted
  }
  // One megabyte adds 32 seconds to the basic 30, so it aborts after 62. For 500 the addition is
  // capped at 128, which makes 158.
  const megabyte = 2 ** 20
  expect([isAborted(10, 31), isAborted(megabyte, 31), isAborted(megabyte, 90)]).toEqual([
    true,
    false,
    true,
  ])
  expect([isAborted(500 * megabyte, 120), isAborted(500 * megabyte, 200)]).toEqual([false, true])
})
