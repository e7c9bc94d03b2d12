/*
 * Runs the notification service against a fake notification centre that stores what it is given
 * and lets a test play the operating system. A test schedules through the service, then reads the
 * centre's requests or reports a trigger or click back to it. Codes and shown notifications live
 * in the machine's storage, so a second start on the same machine acts as a restart. The last test
 * covers the banner, which needs no centre.
 */
import { expect, test, vi } from 'vitest'
import { qxCoreSettingsNotificationSound } from '@/core/settings'
import { makeMachine, startOn } from '@/testing/machine'
import type {
  NotificationCentre,
  NotificationRequest,
  SystemNotification,
} from './local-notifications'
import { addToBanner, type BannerContent } from './banner'
import { joinCodes } from './codes'

/** Reports notifications as real notification centres do, in another form than it gets them. */
class FakeCentre implements NotificationCentre {
  /**
   * Keeps each request for good, also when it is replaced or cancelled; the map below holds only
   * what is still scheduled.
   */
  readonly requests: NotificationRequest[] = []
  readonly scheduled = new Map<number, SystemNotification>()
  /**
   * The listeners by event name, which a test calls in place of the operating system.
   */
  tell: Record<string, (notification: SystemNotification) => void> = {}

  async schedule(request: NotificationRequest) {
    const { id, title = '', text = '', at, data } = request
    this.requests.push(request)
    // From milliseconds to seconds, the unit that SystemNotification reports.
    const seconds = Math.round(Number(at) / 1000)
    this.scheduled.set(id, { id, title, text, at: seconds, data: JSON.stringify(data) })
  }
  async cancel(ids: number | number[]) {
    for (const id of [ids].flat()) this.scheduled.delete(id)
  }
  async cancelAll() {
    this.scheduled.clear()
  }
  async getAllScheduled() {
    return [...this.scheduled.values()]
  }
  on(event: string, listener: (notification: SystemNotification) => void) {
    this.tell[event] = listener
  }
}

/**
 * Pass the machine of an earlier call to start again on the same storage.
 */
function begin(machine = makeMachine()) {
  const qx = startOn(machine)
  const centre = new FakeCentre()
  qx.$qxLocalNotifications.useCentre(centre)
  return { machine, qx, centre, notifications: qx.$qxLocalNotifications }
}

/**
 * A whole second, since the centre reports no fractions and isTriggered compares the times
 * exactly.
 */
const at = new Date('2026-03-01T10:00:00Z')

// In the last row, 2500000000 + 30000000 + 7 is 2530000007, and taking away 2147483647 leaves
// 382516360. The string '5' must be added as a number, not appended.
test.each([
  [0, 0, 7, 7],
  [1, 2, 5, 120000005],
  [1, 2, '5', 120000005],
  [25, 3, 7, 382516360],
])('site %i, component %i and id %i give %i', (site, component, id, expected) => {
  expect(joinCodes(site, component, id)).toBe(expected)
})

test('sites and components that come at the same time get different codes, for good', async () => {
  const { machine, centre, notifications } = begin()
  await Promise.all([
    notifications.schedule({ id: 5, at }, 'calendar', 'a'),
    notifications.schedule({ id: 5, at }, 'calendar', 'b'),
    notifications.schedule({ id: 5, at }, 'push', 'a'),
  ])
  // Site "a" and "calendar" come first and get code 0, site "b" and "push" get code 1. So 10000005
  // is "push" on "a", and 100000005 is "calendar" on "b".
  expect(new Set(centre.scheduled.keys())).toEqual(new Set([5, 10000005, 100000005]))
  const later = begin(machine)
  await later.notifications.schedule({ id: 6, at }, 'push', 'b')
  // The new start reads both codes, 1 and 1, from storage: 100000000 + 10000000 + 6.
  expect([...later.centre.scheduled.keys()]).toEqual([110000006])
  await expect(notifications.schedule({ id: 5 }, '', 'a')).rejects.toBeUndefined()
})

test('a notification that was shown comes again only at another time', async () => {
  const { centre, notifications } = begin()
  const schedule = (at: Date) => notifications.schedule({ id: 5, at }, 'calendar', 'a')
  await schedule(at)
  centre.tell.trigger(centre.scheduled.get(5)!)
  // The listener returns no promise, so wait until the record is stored. The unique id is also 5
  // here, because the first site and the first component both have code 0.
  await vi.waitFor(async () => expect(await notifications.isTriggered({ id: 5, at })).toBe(true))
  await schedule(at)
  expect(centre.requests).toHaveLength(1)
  await schedule(new Date(at.getTime() + 60000))
  expect(centre.requests).toHaveLength(2)
})

