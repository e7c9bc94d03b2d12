/*
 * Mounts the countdown, stopwatch, completion mark and progress bar and checks what they render,
 * emit and send. Before each test the services are booted anew around a stub site and the language
 * is started; `show` then mounts a render function with them. The tests of time run on fake
 * timers, which are put back afterwards, while the completion tests run in real time and queue the
 * site's answers on the shared `write`. The last test calls `stateClass` without mounting
 * anything.
 */
import { defineComponent, h, nextTick, reactive, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { mountForTest } from '@/testing/mount'
import QxChrono from './QxChrono.vue'
import QxCompletion from './QxCompletion.vue'
import QxProgressBar from './QxProgressBar.vue'
import QxTimer from './QxTimer.vue'
import { stateClass } from '../page/state-class'

const write = vi.fn()
let qx: Services

beforeEach(async () => {
  // `write` is one mock for the whole file, so calls and unused queued answers of the previous
  // test must go.
  write.mockReset()
  const inTime = <T>(answer: T) => answer
  const site = { write, inTime, getId: () => 'ana', getURL: () => '' }
  qx = bootForTest({ services: { $qxSite: site } })
  await qx.$qxLang.start()
})
afterEach(() => void vi.useRealTimers())

/**
 * The render function runs again when a reactive value it reads changes, which is how the tests
 * alter props after mounting.
 */
const show = (render: () => unknown) =>
  mountForTest(
    qx,
    defineComponent(() => render as never),
  )

test('a countdown puts its last seconds in a class and emits once when it is over', async () => {
  vi.useFakeTimers({ now: 1_000_000 })
  const finished = vi.fn()
  // The fake clock starts at 1,000,000 ms, which is second 1000. `endTime` is in seconds, so two
  // seconds are left.
  const host = show(() => h(QxTimer, { endTime: 1002, finished, timerText: 'Left:' }))
  const seen = []
  for (let second = 0; second < 4; second++) {
    // Starting 200 ms in keeps every look between whole seconds: at 1000.2 there are 1.8 s left,
    // shown as 2, and at 1001.2 there are 0.8 s, shown as 1.
    await vi.advanceTimersByTimeAsync(second ? 1000 : 200)
    const { className, textContent } = host.querySelector('.qx-timer')!
    seen.push([className.match(/timeleft-\d+/g), textContent!.trim(), finished.mock.calls.length])
  }
  // At 1002.2 the text already says that the time is up, but `finished` has been called only by
  // the look at 1003.2.
  expect(seen).toEqual([
    [['timeleft-2'], 'Left: 00:00:02', 0],
    [['timeleft-1'], 'Left: 00:00:01', 0],
    [['timeleft-0'], 'Time is up!', 0],
    [['timeleft-0'], 'Time is up!', 1],
  ])
  await vi.advanceTimersByTimeAsync(5000)
  expect(finished).toHaveBeenCalledTimes(1)
})

test.each([
  ['Left:', 'Left: 5 minutes', 'Left: a minute'],
  [undefined, '5 minutes', 'a minute'],
])('a countdown labelled %s tells screen readers "%s"', async (timerText, first, last) => {
  vi.useFakeTimers({ now: 1_000_000 })
  const host = show(() => h(QxTimer, { endTime: 1400, finished: () => {}, timerText }))
  const spoken = []
  // These add up to 1, 101, 301 and 341 seconds, which leave 399, 299, 99 and 59. At 99 the text
  // for five minutes still stands, as it changes at thresholds and not with the clock.
  for (const seconds of [1, 100, 200, 40]) {
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    spoken.push(host.querySelector('[role=status]')!.textContent.trim())
  }
  expect(spoken).toEqual(['', first, first, last])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(host.querySelector('[role=alert]')!.textContent).toBe('Time is up!')
})

test('a countdown whose end passed while the device slept says that the time is up', async () => {
  vi.useFakeTimers({ now: 1_000_000 })
  const finished = vi.fn()
  const host = show(() => h(QxTimer, { endTime: 1300, finished }))
  await vi.advanceTimersByTimeAsync(200)
  // Moves the clock 700 s past the end without firing a timer, so the countdown must read the
  // clock again instead of counting its ticks.
  vi.setSystemTime(2_000_000)
  await vi.advanceTimersByTimeAsync(200)
  expect(host.textContent).toBe('Time is up!')
  expect(finished).toHaveBeenCalledOnce()
})

test('a countdown ends on time in a hidden page, whose repeated timers hardly run', async () => {
  vi.useFakeTimers({ now: 1_000_000 })
  // The callback is never scheduled, so the end must be noticed without an interval. The spy comes
  // after `useFakeTimers`, which replaces `setInterval` too.
  vi.spyOn(window, 'setInterval').mockReturnValue(0 as never)
  const finished = vi.fn()
  show(() => h(QxTimer, { endTime: 1300, finished }))
  await vi.advanceTimersByTimeAsync(301_000)
  expect(finished).toHaveBeenCalledOnce()
  vi.restoreAllMocks()
})

test('a stopwatch counts the time that has passed, stops after its end and restarts', async () => {
  vi.useFakeTimers()
  const chrono = ref<InstanceType<typeof QxChrono>>()
  const onEnd = vi.fn()
  // Here `endTime` is a span in milliseconds, not a point on the clock as for `QxTimer`.
  const host = show(() => h(QxChrono, { ref: chrono, endTime: 3000, onEnd }))
  const after = async (milliseconds: number) => {
    await vi.advanceTimersByTimeAsync(milliseconds)
    return [host.textContent, onEnd.mock.calls.length]
  }
  expect(await after(1000)).toEqual(['00:00:00', 0])
  chrono.value!.start()
  // At exactly 3000 ms the end is not yet reported; it is by 200 ms later.
  expect(await after(3000)).toEqual(['00:00:03', 0])
  expect(await after(200)).toEqual(['00:00:03', 1])
  chrono.value!.reset({ play: true })
  expect(await after(1000)).toEqual(['00:00:01', 1])
  chrono.value!.stop()
  expect(await after(1000)).toEqual(['00:00:01', 1])
})

test('only manual completion can be toggled, and a refusal is shown', async () => {
  const completion = reactive({ cmid: 7, tracking: 2, state: 1 })
  const [rowTapped, onAfterChange] = [vi.fn(), vi.fn()]
  const moduleName = `<b>Quiz</b> ${'x'.repeat(50)}`
  const host = show(() =>
    h('div', { onClick: rowTapped }, [h(QxCompletion, { completion, moduleName, onAfterChange })]),
  )
  await page.getByRole('img', { name: 'Completed: Quiz…', exact: true }).click()
  // With `tracking` 2 the click goes through to the row and nothing is written.
  expect([rowTapped.mock.calls.length, write.mock.calls.length]).toEqual([1, 0])

  completion.tracking = 1
  await nextTick()
  write.mockResolvedValueOnce({ status: true })
  host.querySelector<HTMLElement>('button')!.click()
  // The change shows before the course is read again.
  await expect.element(page.getByRole('img', { name: 'Not completed: Quiz…' })).toBeVisible()
  // The state was 1, so the click asks for the opposite, 0.
  expect(write.mock.lastCall![1]).toEqual({ cmid: 7, completed: 0 })

  write.mockResolvedValueOnce({ status: false })
  host.querySelector<HTMLElement>('button')!.click()
  await vi.waitFor(() => expect(qx.$qxOverlays.popups).toHaveLength(1))
  expect(qx.$qxOverlays.popups[0].content.body).toMatch(/^An error occurred while changing/)
  await expect.element(page.getByRole('img', { name: 'Not completed: Quiz…' })).toBeVisible()
  // The row still has only its first tap, so clicks on the button do not reach it. Of the two
  // attempts, one accepted and one refused, `onAfterChange` ran for one.
  expect([rowTapped.mock.calls.length, onAfterChange.mock.calls.length]).toEqual([1, 1])
  expect(qx.$qxOverlays.loading.value).toBeUndefined()
})

test('a tick by hand stays when an old answer stands in for the marks', async () => {
  const old = { cmid: 7, tracking: 1, state: 0 }
  const completion = ref(old)
  const host = show(() => h(QxCompletion, { completion: completion.value, moduleName: 'Quiz' }))
  const mark = () => host.querySelector('img')!.alt
  write.mockResolvedValueOnce({ status: true })
  host.querySelector<HTMLElement>('button')!.click()
  await vi.waitFor(() => expect(mark()).toMatch(/^Completed/))
  // A new object with the old `state` 0 changes the prop, yet the accepted tick must outlast it.
  completion.value = { ...old }
  await nextTick()
  expect(mark()).toMatch(/^Completed/)
})

// Zero is a real progress and must not be taken for a missing one.
test.each([
  ['42', '42%'],
  [0, '0%'],
  [-5, ''],
  ['soon', ''],
  [undefined, ''],
])('a progress of %s shows "%s"', (progress, text) => {
  expect(show(() => h(QxProgressBar, { progress })).textContent).toBe(text)
})

test('a screen has the same class alone and in a right pane', () => {
  const states = ['site', 'site.qx_course-section', 'site.qx_course.qx_course-section']
  // Only the first and last parts count, so the three-part name loses its middle and equals the
  // two-part one.
  expect(states.map(stateClass)).toEqual([
    'qx-site',
    'qx-site_qx_course-section',
    'qx-site_qx_course-section',
  ])
})
