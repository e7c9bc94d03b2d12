/*
 * Runs the cron service against a simulated machine whose clock moves only when a test advances
 * it, so hours of schedule pass at once and run times can be compared exactly. `begin` makes the
 * machine, starts an application on it and hands out tasks that note their runs in minutes. Tests
 * then change the machine's connection, trigger the matching event where one is needed, advance
 * the clock and compare the notes.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { watchConnection } from '@/core/connection'
import {
  qxCoreEventLogin,
  qxCoreEventOnlineStatusChanged,
  qxCoreEventSiteUpdated,
} from '@/core/events'
import { qxCoreSettingsSyncOnlyOnWifi } from '@/core/settings'
import { Refusal } from '@/core/util/refusal'
import { makeMachine, startOn } from '@/testing/machine'
import { intervalOf, timeToNextRun, type PeriodicTask } from './cron'

const minute = 60000
const hour = 60 * minute

/** A task that notes when it ran, in minutes since the test began. */
function noteRuns(start: number, now: () => number, task: Partial<PeriodicTask> = {}) {
  const runs: number[] = []
  return {
    ...task,
    runs,
    // The time is noted before the task's own `execute` is called, so a run that fails or hangs is
    // listed too.
    execute: (siteId?: string) => {
      runs.push((now() - start) / minute)
      return task.execute?.(siteId)
    },
  }
}

function begin() {
  const machine = makeMachine()
  const { clock } = machine
  const start = clock.now()
  const makeTask = (task?: Partial<PeriodicTask>) => noteRuns(start, () => clock.now(), task)
  return { machine, clock, makeTask, qx: startOn(machine) }
}

test.each([
  ['no wish', {}, false, hour],
  ['a shorter wish than allowed', { getInterval: () => minute }, false, 5 * minute],
  ['the same on the desktop', { getInterval: () => minute }, true, minute],
  ['a wish as text', { getInterval: () => '600000' }, false, 10 * minute],
])('the interval of a task with %s', (_, task, isDesktop, interval) => {
  expect(intervalOf({ execute: () => {}, ...task }, isDesktop)).toBe(interval)
})

test('a last run that lies in the future delays the next one by one interval at most', () => {
  expect(timeToNextRun(1000, 300, 1100)).toBe(200)
  expect(timeToNextRun(1000, 300, 5000)).toBe(0)
  // The last run plus the interval lies 8300 ahead here, which is cut to one interval of 300.
  // Without that limit a clock that was set back could stop a task for a long time.
  expect(timeToNextRun(9000, 300, 1000)).toBe(300)
})

test('a task runs at once, then an interval after each success, and goes on after a restart', async () => {
  const { machine, clock, makeTask, qx } = begin()
  const task = makeTask()
  qx.$qxCronDelegate.register('task', task)
  qx.$qxCronDelegate.register('task', { execute: () => expect.fail('registered twice') })
  await clock.advance(130 * minute)
  expect(task.runs).toEqual([0, 60, 120])

  // The first application must stop, or its timers would go on beside those of the second. That
  // one starts at minute 130, finds the run of minute 120 in the machine's database and waits the
  // remaining 50 minutes.
  clock.stopAll()
  const later = startOn(machine)
  const again = makeTask()
  later.$qxCronDelegate.register('task', () => again)
  await clock.advance(60 * minute)
  expect(again.runs).toEqual([180])
})

test('a time that cannot be stored does not end the schedule', async () => {
  const { clock, makeTask, qx } = begin()
  // The next run is planned from the interval, not from the stored time, so a failed write must
  // not keep `#run` from reaching that step.
  vi.spyOn(qx.$qxApp.getDB(), 'insert').mockReturnValue(Promise.reject())
  const task = makeTask()
  qx.$qxCronDelegate.register('task', task)
  await clock.advance(60 * minute)
  expect(task.runs).toEqual([0, 60])
})

test('nothing runs before the application is ready', async () => {
  const { machine, clock, makeTask } = begin()
  const ready = Promise.withResolvers<void>()
  // The copy shares the clock with `machine`, but its application stays unready until the test
  // resolves the promise.
  const qx = startOn({ ...machine, ready: ready.promise })
  const task = makeTask()
  qx.$qxCronDelegate.register('task', task)
  await clock.advance(minute)
  expect(task.runs).toEqual([])
  ready.resolve()
  await clock.advance(minute)
  expect(task.runs).toEqual([1])
})

