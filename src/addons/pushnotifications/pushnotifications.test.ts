import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { qxCoreEventNotificationSoundChanged } from '@/core/events'
import { qxCoreSettingsNotificationSound } from '@/core/settings'
import { bootForTest, usualModules } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { forgetSites, signIn } from '@/testing/signed-in'
import { addCounts } from './badges'
import type { Push, PushOptions, PushPlugin } from './plugin'

class FakePlugin implements PushPlugin {
  options?: PushOptions
  badge?: number
  deliver: (push: Push) => void = () => {}
  #registrations = 0

  initialize = async (options: PushOptions) => (this.options = options)
  onNotification = (listener: (push: Push) => void) => (this.deliver = listener)
  onError() {}
  register = async () => `token ${++this.#registrations}`
  setBadgeNumber = async (count: number) => (this.badge = count)
}

let qx: Services
let plugin: FakePlugin

beforeEach(async () => {
  plugin = new FakePlugin()
  vi.stubGlobal('device', { model: 'P1', platform: 'Android', version: '15', uuid: 'abc' })
  vi.stubGlobal('pushNotifications', plugin)
  // Without the add-ons that take clicks themselves.
  const modules = usualModules.filter(({ name }) => !/\.(messages|notifications)$/.test(name))
  qx = bootForTest({ modules })
  void qx.$qxInitDelegate.executeInitProcesses()
  await expect.poll(() => qx.$qxaPushNotifications.getPushId()).toBe('token 1')
})
afterEach(async () => {
  vi.unstubAllGlobals()
  await qx.$qxConfig.delete(qxCoreSettingsNotificationSound)
  await forgetSites(qx)
})

const devices = async () =>
  (await practiceSite.state()).devices.filter(({ uuid }) => uuid === 'abc')

test.each([
  [[3, 0], 3],
  [[3, '21+'], '24+'],
  [[0, '0+'], 0],
])('%j add up to %s', (counts, total) => expect(addCounts(counts)).toBe(total))

test('the device is registered at login, again after a sound change, and removed with its site', async () => {
  const site = await signIn(qx)
  await expect
    .poll(devices)
    .toMatchObject([{ userid: 3, model: 'P1', name: '', pushid: 'token 1' }])

  await qx.$qxConfig.set(qxCoreSettingsNotificationSound, false)
  qx.$qxEvents.trigger(qxCoreEventNotificationSoundChanged, false)
  await expect.poll(devices).toMatchObject([{ pushid: 'token 2' }])
  expect(plugin.options).toMatchObject({ android: { sound: false }, ios: { sound: false } })

  await qx.$qxSitesManager.deleteSite(site.getId())
  await expect.poll(devices).toEqual([])
})

test('registered counters add up by site and for the application', async () => {
  const { $qxaPushNotifications: push, $qxPushNotificationsDelegate: registry } = qx
  const [first, second] = [(await signIn(qx)).getId(), (await signIn(qx, 'teacher')).getId()]
  registry.registerCounterHandler('a')
  registry.registerCounterHandler('b')
  await Promise.all([
    push.updateAddonCounter(first, 'a', 3),
    push.updateAddonCounter(undefined, 'a', 3),
    push.updateAddonCounter(second, 'b', '21+'),
  ])
  expect(await push.updateAddonCounter(first, 'unregistered', 5)).toBe(0)
  expect([await push.getSiteCounter(first), await push.getSiteCounter(second)]).toEqual([3, '24+'])
  expect(plugin.badge).toBe(27)

  await qx.$qxSitesManager.deleteSite(second)
  await expect.poll(() => plugin.badge).toBe(3)
  expect(await push.getSiteCounter(second)).toBe(0)
})

test('a foreground push is shown and received; an opened one goes to the first taker', async () => {
  const { $qxLocalNotifications: notifications, $qxPushNotificationsDelegate: registry } = qx
  const site = (await signIn(qx)).getId()
  vi.spyOn(notifications, 'isAvailable').mockReturnValue(true)
  const schedule = vi.spyOn(notifications, 'schedule').mockResolvedValue()
  const calls: string[] = []
  const handler =
    (name: string, takes = true) =>
    () => (calls.push(name), takes)
  registry.registerHandler('first', handler('replaced'))
  registry.registerHandler('second', handler('second'))
  registry.registerHandler('third', handler('third'))
  registry.registerHandler('first', handler('first', false))
  registry.registerReceiveHandler('list', ({ message }) => calls.push(`received ${message}`))

  plugin.deliver({ message: 'stray', additionalData: { site: 'unknown', foreground: true } })
  plugin.deliver({ message: '<b>Hi</b>', additionalData: { site, notif: 0, foreground: '1' } })
  await expect.poll(() => calls).toEqual(['received <b>Hi</b>'])
  plugin.deliver({ additionalData: { site, foreground: 0 } })
  await expect.poll(() => calls).toEqual(['received <b>Hi</b>', 'first', 'second'])
  await expect
    .poll(() => schedule.mock.calls)
    .toMatchObject([
      [{ id: 1, text: 'Hi', data: { notif: 0, site } }, 'qxaPushNotifications', site],
    ])
})
