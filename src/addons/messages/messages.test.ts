/*
 * Tests messaging against a practice site: first reading and links, then the queue of unsent
 * messages. Most queue tests follow one path: messages are queued offline or a fault is set, a
 * synchronisation runs, and then the texts on the site are compared with what is still queued.
 * Both sides matter, since a message may be neither lost nor sent twice. Maya is the signed-in
 * user, and each test begins with an empty message list.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { Clock } from '@/core/background/clock'
import { setUpActivityTests } from '@/testing/activity'
import { bootForTest } from '@/testing/boot'
import { fillDisk } from '@/testing/full-disk'
import { practiceSite } from '@/testing/practice-site'
import { qxaMessagesAutomSyncedEvent, qxaMessagesOfflineMessagesStore } from './constants'
import { toRows } from './conversation/rows'
import { qxaMessagesFormat } from './format'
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
controlTimers()
beforeEach(() => seedMessages([]))

/**
 * Gives `count` equal entries for `seedMessages`: sender, recipient and whether the message is
 * unread.
 */
const repeat = (count: number, from: number, to: number, unread = false) =>
  Array.from({ length: count }, (): [number, number, boolean] => [from, to, unread])

const queued = () => app.qx.$qxaMessagesOffline.getAllMessages()

/** Comes online without the event that starts a synchronisation. */
const reconnect = () => vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(true)

/**
 * Leaves the app offline. A test goes on with `reconnect` to start the synchronisation itself, or
 * with `app.goOnline` to have the event start it.
 */
async function queue(to: number, ...texts: string[]) {
  app.goOffline()
  await Promise.all(texts.map((text) => app.qx.$qxaMessages.sendMessage(to, text)))
}

async function switchOff(...functionsOff: string[]) {
  await practiceSite.change({ settings: { functionsOff } })
  // The app goes by the site info it has stored, so the change shows only after an update.
  await app.qx.$qxSitesManager.updateSiteInfo(app.qx.$qxSite.getId()!)
}

test('a text that was formatted for email is tidied', () => {
  // Six hyphens go and three stay, as a rule has at least four. The double break becomes one, in
  // capitals too, and so does the Windows line end.
  expect(qxaMessagesFormat('a------b---c<BR /><BR />d\r\ne')).toBe('ab---c<br>d<br>e')
})

test('other windows hear of a message that was sent in this one', async () => {
  const onSynced = vi.fn()
  // A second instance of the app stands for the other window, so the event has to cross from one
  // to the other.
  bootForTest().$qxEvents.on(qxaMessagesAutomSyncedEvent, onSynced)
  await app.qx.$qxaMessages.sendMessage(amara, 'Hello')
  await expect.poll(() => onSynced.mock.calls).toMatchObject([[{ userid: amara }]])
})

