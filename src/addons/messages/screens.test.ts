/*
 * Drives the messaging screens in a real browser against a practice site, and checks both what the
 * page shows and what the site has stored. A typical test seeds messages, opens a screen through
 * the app's own navigation, acts as the signed-in user (Maya), and then waits for the outcome.
 * Nearly all waiting is done by retried assertions, because clicks return long before sending,
 * deleting or reading has finished. Conversations are refreshed by a timer that the tests fire by
 * hand, so a message written at the site appears after such a poll. Faults on the practice site
 * hold, delay or refuse requests to fix the order of events.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { setUpActivityTests } from '@/testing/activity'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { stubSystemNotifications } from '@/testing/system-notifications'
import { Conversation } from './conversation/conversation'
import {
  discussionState,
  messagesState,
  preferencesState,
  qxaMessagesPushSimulationComponent,
} from './constants'
import {
  amara,
  controlTimers,
  maya,
  oliver,
  priya,
  tomas,
  seedMessages,
  sendFunction,
  textsOnSite,
  writeAs,
} from './testing'

const app = setUpActivityTests()
const timers = controlTimers()

const field = () => page.getByRole('textbox', { name: 'New message' })
/**
 * Bubbles come in document order, oldest message first, so `at(-1)` on these lists is the newest
 * message.
 */
const bubbles = () => [...document.querySelectorAll('.qxa-message qx-format-text')]
const texts = () => bubbles().map(({ textContent }) => textContent)
const pendingMarks = () => page.getByRole('img', { name: 'Not sent yet' }).elements()
/**
 * Gives a string, or undefined while the menu has no badge, which is why the tests compare it with
 * '2' and not with 2.
 */
const menuBadge = () => document.querySelector('.qxa-messages-handler ion-badge')?.textContent
const scroller = () => document.querySelector('.scroller')!

/** Replaces the dashboard, whose loading would fail with a dialog when a test goes offline. */
async function openConversation(userId: number) {
  await app.qx.$qxNavigation.go(discussionState, { userId }, { root: true })
  // Waits for the message log, so that callers can act on the conversation as soon as this
  // resolves. The messages themselves may still be loading.
  await expect.element(page.getByRole('log')).toBeInTheDocument()
}

/**
 * Returns once the button is clicked, not once the message is sent. A caller that needs it queued,
 * shown or delivered must wait for that itself.
 */
async function write(text: string) {
  await field().fill(text)
  await button('Send').click()
}

/** Gives the messages new ids once they are read, as sites do that number read and unread ones apart. */
async function numberAnew() {
  // The order matters. The unread message has to be read first, and number 2 has to be vacated
  // before message 1 takes it, or two messages would share it. Afterwards the number that belonged
  // to "Message 2" belongs to "Message 1", so a deletion that used the old number would hit the
  // wrong message.
  await expect.poll(() => app.qx.$qxaMessages.getUnreadConversationsCount()).toBe(0)
  await practiceSite.change({ messages: { 2: { id: 51 } } })
  await practiceSite.change({ messages: { 1: { id: 2 } } })
}

const readFunction = 'core_message_get_messages'
const deleteFunction = 'core_message_delete_message'
/**
 * Reads the site's own records and not the screen, so it shows whether a deletion arrived there.
 */
const deletedTexts = async () =>
  (await practiceSite.state()).messages.filter(({ deletedBy }) => deletedBy).map(({ text }) => text)

/** A poll is skipped while the previous one runs, so this polls until its effect shows. */
function pollFor<T>(read: () => T) {
  // The comma expression fires the timer and then reads, on each retry. A read therefore usually
  // sees the effect of an earlier poll, not of the one just fired.
  return expect.poll(() => (timers.poll(), read()))
}

/**
 * Each pair is sender and recipient. Every third message, beginning with the first, is Maya's and
 * the others are Oliver's: four messages come from Maya, Oliver, Oliver, Maya. Seeded texts are
 * numbered from 1, so index 0 becomes "Message 1".
 */
const alternating = (count: number) =>
  Array.from({ length: count }, (_, at): [number, number] =>
    at % 3 ? [oliver, maya] : [maya, oliver],
  )

/**
 * The first callback runs before its frame is painted. Once the second runs, a whole frame has
 * passed, so layout and scroll corrections have taken effect before positions are measured.
 */
