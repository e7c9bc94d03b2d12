import { describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { Chat } from './chat'
import { isShown } from './messages'
import { Room } from './room'

const poll = 'mod_chat_get_chat_latest_messages'

test.each([
  ['beep 3', false, true],
  ['beep 4', false, false],
  ['beeping?', false, true],
  ['beep 4 times', false, true],
  ['exit', true, true],
  ['other', true, false],
])('"%s" (system: %s) is shown to user 3: %s', (message, system, expected) => {
  expect(isShown({ userid: 5, timestamp: 0, message, system }, 3)).toBe(expected)
})

describe('with a site', () => {
  const app = setUpActivityTests()

  /** Enters a chat room as the user who is signed in now. `tick` runs the room's timers. */
  async function enterRoom() {
    const site = await app.qx.$qxSitesManager.getSite()
    const timers = new Set<() => unknown>()
    const after = (_: number, run: () => unknown) => (timers.add(run), () => timers.delete(run))
    const qx: Services = Object.create(app.qx, {
      $qxClock: { value: { now: Date.now, after } },
      $qxSitesManager: { value: { getSite: async () => site } },
      $qxaModChat: { get: () => new Chat(qx) },
    })
    const room = new Room(qx, 1, 2)
    await room.enter()
    const tick = () => Promise.all([...timers].map((run) => run()))
    const last = (count: number) =>
      room.messages.value.slice(-count).map((each) => `${each.userfullname}: ${each.message}`)
    return { room, timers, tick, last }
  }

  async function openRoom() {
    await app.openActivity(104)
    await button('Click here to enter the chat now').click()
  }

  test('two accounts talk, and each message arrives once', async () => {
    const maya = await enterRoom()
    await signIn(app.qx, 'teacher')
    const amara = await enterRoom()
    expect(await maya.room.send(' \n')).toBe(false)
    await maya.room.send('Two\r\nlines')
    await amara.room.beep(3)
    const talk = [
      'Amara Osei: enter',
      expect.stringMatching(/^Maya.*: Two<br>lines$/),
      'Amara Osei: beep 3',
    ]
    for (const { tick, last } of [maya, amara]) {
      await expect.poll(() => tick().then(() => last(3))).toEqual(talk)
    }
  })

  test('a failed poll logs in again and goes on where it was; offline and paused nothing is asked', async () => {
    const { room, timers, tick } = await enterRoom()
    const messages = room.messages.value
    await practiceSite.fault({
      on: poll,
      refuse: { errorcode: 'notlogged', message: 'Gone' },
      times: 1,
    })
    await tick()
    expect(await practiceSite.requests('mod_chat_login_user')).toHaveLength(2)
    expect([room.isConnected.value, room.messages.value]).toEqual([true, messages])

    app.goOffline()
    await tick()
    expect([timers.size, (await practiceSite.requests(poll)).length]).toEqual([1, 3])
    room.pause()
    expect(timers.size).toBe(0)
  })

  test('a poll that fails after the user has left does not enter the room again', async () => {
    const { room, tick } = await enterRoom()
    await practiceSite.fault({ on: poll, refuse: { errorcode: 'notlogged', message: 'Gone' } })
    const polling = tick()
    room.pause()
    await polling
    expect(await practiceSite.requests('mod_chat_login_user')).toHaveLength(1)
  })

  test('the typed text survives a failed send and a reconnect, and leaving ends the polling', async () => {
    const field = page.getByPlaceholder('Enter your message')
    await openRoom()
    await field.fill('Hello')
    const refuse = { errorcode: 'x', message: 'Closed' }
    await practiceSite.fault({ on: 'mod_chat_send_chat_message', refuse })
    await button('Send').click()
    await button('OK').click()
    await practiceSite.fault({ on: 'mod_chat_', refuse })
    await expect.element(button('Reconnect')).toBeInTheDocument()
    await practiceSite.clearFaults()
    await button('OK').click()
    await button('Reconnect').click()
    await expect.element(field).toHaveValue('Hello')
    await button('Send').click()
    await expect.element(page.getByRole('log').getByText('Hello')).toBeVisible()

    const pause = vi.spyOn(Room.prototype, 'pause')
    await app.qx.$qxNavigation.back()
    await expect.poll(() => pause).toHaveBeenCalled()
  })

  test('a message that is refused after its user has left the room comes back with the reason', async () => {
    await openRoom()
    await page.getByPlaceholder('Enter your message').fill('Hello')
    const refuse = { errorcode: 'x', message: 'Closed' }
    await practiceSite.fault({ on: 'mod_chat_send_chat_message', hold: true, refuse })
    await button('Send').click()
    await expect.poll(() => practiceSite.requests('mod_chat_send_chat_message')).toHaveLength(1)
    await app.qx.$qxNavigation.back()
    await practiceSite.clearFaults()
    await expect.element(shownText('Closed “Hello”')).toBeVisible()
    await button('OK').click()
  })

  test('typing goes on while a message is sent, and without a connection', async () => {
    const field = page.getByPlaceholder('Enter your message')
    await openRoom()
    await field.click()
    await practiceSite.fault({ on: 'mod_chat_send_chat_message', hold: true })
    await userEvent.keyboard('Hello')
    await button('Send').click()
    await userEvent.keyboard('how are ')
    await expect.element(shownText(/Sending\s*Hello/)).toBeVisible()
    await practiceSite.clearFaults()
    await expect.element(page.getByRole('log').getByText('Hello')).toBeVisible()
    app.goOffline()
    await expect.element(shownText(/^You must be online/)).toBeVisible()
    await userEvent.keyboard('you?')
    await expect.element(button('Send')).toBeDisabled()
    await expect.element(field).toHaveValue('how are you?')
    app.goOnline()
    await button('Send').click()
    await expect.element(page.getByRole('log').getByText('how are you?')).toBeVisible()
  })

  test('a message whose answer is lost goes once, and not back into the field', async () => {
    const { room, last } = await enterRoom()
    await room.send('ok')
    // The search for the next message would join the poll that this one has started, and may miss it.
    await room.poll()
    await practiceSite.fault({ on: 'mod_chat_send_chat_message', lose: true, times: 2 })
    expect(await room.send('ok')).toBe(true)
    const said = ['ok', 'ok'].map((text) => expect.stringMatching(`^Maya.*: ${text}$`))
    expect(last(3)).toEqual([expect.not.stringMatching(/ok$/), ...said])
  })

  test('a message that may have arrived is not sent again as long as the room cannot be read', async () => {
    const { room } = await enterRoom()
    await practiceSite.fault({ on: 'mod_chat_', lose: true })
    expect(await room.send('ok')).toBe(false)
    await practiceSite.clearFaults()
    for (const on of [poll, 'mod_chat_login_user']) await practiceSite.fault({ on, status: 502 })
    expect(await room.send('ok')).toBe(false)
    await practiceSite.clearFaults()
    expect(await room.send('ok')).toBe(true)
    expect(await practiceSite.requests('mod_chat_send_chat_message')).toHaveLength(1)
  })

  test('a message whose answer is lost with the connection leaves the field after a reconnect', async () => {
    const field = page.getByPlaceholder('Enter your message')
    // Without the polls, it is the sending of the message that finds the connection lost.
    vi.spyOn(app.qx.$qxClock, 'after').mockReturnValue(() => {})
    await openRoom()
    await field.fill('Hello')
    // The field is there before the room has been entered.
    await expect.element(button('Send')).toBeEnabled()
    await practiceSite.fault({ on: 'mod_chat_', lose: true })
    await button('Send').click()
    await button('OK').click()
    await expect.element(field).toHaveValue('Hello')
    await practiceSite.clearFaults()
    await button('Reconnect').click()
    await expect.element(page.getByRole('log').getByText('Hello')).toBeVisible()
    await expect.element(field).toHaveValue('')
  })

  test('"Talk" leaves in place what was typed', async () => {
    const field = page.getByPlaceholder('Enter your message')
    await openRoom()
    await field.fill('I think so')
    const users = [{ id: 5, fullname: 'Oliver O&#039;Neil' }]
    vi.spyOn(app.qx.$qxaModChat, 'getChatUsers').mockResolvedValue(users)
    await button('Current users').click()
    await button('Talk').click()
    await expect.element(field).toHaveValue("To Oliver O'Neil: I think so")
  })

  test('a failed login leads back', async () => {
    await practiceSite.fault({
      on: 'mod_chat_login_user',
      refuse: { errorcode: 'x', message: 'Closed' },
    })
    await openRoom()
    await expect.element(shownText('Closed')).toBeVisible()
    await waitForState(app.qx, 'site.mod_chat')
  })
})