test('a changed sound setting reaches what is scheduled already', async () => {
  const { qx, centre, notifications } = begin()
  await qx.$qxConfig.set(qxCoreSettingsNotificationSound, false)
  await notifications.schedule({ id: 5, title: 'Exam', at, data: { event: 1 } }, 'calendar', 'a')
  await qx.$qxConfig.set(qxCoreSettingsNotificationSound, true)
  await notifications.rescheduleAll()
  const [silent, loud] = centre.requests
  expect(silent.sound).toBeNull()
  expect(loud).not.toHaveProperty('sound')
  // The time and the data went out as seconds and JSON text, and must come back as a Date and an
  // object.
  expect(loud).toMatchObject({ id: 5, title: 'Exam', at, data: { event: 1, siteid: 'a' } })
})

test('a deleted site takes its own notifications along', async () => {
  const { centre, notifications } = begin()
  await notifications.schedule({ id: 1, at }, 'calendar', 'a')
  await notifications.schedule({ id: 2, at }, 'calendar', 'b')
  await notifications.cancelSiteNotifications('a')
  // The site is found through the data, which the service extends with "siteid" when it schedules.
  expect([...centre.scheduled.values()].map(({ data }) => JSON.parse(data!).siteid)).toEqual(['b'])
})

test('an account that has logged out stays silent', async () => {
  // Stands in for the accounts: "a" has logged out, "b" has not.
  const getSite = async (id: string) => ({ isLoggedOut: () => id === 'a' })
  const qx = startOn(makeMachine(), { $qxSitesManager: { getSite } })
  const centre = new FakeCentre()
  qx.$qxLocalNotifications.useCentre(centre)
  await qx.$qxLocalNotifications.schedule({ id: 1, title: 'For Ann', at }, 'calendar', 'a')
  await qx.$qxLocalNotifications.schedule({ id: 2, title: 'For Ben', at }, 'calendar', 'b')
  expect(centre.requests.map(({ title }) => title)).toEqual(['For Ben'])
})

test('a click reaches the component that the notification came from', async () => {
  const { centre, notifications } = begin()
  const opened = vi.fn()
  // A component has one observer, so the next registration must replace this one, which fails the
  // test if called.
  notifications.registerClick('calendar', () => expect.fail('replaced'))
  notifications.registerClick('calendar', opened)
  await notifications.schedule({ id: 5, at, data: { eventid: 3 } }, 'calendar', 'a')
  // Nobody observes "push", so its click must pass without effect.
  await notifications.schedule({ id: 5, at }, 'push', 'a')
  for (const notification of centre.scheduled.values()) centre.tell.click(notification)
  expect(opened.mock.calls).toEqual([[{ eventid: 3, component: 'calendar', siteid: 'a' }]])
})

test('the banner gathers up to three texts under one title, and hides after four seconds', async () => {
  const add = (shown: BannerContent | undefined, id: number, title = 'Ann') =>
    addToBanner(shown, { id, title, text: `text ${id}` })
  const full = [1, 2, 2, 3, 4].reduce<BannerContent | undefined>(
    (shown, id) => add(shown, id),
    undefined,
  )
  // The repeated 2 is left out, and 4 pushes out 1, the oldest.
  expect(full?.texts.map(({ id }) => id)).toEqual([2, 3, 4])
  expect(add(full, 5, 'Ben')).toEqual({ title: 'Ben', texts: [{ id: 5, text: 'text 5' }] })

  const { machine, notifications } = begin()
  notifications.banner.show({ id: 1, title: 'Ann', text: 'Hello' })
  await machine.clock.advance(3000)
  // Restarts the four seconds: the banner was due to hide at 4000 ms and now hides at 7000. It
  // still shows both texts at 6999.
  notifications.banner.show({ id: 2, title: 'Ann', text: 'Are you there?' })
  await machine.clock.advance(3999)
  expect(notifications.banner.content.value?.texts).toHaveLength(2)
  await machine.clock.advance(1)
  expect(notifications.banner.content.value).toBeUndefined()
})