const twoFrames = async () => {
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
}

describe('a conversation', () => {
  test('marks messages read, lowers the counters, and shows what arrives', async () => {
    const { $qxaPushNotifications: push, $qxSite: site } = app.qx
    await practiceSite.change({ answering: { delay: null } })
    await expect.poll(menuBadge).toBe('2')
    const setBadge = vi
      .spyOn(app.qx.$qxEmulatorPushNotifications, 'setApplicationIconBadgeNumber')
      .mockResolvedValue()
    // The icon's number adds unread notifications to unread conversations. One conversation stays
    // unread after Amara's is opened, so with 3 notifications the expected number is 4.
    const notifications = Number(await app.qx.$qxaNotifications.getUnreadNotificationsCount())

    await openConversation(amara)
    const label = shownText('New messages')
    await expect.element(label).toBeVisible()
    // The label has to stand directly before the first unread message, so the element that follows
    // it is checked as well as its presence.
    expect(label.element().nextElementSibling?.textContent).toContain('It could well be')
    await expect.poll(menuBadge).toBe('1')
    await expect.poll(() => push.getSiteCounter(site.getId()!)).toBe(notifications + 1)
    await expect.poll(() => setBadge.mock.lastCall).toEqual([notifications + 1])

    // The login "teacher" is Amara's, so this text lands in the conversation that is open.
    await writeAs('teacher', maya, 'Well?')
    await pollFor(() => texts().at(-1)).toBe('Well?')
    await field().fill('a<b')
    // Enter makes a line break here and does not send. The site stores the text as HTML, with `<`
    // escaped and the break as `<br>`. On the screen the break adds nothing to `textContent`,
    // hence "a<byes" below.
    await userEvent.keyboard('{Enter}yes')
    await button('Send').click()
    await expect.poll(async () => (await textsOnSite()).at(-1)).toBe('a&lt;b<br>yes')
    await expect.poll(pendingMarks).toEqual([])
    expect(texts().slice(-2)).toEqual(['Well?', 'a<byes'])
    await expect.element(label).not.toBeInTheDocument()
    // The scroller counts from its newest end: 0 is the bottom, and older messages lie at negative
    // offsets.
    expect(scroller().scrollTop).toBe(0)

    await page.getByRole('link', { name: 'View profile' }).click()
    // Polling has to stop while the profile covers the conversation and resume on the way back, or
    // a hidden conversation would go on asking the site.
    await expect.poll(timers.isPolling).toBe(false)
    await app.qx.$qxNavigation.back()
    await expect.poll(timers.isPolling).toBe(true)
  })

  test('marks nothing read while its window is behind another', async () => {
    await expect.poll(menuBadge).toBe('2')
    const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
    onTestFinished(() => hasFocus.mockRestore())
    await openConversation(amara)
    await expect.element(shownText(/^It could well be/)).toBeInTheDocument()
    // The poll still fetches and shows the message without focus. Just the marking as read waits,
    // so the badge keeps its 2.
    await writeAs('teacher', maya, 'Are you there?')
    await pollFor(texts).toContain('Are you there?')
    expect(menuBadge()).toBe('2')
    // Both steps are needed: the mock changes what a query for focus answers, but notifies nobody,
    // and the event tells listeners to look again. The badge drops by one although two messages
    // were read, since it counts conversations.
    hasFocus.mockReturnValue(true)
    dispatchEvent(new FocusEvent('focus'))
    await expect.poll(menuBadge).toBe('1')
  })

  test('has no label when all is unread; an older site marks each message', async () => {
    await seedMessages([
      [priya, maya, true],
      [priya, maya, true],
    ])
    await practiceSite.change({
      settings: { functionsOff: ['core_message_mark_all_messages_as_read'] },
    })
    // The app keeps its own copy of the site's information, so it is refreshed after a function
    // has been turned off.
    await app.qx.$qxSitesManager.updateSiteInfo(app.qx.$qxSite.getId()!)
    await openConversation(priya)
    // Without the function that marks a whole conversation, the two unread messages take one
    // request each.
    await expect.poll(() => practiceSite.requests('mark_message_read')).toHaveLength(2)
    await expect.element(shownText('New messages')).not.toBeInTheDocument()
  })

  test('stays in place when older messages load, and when a new one arrives', async () => {
    await seedMessages(alternating(120))
    await openConversation(oliver)
    // A conversation opens with its newest 50 messages, here 71 to 120. The next page brings 21 to
    // 70.
    await expect.poll(() => texts()[0]).toBe('Message 71')
    // Offsets are negative towards older messages, so this asks for more than the full distance
    // and the browser stops at the oldest message.
    scroller().scrollTop = -scroller().scrollHeight
    await twoFrames()
    // Holds on to the element itself and not to its index. Older messages are inserted before it,
    // and its distance from the top of the window shows whether the view jumped. The tolerance of
    // 2 pixels absorbs rounding.
    const [first] = bubbles()
    const top = () => first.getBoundingClientRect().top
    const before = top()

    await button('Load previous messages').click()
    await expect.poll(() => texts()[0]).toBe('Message 21')
    await twoFrames()
    expect(Math.abs(top() - before)).toBeLessThan(2)

    await writeAs('oliver', maya, 'News')
    await pollFor(() => texts().at(-1)).toBe('News')
    await twoFrames()
    expect(Math.abs(top() - before)).toBeLessThan(2)
  })

  test('of 1,000 messages is not read again for a single one', async () => {
    await seedMessages(alternating(1000))
    await openConversation(oliver)
    // Waits for each page before asking for the next. `shown` runs from 50 to 950, which makes 19
    // clicks for the 19 pages that follow the first; the assertion after the loop waits for the
    // last of them.
    for (let shown = 50; shown < 1000; shown += 50) {
      await expect.poll(() => bubbles().length).toBe(shown)
      document.querySelector<HTMLElement>('.previous button')!.click()
    }
    await expect.poll(texts).toEqual(Array.from({ length: 1000 }, (_, at) => `Message ${at + 1}`))
    const asked = await practiceSite.requests(readFunction)
    // Averages the read requests over the 20 pages: up to 240 are accepted for all 1,000 messages.
    expect(asked.length / 20).toBeLessThanOrEqual(12)
    await twoFrames()

    const changes: MutationRecord[] = []
    const observer = new MutationObserver((records) => changes.push(...records))
    const everything = { subtree: true, childList: true, attributes: true, characterData: true }
    // Watches the whole page for added or removed nodes, attributes and text. Polls that bring
    // nothing new must leave all of it untouched, so a single record fails the test.
    observer.observe(scroller().closest('.ion-page')!, everything)
    onTestFinished(() => observer.disconnect())
    const fetches = vi.spyOn(app.qx.$qxaMessagesSync, 'waitForSync')
    const reads = vi.spyOn(app.qx.$qxaMessages, 'getDiscussion')
    // Both counts run on from the moment the spies were set and are never reset, so the limit
    // covers all steps so far. If 4 fetches had begun before, this waits for the sixth and then
    // accepts at most 12 reads of the conversation.
    const expectFewReads = async () => {
      // Two more fetches, since the second begins only when the first one's messages are on the screen.
      const before = fetches.mock.calls.length
      await pollFor(() => fetches.mock.calls.length).toBeGreaterThan(before + 1)
      expect(reads.mock.calls.length).toBeLessThanOrEqual(2 * fetches.mock.calls.length)
    }
    await expectFewReads()
    expect(changes).toEqual([])
    await write('Answer')
    await expect.poll(async () => (await textsOnSite()).at(-1)).toBe('Answer')
    await expectFewReads()
    await button('Edit').click()
    // Deletes at both ends: the newest message, then the oldest, which lies the most pages away
    // from it.
    for (const [at, text] of [
      [-1, 'Answer'],
      [0, 'Message 1'],
    ] as const) {
      await button('Delete message').nth(at).click()
      await button('Delete').click()
      await expect.poll(texts).not.toContain(text)
      await expectFewReads()
    }

    // Sends through the service and past the open screen, so the conversation has to pick the
    // message up at a poll.
    await app.qx.$qxaMessages.sendMessage(oliver, 'News')
    await pollFor(() => texts().at(-1)).toBe('News')
  })

  test('shows queued messages once, deletes one, and sends the rest at a poll', async () => {
    await seedMessages([[amara, maya]])
    await openConversation(amara)
    app.goOffline()
    for (const text of ['ok', 'oops', 'ok']) await write(text)
    await button('Edit').click()
    // One message from the site and three queued ones make four buttons. The wait is needed
    // because the index below counts on all of them: 0 is "Message 1", 1 is the first "ok", 2 is
    // "oops".
    await expect.poll(() => button('Delete message').elements()).toHaveLength(4)
    await button('Delete message').nth(2).click()
    await button('Delete').click()
    // The two equal texts must both survive: messages that read alike are still separate entries
    // in the queue.
    await pollFor(texts).toEqual(['Message 1', 'ok', 'ok'])
    expect(pendingMarks()).toHaveLength(2)

    // Changing the property fires no `online` event, so nothing but the polls below prompts the
    // sending.
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(true)
    // The fault strikes one sending. The exact list expected from the site then proves that the
    // retry neither drops a message nor delivers one twice.
    await practiceSite.fault({ on: sendFunction, lose: true, times: 1 })
    await pollFor(pendingMarks).toEqual([])
    expect(await textsOnSite()).toEqual(['Message 1', 'ok', 'ok'])
    await expect.poll(texts).toEqual(['Message 1', 'ok', 'ok'])
  })

  test('shows what was sent and deleted although the site cannot be asked again', async () => {
    await seedMessages([
      [amara, maya],
      [amara, maya],
    ])
    await openConversation(amara)
    await practiceSite.fault({ on: sendFunction, delay: 500 })
    await write('Hello')
    // The read fault may be set only once the message is on its way. The delay of 500 keeps the
    // request open long enough for that, so the sending succeeds while the reads after it fail.
    await expect.poll(() => practiceSite.requests(sendFunction)).toHaveLength(1)
    await practiceSite.fault({ on: readFunction, status: 503 })
    await expect.poll(pendingMarks).toEqual([])
    await button('Edit').click()
    await button('Delete message').first().click()
    await button('Delete').click()
    await expect.poll(deletedTexts).toEqual(['Message 1'])
    const asked = async () => (await practiceSite.requests(readFunction)).length
    const before = await asked()
    // Waits for more than eight further read requests, so that failed polls have had their chance
    // to bring back the deleted message or drop the sent one.
    await pollFor(asked).toBeGreaterThan(before + 8)
    expect(texts()).toEqual(['Message 2', 'Hello'])
  })

  test('deletes the chosen message although a poll has moved it', async () => {
    await seedMessages(alternating(50))
    await openConversation(oliver)
    await button('Edit').click()
    // The question is open for message 50 when "News" arrives and becomes the last one. A deletion
    // that went by position would now take "News", so the number is checked at the site, too.
    await button('Delete message').last().click()
    await writeAs('oliver', maya, 'News')
    await pollFor(() => texts().at(-1)).toBe('News')
    await button('Delete').click()
    await expect.poll(() => texts().slice(-2)).toEqual(['Message 49', 'News'])
    const { messages } = await practiceSite.state()
    expect(messages.filter(({ deletedBy }) => deletedBy).map(({ id }) => id)).toEqual([50])
  })

  test('deletes the chosen message although the site has numbered it anew', async () => {
    await seedMessages([
      [oliver, maya],
      [oliver, maya, true],
    ])
    await openConversation(oliver)
    // The screen was filled under the old numbers. Message 2 is now 51, and its former number
    // leads to message 1.
    await numberAnew()
    await button('Edit').click()
    await button('Delete message').last().click()
    await button('Delete').click()
    await expect.poll(texts).toEqual(['Message 1'])
    expect(await deletedTexts()).toEqual(['Message 2'])
  })

  test('deletes no other message when it cannot ask for the new number', async () => {
    await seedMessages([
      [oliver, maya],
      [oliver, maya, true],
    ])
    await openConversation(oliver)
    await numberAnew()
    // The held sending keeps the conversation busy while the deletion is confirmed.
    await practiceSite.fault({ on: sendFunction, hold: true })
    await write('Hello')
    await button('Edit').click()
    await button('Delete message').last().click()
    await button('Delete').click()
    // Waiting for the request gives the next check its meaning: before it, an empty list of
    // deletions would prove nothing. The attempt does reach the site, deletes neither message, and
    // ends in a dialog.
    await expect.poll(() => practiceSite.requests(deleteFunction)).toHaveLength(1)
    expect(await deletedTexts()).toEqual([])
    await button('OK').click()
  })

  test('deletes a message although the conversation cannot be read', async () => {
    await seedMessages(alternating(60))
    await openConversation(oliver)
    await button('Load previous messages').click()
    await expect.poll(() => bubbles().length).toBe(60)
    // Set after both pages are on the screen, so the deletion has to manage with what was already
    // loaded.
    await practiceSite.fault({ on: readFunction, status: 503 })
    await button('Edit').click()
    await button('Delete message').last().click()
    await button('Delete').click()
    await expect.poll(deletedTexts).toEqual(['Message 60'])
  })

  test('deletes a message for the user who has asked for it', async () => {
    await seedMessages([[amara, maya]])
    await openConversation(amara)
    await button('Edit').click()
    await button('Delete message').click()
    // With reads held, the account changes while the deletion may still be waiting for one. It
    // must finish in Maya's name and not in that of the user who is signed in by then.
    await practiceSite.fault({ on: readFunction, hold: true })
    await button('Delete').click()
    await signIn(app.qx, 'teacher')
    await practiceSite.clearFaults()
    await expect
      .poll(async () => (await practiceSite.state()).messages[0].deletedBy)
      .toEqual([maya])
  })

  test('reports refusals, and hands a refused text back', async () => {
    // Saving merely queues the text. The run that follows has no screen waiting for this message,
    // so the refusal is stored as a warning, which the conversation shows when it opens.
    await app.qx.$qxaMessagesOffline.saveMessage(tomas, 'Queued')
    await app.qx.$qxaMessagesSync.syncAllDiscussions()
    await app.qx.$qxNavigation.go(discussionState, { userId: tomas })
    await expect.element(shownText(/^Couldn't send message\(s\) to user Tomás/)).toBeVisible()
    await button('OK').click()

    // This time the conversation itself waits for the result. `MessagesSync` then rejects with the
    // site's text and stores no warning, and the message returns to the field without leaving a
    // bubble.
    await write('Hello')
    await expect.element(shownText(/^This user has blocked you/)).toBeVisible()
    await button('OK').click()
    await expect.element(field()).toHaveValue('Hello')
    expect(texts()).toEqual([])
  })

  test('shows a text that was refused after its conversation was left', async () => {
    await openConversation(tomas)
    await practiceSite.fault({ on: sendFunction, hold: true })
    await write('Hello')
    // Leaving while the request is held takes the field away, so the dialog has to quote the text,
    // or it would be lost.
    await app.qx.$qxNavigation.go(messagesState, {}, { root: true })
    await practiceSite.clearFaults()
    await expect.element(shownText(/^This user has blocked you.*“Hello”$/)).toBeVisible()
    await button('OK').click()
  })

  test('keeps a refused text apart from the next one, and asks before either is lost', async () => {
    // `dispatchEvent` returns false when a listener has prevented the event, which is how a page
    // asks before it closes. The event must be cancelable, or the result would be true whatever
    // the listeners do.
    const closesAtOnce = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
    await openConversation(tomas)
    expect(closesAtOnce()).toBe(true)
    await practiceSite.fault({ on: sendFunction, hold: true })
    await write('Hello')
    // Types into the field that still has the focus, while "Hello" is under way. The refused text
    // must not overwrite these words.
    await userEvent.keyboard('And then')
    await practiceSite.clearFaults()
    await expect.element(shownText(/^This user has blocked you/)).toBeVisible()
    await button('OK').click()
    await expect.element(field()).toHaveValue('And then')
    // Editing swaps the two: the refused text moves into the field, and the words that were there
    // are set aside until they are discarded.
    await button('Edit').click()
    await expect.element(field()).toHaveValue('Hello')
    await expect.element(shownText('And then')).toBeVisible()
    await button('Discard').click()
    await expect.element(shownText('And then')).not.toBeInTheDocument()
    // "Hello" is still unsent in the field, so closing has to ask. Emptying the field removes the
    // reason.
    expect(closesAtOnce()).toBe(false)
    await field().fill('')
    await expect.poll(closesAtOnce).toBe(true)
  })

  test('keeps its field in view when a toast tells of a picture that was pasted there', async () => {
    await openConversation(oliver)
    await field().click()
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['x'], 'pond.png'))
    const input = field().element()
    // The event is built by hand so that it can carry a file. It has to bubble to reach listeners
    // above the input.
    input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
    await expect.element(shownText(/Pictures can/)).toBeVisible()
    const toast = document.querySelector('.qx-toast')!
    // Window coordinates grow downwards, so the toast covers the field while its lower edge is
    // below the field's upper one. With the edge at 560 and the field starting at 600 it does not.
    const isCovered = () => toast.getBoundingClientRect().bottom > input.getBoundingClientRect().top
    await expect.poll(isCovered).toBe(false)
  })
})

