/*
 * Drives the notification preferences screen in a browser against a practice site whose state the
 * tests can read, change and make fail. Each test boots the services anew, opens the screen signed
 * in, works its switches by their accessible names and then compares the screen with what the site
 * has stored. Saving goes on after a click has returned, so stored values are polled, not read
 * once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { qxCoreEventNotificationSoundChanged } from '@/core/events'
import { qxCoreSettingsNotificationSound } from '@/core/settings'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { button, openSignedIn, shownText } from '@/testing/screens'
import { forgetSites } from '@/testing/signed-in'

let qx: Services

beforeEach(async () => {
  await page.viewport(400, 800)
  qx = bootForTest()
})
afterEach(() => forgetSites(qx))

const saveFunction = 'core_user_update_user_preferences'
const open = () => openSignedIn(qx, 'site.notifications-preferences')
const toggle = (name: string) => page.getByRole('switch', { name })
/**
 * Looked up inside its group, so a switch of the same name elsewhere on the screen cannot match.
 */
const forumPosts = (name: string) =>
  page.getByRole('group', { name: 'Subscribed forum posts' }).getByRole('switch', { name })
const student = async () => (await practiceSite.state()).users.find(({ id }) => id === 3)
/**
 * Reads the site's state again on each call, which lets a poll notice a save that arrives late.
 * Undefined while the student has no such preference.
 */
const saved = async () => (await student())?.preferences?.message_provider_mod_forum_posts_loggedoff

test('a switch saves every processor that is on, or "none", also after a refresh', async () => {
  await open()
  // This turns off the processor shown first, so email is the only one left in the saved value.
  await forumPosts('Offline').click()
  await expect.poll(saved).toBe('email')

  await button('Info').click()
  await button('Email').click()
  await button('Refresh').click()
  // The button is disabled while the refresh runs. Clicking the switch earlier would not test the
  // refreshed data.
  await expect.element(button('Refresh')).not.toHaveAttribute('aria-disabled', 'true')
  await expect.element(shownText("You are configuring 'Email' notifications.")).toBeVisible()
  await forumPosts('Offline').click()
  await expect.poll(saved).toBe('none')
})

test('a switch that is turned during a refresh stays as it was saved', async () => {
  await open()
  await expect.element(forumPosts('Offline')).toBeVisible()
  const isOn = () => (forumPosts('Offline').element() as HTMLInputElement).checked
  const before = isOn()
  const { transport } = qx.$qxHttp
  // Holds back the answer to the refresh until the test resolves it.
  const delivery = Promise.withResolvers<void>()
  const send: typeof transport.send = async (request) => {
    // The site answers first and the wait comes after, so the held answer can carry the values
    // from before the switch was turned.
    const answer = await transport.send(request)
    if (JSON.stringify(request).includes('get_user_notification_preferences')) {
      await delivery.promise
    }
    return answer
  }
  // The wrapper calls the transport taken out above. Looking it up again inside send would make it
  // call itself.
  qx.$qxHttp.transport = { ...transport, send }
  await button('Refresh').click()
  await forumPosts('Offline').click()
  // The save has to be stored before the older answer is let through, or the two would not overlap
  // in the order being tested.
  await expect.poll(saved).toBeTruthy()
  delivery.resolve()
  await expect.element(button('Refresh')).not.toHaveAttribute('aria-disabled', 'true')
  expect(isOn()).toBe(!before)
})

test('a failed save turns the switch back, and does not save again', async () => {
  await open()
  await practiceSite.fault({ on: saveFunction, refuse: { errorcode: 'no', message: 'Not now.' } })
  // Each control is paired with the state it had before the click, to which it must return.
  for (const [control, isOn] of [
    [forumPosts('Online'), true],
    [toggle('Disable notifications'), false],
  ] as const) {
    await control.click()
    await expect.element(shownText('Not now.')).toBeVisible()
    await button('OK').click()
    await expect.poll(() => (control.element() as HTMLInputElement).checked).toBe(isOn)
  }
  // One request for each of the two switches. If turning back counted as a change by the user,
  // there would be more.
  expect(await practiceSite.requests(saveFunction)).toHaveLength(2)
})

test('disabling all hides the switches, and leaving refreshes the cache', async () => {
  await open()
  await toggle('Disable notifications').click()
  await expect.element(shownText('Disabled').first()).toBeVisible()
  // query gives null for a missing element, where element would throw.
  expect(forumPosts('Online').query()).toBeNull()
  await expect.poll(async () => (await student())?.emailstop).toBeTruthy()
  await qx.$qxNavigation.go('site.notifications', {}, { root: true })
  // Polled because the preferences are refreshed in the background after the screen has been left.
  await expect
    .poll(async () => (await qx.$qxaNotifications.getNotificationPreferences()).disableall)
    .toBe(1)
})

test('a device is switched on; a refusal shows its warning and turns back', async () => {
  await open()
  await button(/Configure devices/).click()
  await toggle('iPad').click()
  await expect.poll(async () => (await practiceSite.state()).devices[1].isDisabled).toBe(false)

  // The site changes behind the open screen, which still lists the phone, so the next click is
  // refused.
  await practiceSite.change({ devices: { 1: null } })
  await toggle('Android phone').click()
  await expect.element(shownText('This device is no longer registered.')).toBeVisible()
  await button('OK').click()
  await expect.element(toggle('Android phone')).toBeChecked()
})

test('the device with this push token is marked as the current one', async () => {
  vi.spyOn(qx.$qxaPushNotifications, 'getPushId').mockReturnValue('push-2')
  await openSignedIn(qx, 'site.messageoutput-airnotifier-preferences')
  await expect.element(toggle('iPad (Current device)')).toBeVisible()
})

test('on a phone the sound setting is stored before the change is announced', async () => {
  qx.$qxLocalNotifications.useCentre(qx.$qxEmulatorLocalNotifications)
  // The setting is read at the moment of the event. Announced too early, it would still give the
  // default, true, and the test would fail.
  const stored = new Promise((resolve) =>
    qx.$qxEvents.on(qxCoreEventNotificationSoundChanged, () =>
      resolve(qx.$qxConfig.get(qxCoreSettingsNotificationSound, true)),
    ),
  )
  await open()
  await toggle('Play sound').click()
  expect(await stored).toBe(false)
})