describe('reading', () => {
  test.each([
    { received: 30, sent: 30, canLoadMore: true, oldest: 'Message 11' },
    { received: 50, sent: 0, canLoadMore: true, oldest: 'Message 1' },
    { received: 25, sent: 25, canLoadMore: false, oldest: 'Message 1' },
  ])('the first page of $received received and $sent sent', async (expected) => {
    // Of 30 and 30 messages the newest 50 are shown, which makes number 11 the oldest. With 50
    // from one side there may be more, although there are none; 25 from each side leave no such
    // doubt.
    await seedMessages([
      ...repeat(expected.received, amara, maya),
      ...repeat(expected.sent, maya, amara),
    ])
    const { messages, canLoadMore } = await app.qx.$qxaMessages.getDiscussion(amara)
    expect(messages).toHaveLength(50)
    expect(toRows(messages, maya)[0].text).toBe(expected.oldest)
    expect(canLoadMore).toBe(expected.canLoadMore)
  })

  test('the list marks unread partners, prefers queued messages and names everybody', async () => {
    // The message to Oliver is unread by him, not by Maya, so it must not mark his entry.
    await seedMessages([[maya, oliver, true], ...repeat(10, amara, maya, true)])
    await queue(priya, 'Waiting')
    await queue(amara, 'Also waiting')
    reconnect()
    const list = await app.qx.$qxaMessages.getDiscussions()
    expect(list[amara]).toMatchObject({ unread: true, message: { message: 'Also waiting' } })
    expect(list[oliver].unread).toBeUndefined()
    expect(list[priya]).toMatchObject({ fullname: 'Priya Nair', message: { pending: true } })
    // The names that are lacking are fetched together, in one request.
    expect(await practiceSite.requests('core_user_get_users_by_field')).toHaveLength(1)
  })

  test('without a count function the senders are counted, up to a bound', async () => {
    await switchOff('core_message_get_unread_conversations_count')
    // 51 messages from one sender are one conversation. The 60 senders below go beyond the bound,
    // hence `51+` and not a number.
    await seedMessages(repeat(51, amara, maya, true))
    expect(await app.qx.$qxaMessages.getUnreadConversationsCount()).toBe(1)
    await seedMessages(Array.from({ length: 60 }, (_, index) => [101 + index, maya, true]))
    expect(await app.qx.$qxaMessages.getUnreadConversationsCount()).toBe('51+')
  })

  test('the menu trusts the report of the site; a clicked notification asks again', async () => {
    await practiceSite.change({ settings: { advancedfeatures: { messaging: false } } })
    expect(await app.qx.$qxaMessages.isPluginEnabled()).toBe(true)
    await expect(app.qx.$qxaMessages.isMessagingEnabledForSite()).rejects.toThrow('disabled')
  })

  // Maya has the id 3. So `user1=4` is the conversation of somebody else, and `user1=3` alone does
  // not say with whom.
  test.each([
    ['', 'site.messages', undefined],
    ['?id=5', 'site.messages-discussion', 5],
    ['?user1=3&user2=6', 'site.messages-discussion', 6],
    ['?user1=4&user2=6', undefined, undefined],
    ['?user1=3', undefined, undefined],
  ])('the link "message/index.php%s" opens %s', async (query, state, userId) => {
    const { $qxContentLinksDelegate: links, $qxNavigation: navigation } = app.qx
    const actions = await links.getActionsFor(`${practiceSite.url}/message/index.php${query}`)
    expect(actions).toHaveLength(state ? 1 : 0)
    if (!state) return
    await actions[0].action(app.qx.$qxSite.getId())
    await expect.poll(() => navigation.current?.name).toBe(state)
    expect(navigation.current?.params.userId).toBe(userId)
  })
})