test('the list reports a refused first message, whose conversation has no row', async () => {
  // The refusal happens before any screen is open, so the stored warning is all the list has to go
  // by: no message of Tomás's conversation ever reached the site.
  await app.qx.$qxaMessagesOffline.saveMessage(tomas, 'Queued')
  await app.qx.$qxaMessagesSync.syncAllDiscussions()
  await app.qx.$qxNavigation.go(messagesState)
  await expect.element(shownText(/^Couldn't send message\(s\) to user Tomás/)).toBeVisible()
  await button('OK').click()
})

test('a refused first message leaves the open list', async () => {
  // Reads the list while the site can be reached, so that it is known on the device when the app
  // goes offline.
  await app.qx.$qxaMessages.getDiscussions()
  app.goOffline()
  // Offline, the message stays in the queue without an attempt, and the list shows it as a row.
  // The refusal then has to remove that row as well as report it.
  await app.qx.$qxaMessages.sendMessage(tomas, 'Queued')
  await app.qx.$qxNavigation.go(messagesState)
  await expect.element(shownText('Queued')).toBeVisible()
  app.goOnline()
  await app.qx.$qxaMessagesSync.syncAllDiscussions()
  await expect.element(shownText(/^Couldn't send message\(s\) to user Tomás/)).toBeVisible()
  await button('OK').click()
  await expect.element(shownText('Queued')).not.toBeInTheDocument()
})

test('after a start the list has the new message that the menu counts', async () => {
  // Stores a list that is older than the message below. Shown from that copy alone, it would lack
  // what the menu already counts.
  await app.qx.$qxaMessages.getDiscussions()
  await writeAs('priya', maya, 'Rowing tonight?')
  await app.restart()
  await expect.poll(menuBadge).toBe('2')
  await app.qx.$qxNavigation.go(messagesState)
  await expect.element(shownText('Rowing tonight?')).toBeVisible()
})

test('each opening of the list shows at once what is known, and then what has come since', async () => {
  const open = (state: string) => app.qx.$qxNavigation.go(state, {}, { root: true })
  await open(messagesState)
  await expect.element(shownText('Amara Osei')).toBeVisible()
  await open(preferencesState)
  await writeAs('priya', maya, 'Rowing tonight?')
  // Held reads separate the two stages: what appears now can come from the device alone, and the
  // new message can follow only when the fault is cleared.
  await practiceSite.fault({ on: readFunction, hold: true })
  await open(messagesState)
  await expect.element(shownText('Amara Osei')).toBeVisible()
  await practiceSite.clearFaults()
  await expect.element(shownText('Rowing tonight?')).toBeVisible()
  await expect.poll(menuBadge).toBe('2')
})

test('beside the list opens the newest conversation, not the newest that the device knows', async () => {
  await seedMessages([[amara, maya]])
  await app.qx.$qxaMessages.getDiscussions()
  await writeAs('priya', maya, 'Rowing tonight?')
  await practiceSite.fault({ on: readFunction, hold: true })
  // At this width the list has a conversation beside it, which is opened without a click.
  await page.viewport(1200, 800)
  await app.qx.$qxNavigation.go(messagesState)
  await expect.element(shownText('Amara Osei')).toBeVisible()
  // Until now the device knows Amara's conversation as the newest. Had that one been opened,
  // "Message 1" would be shown in place of Priya's text.
  await practiceSite.clearFaults()
  await expect.poll(texts).toEqual(['Rowing tonight?'])
})

test('beside the list, the newest conversation waits for no pictures', async () => {
  const { $qxUser: users } = app.qx
  // Taken before the spy is set. Looked up later, the method would be the mock, which would call
  // itself.
  const find = users.getSummaries.bind(users)
  const wanted = Promise.withResolvers<void>()
  vi.spyOn(users, 'getSummaries').mockImplementation(async (...query) => {
    await wanted.promise
    return find(...query)
  })
  await page.viewport(1200, 800)
  await app.qx.$qxNavigation.go(messagesState)
  await expect.poll(texts).not.toEqual([])
  expect(document.querySelector('ion-item img')).toBeNull()
  wanted.resolve()
  await expect.poll(() => document.querySelector('ion-item img')).not.toBeNull()
})

test('the list has the other conversations, too, after many messages with one friend', async () => {
  // Puts Amara in Oliver's place in each pair, which leaves Oliver with the single oldest message
  // beneath 300 newer ones. Mapping a pair yields a plain array of numbers, hence the cast.
  const chatter = alternating(300).map((pair) => pair.map((id) => (id === maya ? id : amara)))
  await seedMessages([[oliver, maya], ...(chatter as [number, number][])])
  await app.qx.$qxNavigation.go(messagesState)
  await expect.element(shownText('Amara Osei')).toBeVisible()
  await expect.element(shownText('Oliver Grant')).toBeVisible()
})

test('a conversation that was left reports no failed load', async () => {
  const showError = vi.spyOn(app.qx.$qxUtil, 'showErrorModalDefault')
  await practiceSite.fault({ on: readFunction, status: 503 })
  const { $qxaMessages: messages } = app.qx
  const read = messages.getDiscussion.bind(messages)
  const left = Promise.withResolvers<void>()
  // Keeps the load from starting until the conversation has been left, so that its failure is
  // certain to come afterwards.
  vi.spyOn(messages, 'getDiscussion').mockImplementation(async (...query) => {
    await left.promise
    return read(...query)
  })
  // Spies on the prototype because the instance is created during the navigation. The result is
  // needed below, where waiting for it ensures that the failed load has been dealt with before the
  // check for a dialog.
  const opening = vi.spyOn(Conversation.prototype, 'open')
  await app.qx.$qxNavigation.go(discussionState, { userId: amara })
  await expect.poll(() => opening.mock.results).toHaveLength(1)
  await app.qx.$qxNavigation.back()
  left.resolve()
  await opening.mock.results[0].value
  expect(showError).not.toHaveBeenCalled()
})

test('a user is found, added, removed and blocked, and the contacts follow', async () => {
  // Asks the site and not the screen. Undefined means that Maya has no relation to Tomás.
  const relation = async () =>
    (await practiceSite.state()).relations.find(
      (one) => one.userid === maya && one.otherid === tomas,
    )?.kind
  await app.qx.$qxNavigation.go(messagesState)
  await page.getByRole('tab', { name: 'Contacts' }).click()
  await page.getByPlaceholder('Contact name').fill('Rivera')
  await userEvent.keyboard('{Enter}')
  await shownText('Tomás Rivera').click()
  await page.getByRole('link', { name: 'View profile' }).click()
  // Looks inside the dialog, since its button has the same name as the one on the page that opened
  // it.
  const confirm = (name: string) =>
    page.getByRole('alertdialog').getByRole('button', { name }).click()

  await button('Add contact').click()
  await expect.poll(relation).toBe('contact')
  await button('Remove contact').click()
  await confirm('Remove contact')
  await expect.poll(relation).toBeUndefined()
  // Made a contact again so that the block applies to one. Afterwards "Add contact" is offered as
  // well as "Unblock contact".
  await button('Add contact').click()
  await expect.element(button('Remove contact')).toBeVisible()
  await button('Block contact').click()
  await confirm('Block contact')
  await expect.element(button('Unblock contact')).toBeVisible()
  await expect.element(button('Add contact')).toBeVisible()

  // Two steps lead from the profile through the conversation to the contacts. The search has to be
  // cleared before the groups are shown again.
  await app.qx.$qxNavigation.back()
  await app.qx.$qxNavigation.back()
  await button('Clear search').click()
  await expect.element(page.getByRole('heading', { name: 'Blocked 1' })).toBeVisible()
})

test('"Block contact" unblocks nobody who was blocked on another device meanwhile', async () => {
  await app.qx.$qxNavigation.go('site.qx_user-profile', { userid: tomas })
  await expect.element(button('Block contact')).toBeVisible()
  // Writes to the site directly, so the open profile goes on offering "Block contact". The click
  // must do what the button says, even when fresh data show the user as blocked already.
  await app.qx.$qxSite.write('core_message_block_contacts', { userids: [tomas] })
  await app.qx.$qxaMessages.invalidateAllContactsCache(maya)
  await button('Block contact').click()
  await expect.element(button('Unblock contact')).toBeVisible()
  expect(await practiceSite.requests('core_message_unblock_contacts')).toEqual([])
})

test('preferences are saved, and turn back without another save when that fails', async () => {
  const saveFunction = 'core_user_update_user_preferences'
  const key = 'message_provider_kelvra_instantmessage_loggedoff'
  const saved = async () =>
    (await practiceSite.state()).users.find(({ id }) => id === maya)?.preferences
  const offline = (name: string) =>
    page.getByRole('group', { name }).getByRole('switch', { name: 'Offline' })
  const block = page.getByRole('switch', { name: /^Prevent non-contacts/ })
  await app.qx.$qxNavigation.go(preferencesState)
  await expect.element(offline('Web')).toBeDisabled()
  await offline('Mobile').click()
  await block.click()
  await expect
    .poll(saved)
    .toEqual({ [key]: 'popup,email,airnotifier', message_blocknoncontacts: '1' })

  await practiceSite.fault({ on: saveFunction, refuse: { errorcode: 'no', message: 'Not now' } })
  // Both switches are on at this point. Each click turns one off, the site refuses, and the switch
  // has to return to on.
  for (const control of [offline('Email'), block]) {
    await control.click()
    await button('OK').click()
    await expect.element(control).toBeChecked()
  }
  // Two saves that succeeded and two that were refused. A switch that saved again while turning
  // back would add a fifth.
  expect(await practiceSite.requests(saveFunction)).toHaveLength(4)

  // Leaving the screen refreshes the cached preferences at once.
  await app.qx.$qxNavigation.back()
  await expect
    .poll(async () => (await app.qx.$qxaMessages.getMessagePreferences()).blocknoncontacts)
    .toBe(true)
})

test("a message for another account raises a notification that opens that account's list", async () => {
  const { $qxEmulatorHelper: helper, $qxLocalNotifications: notifications } = app.qx
  const shown = stubSystemNotifications()
  await seedMessages([[oliver, maya, true]])
  // Noted before the logout, as the current site is another one afterwards.
  const mayaSite = app.qx.$qxSite.getId()!
  await app.qx.$qxaMessages.invalidateDiscussionsCache()
  await app.qx.$qxaMessages.getDiscussions()
  await app.qx.$qxSitesManager.logout()
  await signIn(app.qx, 'teacher')
  await app.qx.$qxLoginHelper.goToSiteInitialPage()
  vi.spyOn(app.qx.$qxApp, 'isDesktop').mockReturnValue(true)
  notifications.useCentre(app.qx.$qxEmulatorLocalNotifications)
  const task = app.qx.$qxaMessagesHandlers.sideMenuNav()

  // The first check only notes the newest message; later ones raise a notification for newer messages.
  task.execute()
  // The first check must be finished before Priya writes, or her message could be taken for the
  // newest known one and raise no notification.
  await expect
    .poll(() => helper.getLastReceivedNotification(qxaMessagesPushSimulationComponent, mayaSite))
    .toMatchObject({ id: 1 })
  await writeAs('priya', maya, 'Rowing<br>tonight?')
  task.execute()
  // The body is plain text, in which the line break has become a space.
  await expect.poll(() => shown).toMatchObject([{ title: 'Priya Nair', body: 'Rowing tonight?' }])

  // The click has to change the account as well as the screen, since the teacher is signed in when
  // it happens.
  shown[0].onclick()
  await waitForState(app.qx, messagesState)
  expect(app.qx.$qxSite.getId()).toBe(mayaSite)
  await expect.element(shownText('Rowing tonight?')).toBeVisible()
  await notifications.cancelAll()
})
