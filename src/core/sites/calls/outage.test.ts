/*
 * Feeds an `Outage` one answer every ten simulated seconds, first amid failures, then without
 * them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Outage } from './outage'

const minute = 60_000

test('a function that always fails is announced ever more seldom, a new trouble at once', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const announce = vi.fn()
  const outage = new Outage(announce)
  const answerFor = (time: number, { fails }: { fails: boolean }) => {
    for (let passed = 0; passed < time; passed += 10_000) {
      if (fails) outage.noteFailure()
      outage.noteAnswer()
      vi.advanceTimersByTime(10_000)
    }
  }
  answerFor(60 * minute, { fails: true })
  expect(announce.mock.calls.length).toBeGreaterThan(5)
  expect(announce.mock.calls.length).toBeLessThan(16)

  // The announcement still pending fires about 8 minutes in. The remaining 22 exceed twice the
  // longest pause, 20 minutes, so the next failure counts as new and waits only 1000 ms.
  answerFor(30 * minute, { fails: false })
  announce.mockClear()
  outage.noteFailure()
  outage.noteAnswer()
  vi.advanceTimersByTime(1000)
  expect(announce).toHaveBeenCalledOnce()
})
