import { expect, onTestFinished, test, vi } from 'vitest'
import { ScormRuntime, type RuntimeSetup } from './runtime'

function start(setup: Partial<RuntimeSetup>) {
  const host = { save: vi.fn(() => true), launch: vi.fn() }
  const runtime = new ScormRuntime({ userData: {}, mode: 'normal', ...setup }, host)
  runtime.loadSco(2)
  runtime.LMSInitialize('')
  return { runtime, ...host }
}

test('autocommit saves a minute after a change, but not once the page has ended', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { runtime, save } = start({ autocommit: true })
  const track = { element: 'cmi.core.lesson_location', value: 'one' }
  runtime.LMSSetValue(track.element, track.value)
  expect(save).not.toHaveBeenCalled()
  vi.advanceTimersByTime(60000)
  expect(save).toHaveBeenCalledExactlyOnceWith(2, expect.arrayContaining([track]))
  runtime.LMSSetValue(track.element, 'two')
  runtime.endPage()
  expect(save).toHaveBeenCalledTimes(2)
  expect(vi.getTimerCount()).toBe(0)
})

test.each([
  [true, [['next']]],
  [false, []],
])('with auto %s a finished SCO launches %j', (auto, launches) => {
  const { runtime, launch } = start({ auto })
  runtime.LMSFinish('')
  expect(launch.mock.calls).toEqual(launches)
})