test('one task runs at a time, and one that hangs holds up the others for two minutes', async () => {
  const { clock, makeTask, qx } = begin()
  const hanging = makeTask({ execute: () => new Promise(() => {}) })
  const next = makeTask()
  qx.$qxCronDelegate.register('hanging', hanging)
  qx.$qxCronDelegate.register('next', next)
  await clock.advance(hour + 5 * minute)
  // The hanging run holds the queue until its time limit at minute 2 and then counts as a success,
  // so it is due again an hour later, at 62. The other task runs at 2 and is due at 62 as well,
  // but has to wait in the queue until 64.
  expect(hanging.runs).toEqual([0, 62])
  expect(next.runs).toEqual([2, 64])
})

test.each([
  ['rejects', () => Promise.reject()],
  [
    'throws',
    () => {
      throw new Error('broken')
    },
  ],
])('a task that %s is tried again after five minutes', async (_, fail) => {
  const { clock, makeTask, qx } = begin()
  // Only the first call fails. A failed run stores no time and is repeated after the minimum
  // interval, at minute 5; the success there starts the normal hour, which leads to 65. The error
  // thrown synchronously takes the same path, because `execute` is called inside an async
  // function.
  const execute = vi.fn().mockImplementationOnce(fail)
  const task = makeTask({ execute })
  qx.$qxCronDelegate.register('task', task)
  await clock.advance(66 * minute)
  expect(task.runs).toEqual([0, 5, 65])
})

test('a task that needs a connection waits for it; others do not', async () => {
  const { machine, clock, makeTask, qx } = begin()
  // The first attempt of `sending` finds no connection, marks the task as not started and sets no
  // timer. It therefore stays idle until the event below starts it again.
  machine.isOnline = false
  const sending = makeTask()
  const local = makeTask({ usesNetwork: () => false })
  qx.$qxCronDelegate.register('sending', sending)
  qx.$qxCronDelegate.register('local', local)
  await clock.advance(30 * minute)
  expect([sending.runs, local.runs]).toEqual([[], [0]])

  machine.isOnline = true
  qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, true)
  await clock.advance(61 * minute)
  expect([sending.runs, local.runs]).toEqual([
    [30, 90],
    [0, 60],
  ])
})

test('work is sent as soon as the connection returns, but not over unwanted mobile data', async () => {
  const { machine, clock, makeTask, qx } = begin()
  const catchUp = vi.fn()
  const task = makeTask({ catchUp })
  // A catch-up that rejects must not keep the other task's work from being sent.
  qx.$qxCronDelegate.register('failing', makeTask({ catchUp: () => Promise.reject() }))
  qx.$qxCronDelegate.register('task', task)
  await qx.$qxConfig.set(qxCoreSettingsSyncOnlyOnWifi, true)
  await clock.advance(minute)
  catchUp.mockClear()

  // Mobile data comes first because the calls add up: none while the setting holds the work back,
  // then one on the unlimited connection.
  for (const isOnMobileData of [true, false]) {
    machine.isOnMobileData = isOnMobileData
    qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, true)
    await clock.advance(minute)
    expect(catchUp).toHaveBeenCalledTimes(isOnMobileData ? 0 : 1)
  }
  // Catching up leaves the timers alone, so the regular run still comes at minute 60.
  await clock.advance(hour)
  expect(task.runs).toEqual([0, 60])
})

test('work is sent soon after a start and a sign-in, once for all reasons', async () => {
  const { machine, clock, qx } = begin()
  const catchUp = vi.fn()
  qx.$qxCronDelegate.register('task', { execute: () => {}, catchUp })
  await clock.advance(1000)
  expect(catchUp).not.toHaveBeenCalled()
  // Both events fall into the three seconds that the catch-up requested at the start is still
  // waiting, so they join it instead of adding calls.
  qx.$qxEvents.trigger(qxCoreEventLogin)
  qx.$qxEvents.trigger(qxCoreEventOnlineStatusChanged, true)
  await clock.advance(minute)
  expect(catchUp).toHaveBeenCalledTimes(1)

  // This event comes when the user signs in again after the token has expired.
  qx.$qxEvents.trigger(qxCoreEventSiteUpdated, 'current')
  await clock.advance(minute)
  expect(catchUp).toHaveBeenCalledTimes(2)

  machine.isOnline = false
  qx.$qxEvents.trigger(qxCoreEventLogin)
  await clock.advance(minute)
  expect(catchUp).toHaveBeenCalledTimes(2)
})

