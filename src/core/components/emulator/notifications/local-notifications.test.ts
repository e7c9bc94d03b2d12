/*
 * Runs the desktop's notification centre on a simulated machine, and checks separately the two
 * helpers that normalise a notification and compute its repeat interval. `begin` starts the
 * services on a machine and loads a centre. The tests then schedule, move time on with
 * `clock.advance`, and compare the titles in `shown`, which is replaced before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { makeMachine, startOn } from '@/testing/machine'
import { stubSystemNotifications, type ShownNotification } from '@/testing/system-notifications'
import {
  EmulatorLocalNotifications,
  qxCoreDesktopLocalNotificationsStore,
} from './local-notifications'
import { notificationDefaults, repeatInterval, toRecord } from './notification-record'

const minute = 60000
const day = 24 * 60 * minute

let shown: ShownNotification[]
const shownTitles = () => shown.map(({ title }) => title)

beforeEach(() => {
  shown = stubSystemNotifications()
})

/**
 * Given an earlier machine, this acts as a restart: a new centre loads what the former one stored
 * there. `isDesktop` must be true, or `load` returns before it registers the centre.
 */
async function begin(machine = { ...makeMachine(), isDesktop: true }) {
  const host = { call: vi.fn(async () => {}) }
  const qx = startOn(machine, { $qxHost: host })
  qx.$qxApp.registerStores([{ name: qxCoreDesktopLocalNotificationsStore, keyPath: 'id' }])
  const centre = new EmulatorLocalNotifications(qx)
  await centre.load()
  return { machine, clock: machine.clock, qx, host, centre }
}

test('a notification is brought into one form', () => {
  const warn = vi.fn()
  // The id becomes a number, 1700 ms round to 2 seconds, and only 'led', which is neither a field
  // nor an alias, causes a warning.
  const given = { id: '5', message: 'Soon', date: new Date(1700), json: { event: 3 }, led: 'red' }
  expect(toRecord(given, notificationDefaults, 0, warn)).toEqual({
    ...notificationDefaults,
    id: 5,
    text: 'Soon',
    at: 2,
    data: '{"event":3}',
  })
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("'led'"))
  // An invalid id falls back to the default 0, and without a time `now` counts: 9000 ms give 9. A
  // null sound means silence, whereas a missing one would take the default.
  const silent = toRecord({ id: Number.NaN, sound: null }, notificationDefaults, 9000, warn)
  expect(silent).toMatchObject({ id: 0, at: 9 })
  expect(silent).not.toHaveProperty('sound')
})

// Units match in any case. Other text is read as a number of minutes, so '90' is 90 minutes and
// 'sometimes' is 0, which means no repeat.
test.each([
  ['WEEK', 7 * day],
  ['month', 31 * day],
  ['90', 90 * minute],
  ['sometimes', 0],
  [null, 0],
])('every %s means an interval of %i', (every, interval) => {
  expect(repeatInterval(every)).toBe(interval)
})

test('a reminder shows at its time, also after weeks, and a click brings the window forward', async () => {
  const { clock, qx, host } = await begin()
  const opened = vi.fn()
  qx.$qxLocalNotifications.registerClick('calendar', opened)
  // 40 days are 3,456,000,000 ms, more than the 2,147,483,647 that a browser timer can hold, so a
  // single `setTimeout` would not do for such a wait.
  const at = new Date(clock.now() + 40 * day)
  const reminder = { id: 5, title: 'Exam', text: 'Room 3', at, data: { eventid: 3 } }
  await qx.$qxLocalNotifications.schedule(reminder, 'calendar', 'site')
  await clock.advance(40 * day - 1)
  expect(shownTitles()).toEqual([])
  await clock.advance(1)
  expect(shownTitles()).toEqual(['Exam'])
  expect(shown[0]).toMatchObject({ body: 'Room 3', silent: false })
  shown[0].onclick()
  expect(shown[0].isClosed).toBe(true)
  expect(opened).toHaveBeenCalledWith({ eventid: 3, component: 'calendar', siteid: 'site' })
  expect(host.call).toHaveBeenCalledWith('focusApp')

  // The id and time equal those of the entry already shown, so the centre returns early instead of
  // showing an overdue reminder again.
  await qx.$qxLocalNotifications.schedule(reminder, 'calendar', 'site')
  await clock.advance(day)
  expect(shownTitles()).toEqual(['Exam'])
})

test('a notification replaces one of the same id, and a monthly one repeats until it is cancelled', async () => {
  const { clock, centre } = await begin()
  const cancelled = vi.fn()
  centre.on('cancel', cancelled)
  await centre.schedule([
    { id: 5, title: 'Old', at: clock.now() + minute },
    { id: 5, title: 'New', at: clock.now() + minute, every: 'month' },
  ])
  // Replacing stops the former timer directly and does not go through `cancel`, so listeners hear
  // nothing.
  expect(cancelled).not.toHaveBeenCalled()
  // A month counts as 31 days: it shows after one minute, then 31 and 62 days later. The fourth
  // would come after 93 days, which the second advance of 70 days would reach if cancelling left
  // the timer running.
  await clock.advance(70 * day)
  expect(shownTitles()).toEqual(['New', 'New', 'New'])
  await centre.clear(5)
  expect(await centre.isScheduled(5)).toBe(true)
  await centre.cancel('5')
  expect(cancelled).toHaveBeenCalledOnce()
  await clock.advance(70 * day)
  expect(shownTitles()).toHaveLength(3)
  expect(await centre.getAllScheduled()).toEqual([])
})

test('a restart takes up what waits, and what was missed by less than an hour', async () => {
  const { machine, clock, centre } = await begin()
  const inMinutes = (minutes: number) => clock.now() + minutes * minute
  await centre.schedule([
    { id: 1, title: 'shown', at: inMinutes(0) },
    { id: 2, title: 'missed long ago', at: inMinutes(10) },
    { id: 3, title: 'just missed', at: inMinutes(60) },
    { id: 4, title: 'to come', at: inMinutes(200) },
  ])
  await clock.advance(minute)
  expect(shownTitles()).toEqual(['shown'])
  // The first centre must not go on running, or it would show the second and third notifications
  // itself.
  clock.stopAll()
  await clock.advance(99 * minute)

  // 100 minutes have passed. The second is 90 minutes overdue and dropped, the third 40 minutes
  // overdue and shown, and the fourth is due in 100.
  const later = await begin(machine)
  await clock.advance(minute)
  expect(shownTitles()).toEqual(['shown', 'just missed'])
  const known = await later.centre.getAllScheduled()
  // The first stays known because it was stored as triggered.
  expect(known.map(({ id }) => id).sort()).toEqual([1, 3, 4])
  await clock.advance(100 * minute)
  expect(shownTitles()).toEqual(['shown', 'just missed', 'to come'])
})