describe('the queue', () => {
  test('survives a restart, and is sent in order on coming online', async () => {
    await queue(amara, 'ok', 'ok', 'and then', 'bye')
    // The restart comes before going online, so what is sent can only come from the stored queue.
    // The two equal texts must both arrive.
    await app.restart()
    app.goOnline()
    await expect.poll(queued).toEqual([])
    expect(await textsOnSite()).toEqual(['ok', 'ok', 'and then', 'bye'])
  })

  test('a broken connection keeps all, and the next new message takes the older ones along', async () => {
    await queue(amara, 'first')
    reconnect()
    // Without `times` the fault lasts until `clearFaults`, so the older message fails as well.
    await practiceSite.fault({ on: sendFunction, status: 503 })
    expect(await app.qx.$qxaMessages.sendMessage(amara, 'second')).toMatchObject({ sent: false })
    // Both are 0, also for the message that was queued offline: by now an attempt was made with a
    // connection.
    expect((await queued()).map(({ deviceoffline }) => deviceoffline)).toEqual([0, 0])
    await practiceSite.clearFaults()
    expect(await app.qx.$qxaMessages.sendMessage(amara, 'third')).toEqual({ sent: true })
    expect(await textsOnSite()).toEqual(['first', 'second', 'third'])
  })

  test('quick messages need one look at the site', async () => {
    const texts = ['ok', 'ok', 'bye']
    await Promise.all(texts.map((text) => app.qx.$qxaMessages.sendMessage(amara, text)))
    expect(await textsOnSite()).toEqual(texts)
    // One look consists of two requests, for the unread and the read messages. The later messages
    // build on its result and on what was sent since.
    expect(await practiceSite.requests('core_message_get_messages')).toHaveLength(2)
  })

  test('holds messages while they are being sent, in case the application is quit', async () => {
    const { $qxaMessages: messages, $qxaMessagesSync: sync } = app.qx
    const send = messages.sendMessageOnline.bind(messages)
    // Holds back each request until it is resolved, so the queue can be examined in the middle of
    // sending.
    const network = Promise.withResolvers<void>()
    const request = vi
      .spyOn(messages, 'sendMessageOnline')
      .mockImplementation((...message) => network.promise.then(() => send(...message)))
    // Lets the requests go even if an expectation fails first; resolving a second time does
    // nothing.
    onTestFinished(() => network.resolve())
    const results = ['one', 'two'].map((text) => messages.sendMessage(amara, text))
    await expect.poll(() => request).toHaveBeenCalled()
    await expect
      .poll(queued)
      .toMatchObject([{ smallmessage: 'one', mark: { copies: 0 } }, { smallmessage: 'two' }])

    // This run starts while the first message is still under way, and must not send either of them
    // again.
    const run = sync.syncDiscussion(amara)
    network.resolve()
    expect(await Promise.all(results)).toEqual([{ sent: true }, { sent: true }])
    await run
    expect(await textsOnSite()).toEqual(['one', 'two'])
    expect(await queued()).toEqual([])
  })

  test('on a site without emoji, one alone holds up nothing, and a lost answer doubles nothing', async () => {
    const { $qxaMessages: messages, $qxaMessagesSync: sync } = app.qx
    await messages.sendMessage(amara, 'ok')
    await practiceSite.change({ settings: { refusesEmoji: true } })
    expect(await messages.sendMessage(amara, 'ok 👍')).toMatchObject({ sent: false })
    // The site takes the message but the answer is lost. The next run has to recognise it by the
    // text as it was sent, without the emoji.
    await practiceSite.fault({ on: sendFunction, lose: true, times: 1 })
    await expect(sync.syncDiscussion(amara)).rejects.toBeTruthy()
    await queue(amara, '😀', 'bye')
    reconnect()
    expect(await sync.syncDiscussion(amara)).toHaveLength(1)
    // Taking out the emoji can leave a space at the end, hence the trim.
    expect((await textsOnSite()).map((text) => text.trim())).toEqual(['ok', 'ok', 'bye'])
    expect(await queued()).toMatchObject([{ smallmessage: '😀' }])
    const { $qxSite: site, $qxSyncWarnings: warnings } = app.qx
    const siteId = site.getId() ?? ''
    // Marks the first warning as seen, so that a second one for the same waiting emoji would show
    // up below.
    await warnings.markSeen(await warnings.claim(siteId))
    await sync.syncDiscussion(amara)
    expect(await warnings.hasUnseen(siteId)).toBe(false)

    // Nothing would be left of this text, so the sender hears of it at once and it does not join
    // the queue.
    await expect(messages.sendMessage(amara, '🎉')).rejects.toEqual(expect.any(String))
    expect(await queued()).toHaveLength(1)
  })

  test('keeps neither a message nor a warning after a direct refusal', async () => {
    await expect(app.qx.$qxaMessages.sendMessage(tomas, 'hi')).rejects.toThrow('blocked')
    expect(await queued()).toEqual([])
    expect(await app.qx.$qxaMessagesSync.getSyncWarnings(tomas)).toEqual([])
  })

  test('sends a message for which the disk has no room', async () => {
    const { $qxaMessages: messages, $qxaMessagesOffline: offline } = app.qx
    const isFull = new DOMException('The disk is full.', 'QuotaExceededError')
    // Nothing can be stored, so the message has to go out without a place in the queue, and a
    // refusal must still reach the caller.
    vi.spyOn(offline.store, 'put').mockRejectedValue(isFull)
    expect(await messages.sendMessage(amara, 'hi')).toEqual({ sent: true })
    expect(await textsOnSite()).toEqual(['hi'])
    await expect(messages.sendMessage(tomas, 'hi')).rejects.toThrow('blocked')
  })

  test('a queued message whose answer is lost is not repeated on a full disk', async () => {
    const { $qxaMessagesOffline: offline, $qxaMessagesSync: sync } = app.qx
    // Saved while there is still room; the run afterwards has to manage on the full disk.
    await offline.saveMessage(amara, 'hi')
    fillDisk(qxaMessagesOfflineMessagesStore)
    await practiceSite.fault({ on: sendFunction, lose: true, times: 1 })
    await expect(sync.syncDiscussion(amara)).rejects.toBeDefined()
    await sync.syncDiscussion(amara)
    expect(await textsOnSite()).toEqual(['hi'])
    expect(await offline.getAllMessages()).toEqual([])
  })

  test('messages leave a second after one another, also those of two runs', async () => {
    const pauses: (() => void)[] = []
    // Catches the pauses of one second, to be ended by hand. Other timers never fire here.
    vi.spyOn(Clock.prototype, 'after').mockImplementation((ms, end) => {
      if (ms === 1000) pauses.push(end)
      return () => {}
    })
    const { $qxaMessages: messages } = app.qx
    await messages.sendMessage(amara, 'one')
    const second = messages.sendMessage(amara, 'two')
    await expect.poll(queued).toHaveLength(1)
    // One pause is running and the second message is still held back, although it is already in
    // the queue.
    expect([pauses.length, await textsOnSite()]).toEqual([1, ['one']])
    pauses[0]()
    await second
    expect(await textsOnSite()).toEqual(['one', 'two'])
  })

  test('a message of a closed account is sent under the name that its function has by now', async () => {
    await switchOff(sendFunction)
    await queue(amara, 'Hello')
    await app.qx.$qxSitesManager.logout()
    // The site info is not updated this time, so the app still has the state without the function
    // and must find out by itself.
    await practiceSite.change({ settings: { functionsOff: [] } })
    reconnect()
    await bootForTest().$qxaMessagesSync.syncAllDiscussions()
    expect(await textsOnSite()).toEqual(['Hello'])
  })

  test("a gateway's page is no receipt", async () => {
    // The status says success, but the body is not the answer of the function, so the message
    // counts as unsent.
    await practiceSite.fault({ on: sendFunction, status: 200, body: { status: 'busy' } })
    expect(await app.qx.$qxaMessages.sendMessage(amara, 'hi')).toMatchObject({ sent: false })
  })

  test('refused messages leave with a warning, which has their text and waits for its reader', async () => {
    await queue(tomas, 'one', 'two')
    reconnect()
    await app.qx.$qxaMessagesSync.syncAllDiscussions()
    expect(await queued()).toEqual([])
    // There is one warning for each message, in the order of the queue, and each ends with the
    // text that was not sent.
    expect(await app.qx.$qxaMessagesSync.getSyncWarnings(tomas)).toEqual([
      expect.stringMatching(/^Couldn't send message\(s\) to user Tomás Rivera\. .*blocked.*“one”$/),
      expect.stringMatching(/“two”$/),
    ])
  })

  test.each([
    { fault: {}, onSite: ['first', 'third'], left: [] },
    { fault: { status: 503 }, onSite: [], left: ['first', 'third'] },
  ])('a message deleted during a run stays deleted: $fault', async ({ fault, onSite, left }) => {
    await queue(amara, 'first', 'second', 'third')
    reconnect()
    const { $qxaMessages: messages, $qxaMessagesOffline: offline } = app.qx
    const second = (await queued()).find(({ smallmessage }) => smallmessage === 'second')!
    const send = messages.sendMessageOnline.bind(messages)
    // Deletes the second message while the first is being sent, when the run is already under way.
    // Each message therefore has to be looked up again just before its turn.
    vi.spyOn(messages, 'sendMessageOnline').mockImplementationOnce(async (...message) => {
      await offline.deleteMessage(amara, 'second', second.timecreated)
      return send(...message)
    })
    await practiceSite.fault({ on: sendFunction, times: 1, ...fault })
    // With status 503 the run rejects and stops at the first message, which is why the third stays
    // queued too.
    await app.qx.$qxaMessagesSync.syncDiscussion(amara).catch(() => {})
    expect(await textsOnSite()).toEqual(onSite)
    expect((await queued()).map(({ smallmessage }) => smallmessage)).toEqual(left)
  })

  test.each([
    { name: 'its answer was lost', fault: { lose: true } },
    { name: 'it never arrived', fault: { status: 503 } },
  ])('a repeated "ok" arrives once more when $name', async ({ fault }) => {
    const { $qxaMessages: messages, $qxaMessagesSync: sync } = app.qx
    // One "ok" is there before, so the mark of the next counts 1 copy. After a lost answer the
    // site has 2, which is more, and nothing is sent. If it never arrived there is still 1, and it
    // is sent again.
    await messages.sendMessage(amara, 'ok')
    await practiceSite.fault({ on: sendFunction, times: 1, ...fault })
    expect(await messages.sendMessage(amara, 'ok')).toMatchObject({ sent: false })
    await sync.syncDiscussion(amara)
    expect(await textsOnSite()).toEqual(['ok', 'ok'])

    // The same with a message behind it: "bye" must wait until it is settled whether the "ok" has
    // arrived.
    await queue(amara, 'ok', 'bye')
    reconnect()
    await practiceSite.fault({ on: sendFunction, times: 1, ...fault })
    await expect(sync.syncDiscussion(amara)).rejects.toBeTruthy()
    await sync.syncDiscussion(amara)
    expect(await textsOnSite()).toEqual(['ok', 'ok', 'ok', 'bye'])
    expect(await queued()).toEqual([])
  })

  test('a repeated "ok" arrives although the database of the site was down at the first try', async () => {
    const { $qxaMessages: messages, $qxaMessagesSync: sync } = app.qx
    await messages.sendMessage(amara, 'ok')
    // The site does answer here, but with an error of its own. That must count as a failed attempt
    // and not as a refusal of the message.
    await practiceSite.fault({
      refuse: { errorcode: 'dbconnectionfailed', message: 'No database' },
    })
    expect(await messages.sendMessage(amara, 'ok')).toMatchObject({ sent: false })
    await practiceSite.clearFaults()
    await sync.syncDiscussion(amara)
    expect(await textsOnSite()).toEqual(['ok', 'ok'])
  })

  test('a message whose answer was lost is found behind those sent elsewhere since', async () => {
    await practiceSite.fault({ on: sendFunction, times: 1, lose: true })
    // The entity and the break may come back in another form, so the copy can be recognised only
    // by its words.
    const text = 'Salt &amp; pepper:<br>ok'
    await app.qx.$qxaMessages.sendMessage(amara, text)
    // With these 12 there are 13 messages, more than the first look of 10 shows. The list is then
    // read with a limit of 40, which reaches the first one.
    const later = Array.from({ length: 12 }, (_, index) => `From my phone, ${index}`)
    for (const text of later) await writeAs('student', amara, text)
    await app.qx.$qxaMessagesSync.syncDiscussion(amara)
    expect(await textsOnSite()).toEqual([text, ...later])
  })
})