test('what could not be sent while online is tried again within minutes, unless it was refused', async () => {
  const { clock, qx } = begin()
  const tasks = {
    fine: vi.fn(),
    failing: vi.fn(() => Promise.reject('The site is down for a moment.')),
    refused: vi.fn(() => Promise.reject(new Refusal('This file is too large.'))),
  }
  for (const [name, catchUp] of Object.entries(tasks)) {
    qx.$qxCronDelegate.register(name, { execute: () => {}, catchUp })
  }
  await clock.advance(20_000)
  // The first attempt comes after 3 seconds and the retry 15 seconds later, at 18. Further retries
  // follow at 63 and 183 seconds, which makes four calls; after that no retry is left. Each round
  // takes only the tasks that failed in the one before, and a `Refusal` does not count as such a
  // failure.
  expect(tasks.failing).toHaveBeenCalledTimes(2)
  await clock.advance(hour)
  expect(tasks.failing).toHaveBeenCalledTimes(4)
  expect(tasks.fine).toHaveBeenCalledTimes(1)
  expect(tasks.refused).toHaveBeenCalledTimes(1)
})

test('a waiting task resumes when the connection flickers as it returns', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { machine, clock, makeTask, qx } = begin()
  watchConnection(qx)
  machine.isOnline = false
  const task = makeTask()
  qx.$qxCronDelegate.register('task', task)
  await clock.advance(minute)

  // Moves the faked browser timers and the machine's clock by the same span, since the connection
  // watcher and the cron service do not share one time source.
  async function stay(status: 'online' | 'offline', ms: number) {
    machine.isOnline = status === 'online'
    window.dispatchEvent(new Event(status))
    vi.advanceTimersByTime(ms)
    await clock.advance(ms)
  }
  await stay('online', 300)
  // The reconnection is announced with a delay, here after it has broken again: the task starts in vain.
  await stay('offline', 1700)
  expect(task.runs).toHaveLength(0)
  // The task can start again only because its vain attempt cleared `isStarted`;
  // `startNetworkHooks` passes over tasks that still count as started.
  await stay('online', 5000)
  expect(task.runs).toHaveLength(1)
  await clock.advance(hour)
  expect(task.runs).toHaveLength(2)
})

test('mobile data holds back synchronisations only where the user wants that, and no forced one', async () => {
  const { machine, clock, makeTask, qx } = begin()
  machine.isOnMobileData = true
  const sync = makeTask()
  const other = makeTask({ isSync: () => false })
  await qx.$qxConfig.set(qxCoreSettingsSyncOnlyOnWifi, true)
  qx.$qxCronDelegate.register('sync', sync)
  qx.$qxCronDelegate.register('other', other)
  await clock.advance(minute)
  expect([sync.runs, other.runs]).toEqual([[], [0]])
  // The forced run skips the Wi-Fi check and cancels the timer of the postponed attempt. `other`
  // is left out because, without `canManualSync`, its `isSync` decides.
  await qx.$qxCronDelegate.forceSyncExecution('site')
  expect([sync.runs, other.runs]).toEqual([[1], [0]])

  await qx.$qxConfig.delete(qxCoreSettingsSyncOnlyOnWifi)
  await clock.advance(hour)
  expect(sync.runs).toEqual([1, 61])
})

test('a forced run names its site, takes the place of the next one, and tells of failures', async () => {
  const { machine, clock, qx } = begin()
  const sites: unknown[] = []
  const execute = (siteId?: string) => void sites.push(siteId)
  qx.$qxCronDelegate.register('task', { execute })
  qx.$qxCronDelegate.register('not by hand', { execute, canManualSync: () => false })
  await clock.advance(30 * minute)
  await qx.$qxCronDelegate.forceSyncExecution('site')
  await clock.advance(31 * minute)
  // Both tasks run at minute 0 without a site. The forced run at 30 moves the next run of `task`
  // to 90, so the last entry, at 60, comes from the task that cannot be forced.
  expect(sites).toEqual([undefined, undefined, 'site', undefined])

  machine.isOnline = false
  await expect(qx.$qxCronDelegate.forceSyncExecution('site')).rejects.toBeUndefined()
  expect(sites).toHaveLength(4)
})
