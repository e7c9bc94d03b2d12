/*
 * Checks that forum posts reach a practice site once and only once when uploads, requests, answers
 * or the application itself break off. A typical test sets a fault, saves a post, which gives
 * false if it has to wait, then runs `syncAll` and compares the posts on the site with those still
 * waiting. A fault has to be set before the call that it should hit, and a restart between the
 * steps shows that what matters was stored and not just held in memory.
 */
import { expect, test, vi } from 'vitest'
import type { Attachment } from '@/core/files/attachments'
import { setUpActivityTests } from '@/testing/activity'
import { pickedFile } from '@/testing/picked-file'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { shownText } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { qxaModForumAutomSyncedEvent } from '../constants'
import { eggs, modules, postsOnSite } from '../testing'
import { allParticipants } from '../wire'

const app = setUpActivityTests()

/**
 * The entity and the smiley let the text change on its way: read with filters, `:-)` comes back as
 * an emoji, as a test below expects.
 */
const message = '<p>A newt &amp; its tail :-)</p>'
const written = { forumid: 2, name: 'Field notes', courseid: 2, userid: 3, options: {}, message }
/**
 * The time is fixed once, and it is part of the key, so saving this discussion again concerns the
 * same waiting record.
 */
const discussion = { ...written, subject: 'Newt', groupid: 1, timecreated: Date.now() }
const reply = { ...written, subject: 'Re', postid: 1, discussionid: eggs, timecreated: Date.now() }
/**
 * Also the beginning of the name of the function that posts a reply, so a fault on it hits both
 * kinds of post.
 */
const add = 'mod_forum_add_discussion'

/**
 * Looked up at each call, because the services may be others after `app.restart()`.
 */
const sync = () => app.qx.$qxaModForumSync
const pickTwo = () => Promise.all(['a.txt', 'b.txt'].map((name) => pickedFile(app.qx, name)))
const waiting = () => sync().listWaiting()

const saves = {
  discussion: (files: Attachment[]) => sync().addNewDiscussion(discussion, files),
  reply: (files: Attachment[]) => sync().replyPost(reply, files),
}

/** Each breaks the next attempt at one of its steps. */
const breaks = {
  'the first upload': () => practiceSite.fault({ on: 'upload.php', cut: true, times: 1 }),
  // Two faults meet on the same address. The one without a cut covers a single request, so the
  // first upload passes and a cut is left for the second.
  async 'the second upload'() {
    await practiceSite.fault({ on: 'upload.php', cut: true, times: 2 })
    await practiceSite.fault({ on: 'upload.php', cut: false, times: 1 })
  },
  'the post': () => practiceSite.fault({ on: add, status: 502, times: 1 }),
  'the answer': () => practiceSite.fault({ on: add, lose: true, times: 1 }),
}

/**
 * The result false shows that the post was kept for later. The network is back on return, so the
 * next `syncAll` can send it.
 */
async function offline(save: () => Promise<unknown>) {
  app.goOffline()
  expect(await save()).toBe(false)
  app.goOnline()
}

/**
 * Two kinds of post and five steps make ten cases.
 */
const cases = Object.entries(saves).flatMap(([kind, save]) =>
  Object.entries(breaks).map(([step, breakNext]) => ({ kind, save, step, breakNext })),
)

test.each(cases)(
  'a $kind that breaks at $step, on saving and in the background, arrives once with both files',
  async ({ save, step, breakNext }) => {
    const files = await pickTwo()
    await breakNext()
    expect(await save(files)).toBe(false)
    // The picked files are removed, so the later attempts can only succeed with copies that were
    // stored along with the waiting post.
    app.qx.$qxFileUploaderHelper.clearTmpFiles(files)
    await app.restart()
    // After a lost answer the site already has the post, and the background only has to notice
    // that. In the other cases nothing has arrived yet, so the same step can break a second time.
    if (step !== 'the answer') {
      await breakNext()
      await expect(sync().syncAll()).rejects.toEqual(expect.any(String))
      await app.restart()
    }
    await sync().syncAll()
    // An array in `toMatchObject` must have the same length, so this also rules out a second copy.
    expect(await postsOnSite(message)).toMatchObject([{ userid: 3, files: ['a.txt', 'b.txt'] }])
    expect(await waiting()).toEqual([])
  },
)

test.each(Object.entries(saves))(
  'a %s whose answer is lost in the background is not sent again, nor given up meanwhile',
  async (_, save) => {
    await offline(async () => save(await pickTwo()))
    await breaks['the answer']()
    await expect(sync().syncAll()).rejects.toEqual(expect.any(String))
    await app.restart()
    // Now the request that looks for the post on the site fails. Not knowing whether it has
    // arrived, the synchronisation must neither send it again nor drop it; the run after this one
    // finds it.
    await practiceSite.fault({ on: 'mod_forum_get_forum_discussion', status: 502, times: 1 })
    await expect(sync().syncAll()).rejects.toEqual(expect.any(String))
    await sync().syncAll()
    expect(await postsOnSite(message)).toMatchObject([{ files: ['a.txt', 'b.txt'] }])
    expect(await waiting()).toEqual([])
  },
)

test.each(Object.entries(saves))(
  'a %s is not taken for one from another device with the same words and another file of that name',
  async (kind, save) => {
    // The name is the same and only the content differs, so comparing names would not be enough.
    const pick = (content: string) => pickedFile(app.qx, 'a.txt', content)
    await breaks['the post']()
    expect(await save([await pick('From the phone')])).toBe(false)
    const { $qxaModForum: forums, $qxFileUploader: uploader } = app.qx
    const options = { attachmentsid: await uploader.uploadOrReuploadFiles([await pick('Laptop')]) }
    // Goes straight to the site, past the waiting posts, as if from another device. The post from
    // here has not arrived, so the site must hold two in the end.
    if (kind === 'reply') await forums.replyPostOnline(reply, { ...reply, options })
    else await forums.addNewDiscussionOnline(2, { ...discussion, options }, discussion.groupid)
    await sync().syncAll()
    expect(await postsOnSite(message)).toHaveLength(2)
  },
)

test.each(['allows no downloads', 'keeps the file from its users', 'has a film'])(
  'a reply is not posted again although its file cannot be compared, as the site %s',
  async (why) => {
    if (why.includes('downloads')) {
      await practiceSite.change({ settings: { canDownload: false } })
      await signIn(app.qx, 'student')
    }
    if (why.includes('keeps')) await practiceSite.fault({ on: 'pluginfile.php', status: 403 })
    // The film has 5 × 300,000 = 1,500,000 characters, whereas the other cases use a file of
    // three.
    const content = why.includes('film') ? 'film '.repeat(300_000) : 'Wax'
    await breaks['the answer']()
    expect(await saves.reply([await pickedFile(app.qx, 'a.txt', content)])).toBe(false)
    await sync().syncAll()
    expect(await waiting()).toEqual([])
    expect(await postsOnSite(message)).toMatchObject([{ files: ['a.txt'] }])
    // Where downloads are not allowed or the file is large, no request for it may even be made. In
    // the remaining case the request is made and refused with status 403.
    if (!why.includes('keeps')) expect(await practiceSite.requests('forum/attachment')).toEqual([])
  },
)

test('after a lost answer a changed reply is sent, and the same words may be posted twice', async () => {
  await breaks['the answer']()
  expect(await saves.reply([])).toBe(false)
  // The first reply is on the site although its answer was lost. This one differs by its two
  // files, so it must be sent as well.
  expect(await saves.reply(await pickTwo())).toBe(true)
  // Nothing waits any more, so these words count as a new reply, although the site has the same
  // ones without files already.
  expect(await saves.reply([])).toBe(true)
  expect((await postsOnSite(message)).map(({ files }) => files.length)).toEqual([0, 2, 0])
})

test('an open form does not post a second time what another window has sent', async () => {
  const { discussions, replies } = app.qx.$qxaModForumOffline
  for (const save of Object.values(saves)) await offline(() => save([]))
  // Read before the synchronisation, as an open form would have done. Afterwards these records are
  // out of date, and saving with them must be rejected.
  const [[shownDiscussion], [shownReply]] = [await discussions.list(), await replies.list()]
  await sync().syncAll()
  const changed = { message: '<p>Two newts</p>' }
  for (const save of [
    () => sync().addNewDiscussion({ ...discussion, ...changed }, [], shownDiscussion),
    () => sync().replyPost({ ...reply, ...changed }, [], shownReply),
  ]) {
    await expect(save()).rejects.toMatch('no longer waits')
  }
  expect(await postsOnSite(changed.message)).toEqual([])
  expect(await waiting()).toEqual([])
})

test('a discussion that the site has taken waits no longer, also while its posts are read', async () => {
  await offline(() => saves.discussion([]))
  // The request is held without an answer, so the synchronisation stays unfinished while the list
  // of waiting posts is checked.
  await practiceSite.fault({ on: 'get_forum_discussion_posts', hold: true })
  const syncing = sync().syncAll()
  // Polled and not awaited through `syncing`, which cannot end before the faults are cleared.
  await expect.poll(waiting).toEqual([])
  await practiceSite.clearFaults()
  await syncing
})

test('a reply that was sent in the background shows offline', async () => {
  // Reads the discussion before the reply exists. The offline read at the end must not return this
  // earlier state.
  await app.qx.$qxaModForum.getDiscussionPosts(eggs)
  await offline(() => saves.reply([]))
  await sync().syncAll()
  app.goOffline()
  const posts = await app.qx.$qxaModForum.getDiscussionPosts(eggs)
  // This read uses the default options, which filter the text, so the smiley has become an emoji.
  expect(posts).toContainEqual(expect.objectContaining({ message: message.replace(':-)', '🙂') }))
})

test('a second reply of the same words is sent although its upload breaks first', async () => {
  const post = async (name: string) => saves.reply([await pickedFile(app.qx, name)])
  expect(await post('one.txt')).toBe(true)
  // The upload breaks before anything is posted. The first reply has the same words and is on the
  // site, but it is older than this attempt and must not be taken for it.
  await breaks['the first upload']()
  expect(await post('two.txt')).toBe(false)
  await sync().syncAll()
  expect((await postsOnSite(message)).flatMap(({ files }) => files)).toEqual(['one.txt', 'two.txt'])
})

test('a discussion is sent to all participants although a group has one of the same words', async () => {
  await signIn(app.qx, 'teacher')
  const post = (groupid: number, timecreated: number) =>
    sync().addNewDiscussion({ ...discussion, userid: 4, groupid, timecreated }, [])
  // The times 1 and 2 give the two discussions different keys, so the second is not an edit of the
  // first.
  await post(1, 1)
  await breaks['the post']()
  expect(await post(allParticipants, 2)).toBe(false)
  await sync().syncAll()
  expect(await postsOnSite(message)).toHaveLength(2)
})

test.each([
  { message: 'Endpoint request timed out' },
  { error: 'x', request_id: 'a1' },
  { success: false, error: 'blocked' },
  { id: 'a1' },
])("%j is no answer of the site's, and a waiting reply stays", async (body) => {
  await offline(() => saves.reply([]))
  // The status is 200, so only the body can show that the answer does not come from the forum.
  await practiceSite.fault({ on: 'mod_forum_add_discussion_post', status: 200, body, times: 1 })
  // Whether this run resolves or rejects is left open; what counts is that the reply still waits
  // afterwards.
  await sync()
    .syncAll()
    .catch(() => {})
  expect(await waiting()).toHaveLength(1)
  await sync().syncAll()
  expect(await postsOnSite(message)).toHaveLength(1)
})

test('after a lost answer a reply that differs only in its markup is not taken for sent', async () => {
  await breaks['the answer']()
  await saves.reply([])
  // The words are the same as those of the reply that arrived, and only the tags around them
  // differ.
  const bold = `<b>${message}</b>`
  await sync().replyPost({ ...reply, message: bold }, [])
  expect(await postsOnSite(bold)).toHaveLength(1)
})

test.each(['in the background', 'from its form'])(
  'a waiting reply sent %s arrives once although the application ends before it is removed',
  async (how) => {
    await offline(() => saves.reply([]))
    const { replies } = app.qx.$qxaModForumOffline
    // Both ways of removing a waiting reply fail, which leaves the state of an application that
    // ended after the site took the post but before the record was gone.
    vi.spyOn(replies, 'remove').mockRejectedValue('Crash')
    vi.spyOn(replies, 'removeUnchanged').mockRejectedValue('Crash')
    await Promise.allSettled([how === 'from its form' ? saves.reply([]) : sync().syncAll()])
    await app.restart()
    await sync().syncAll()
    expect(await waiting()).toEqual([])
    expect(await postsOnSite(message)).toHaveLength(1)

    await app.restart()
    // The user writes the same words once more. The traces of the first sending must not swallow
    // this reply, so the site ends up with two.
    await saves.reply([])
    expect(await postsOnSite(message)).toHaveLength(2)
  },
)

/** Saves a new text from the form. The application ends before the waiting post is touched. */
async function editAndCrash(kind: string, text: string) {
  const files = await pickTwo()
  // The application ends during the save, so the new text may be on the site while the old record
  // is still stored.
  await app.endDuring(() =>
    kind === 'reply'
      ? sync().replyPost({ ...reply, message: text }, files)
      : sync().addNewDiscussion({ ...discussion, message: text }, files),
  )
}

test.each(Object.entries(saves))(
  'a waiting %s is not sent after its edit, although the application ends before it is removed',
  async (kind, save) => {
    await offline(() => save([]))
    await editAndCrash(kind, 'A toad')
    await sync().syncAll()
    expect(await postsOnSite('A toad')).toHaveLength(1)
    // The old text is still in the store after the crash. Sending it would add a version that the
    // user had already replaced.
    expect(await postsOnSite(message)).toEqual([])
    expect(await waiting()).toEqual([])
  },
)

test.each(['the post', 'the answer'] as const)(
  'the edit of a waiting reply arrives alone when it breaks at %s',
  async (step) => {
    await offline(() => saves.reply([]))
    await breaks[step]()
    expect(await sync().replyPost({ ...reply, message: 'A toad' }, await pickTwo())).toBe(false)
    await sync().syncAll()
    // Exactly one post has the new text and none has the old one.
    expect([await postsOnSite('A toad'), await postsOnSite(message)]).toMatchObject([[{}], []])
  },
)

test.each([
  ['offline', () => offline(() => saves.reply([]))],
  ['online', () => saves.reply([])],
])('a reply that is saved again %s, after its edit has arrived, is sent', async (_, saveAgain) => {
  await offline(() => saves.reply([]))
  await editAndCrash('reply', 'A toad')
  // These are the original words again, saved after the edit. They are a new reply, not a leftover
  // of the one that was edited, and so must be sent.
  await saveAgain()
  await sync().syncAll()
  expect(await postsOnSite(message)).toHaveLength(1)
})

test('the edit of a waiting reply is sent when only an older one that looks like it has arrived', async () => {
  await breaks['the answer']()
  await editAndCrash('reply', '<i>A toad</i>')
  await offline(() => saves.reply([]))
  // This edit never reaches the site. The one in italics did, with the same words, and must not be
  // taken for it.
  await breaks['the post']()
  await editAndCrash('reply', '<b>A toad</b>')
  await sync().syncAll()
  // The text that is looked for is part of both messages, so the italic and the bold reply are
  // counted together.
  expect(await postsOnSite('A toad')).toHaveLength(2)
})

test('a refused edit does not make a reply whose answer was lost arrive twice', async () => {
  await breaks['the answer']()
  expect(await saves.reply([])).toBe(false)
  const refuse = { errorcode: 'couldnotadd', message: 'Too long' }
  await practiceSite.fault({ on: add, refuse, times: 1 })
  await expect(sync().replyPost({ ...reply, message: `<b>${message}</b>` }, [])).rejects.toThrow(
    'Too long',
  )
  // The refused edit must not erase what is known of the first attempt. Otherwise the original
  // reply, which is on the site already, would be sent again.
  await sync().syncAll()
  expect(await waiting()).toEqual([])
  expect(await postsOnSite(message)).toHaveLength(1)
})

test('two accounts on two sites are synchronised while nobody is signed in', async () => {
  const other = await openPracticeSite()
  const here = app.qx.$qxSite.getId()
  await offline(async () => saves.reply(await pickTwo()))
  const there = (await signIn(app.qx, 'teacher', other)).getId()
  await offline(async () => sync().addNewDiscussion({ ...discussion, userid: 4 }, await pickTwo()))
  // With nobody signed in, each waiting post has to be sent with the account and to the site it
  // was saved for.
  await app.qx.$qxSitesManager.logout()
  const onSynced = vi.fn()
  app.qx.$qxEvents.on(qxaModForumAutomSyncedEvent, onSynced)

  await sync().syncAll()
  const files = ['a.txt', 'b.txt']
  expect(await postsOnSite(message)).toMatchObject([{ userid: 3, parent: 1, files }])
  expect(await postsOnSite(message, other)).toMatchObject([{ userid: 4, parent: 0, files }])
  // The order of the sites is not fixed, so it is not checked. Only the event of the reply has a
  // `discussionid`.
  expect(onSynced.mock.calls.flat()).toEqual(
    expect.arrayContaining([
      { siteid: here, forumid: 2, discussionid: eggs, userid: 3, warnings: [] },
      { siteid: there, forumid: 2, userid: 4, warnings: [] },
    ]),
  )
})

test('without a group none is sent, at once or later', async () => {
  const ungrouped = { ...discussion, forumid: 5, courseid: 3, groupid: 0 }
  await sync().addNewDiscussion(ungrouped, [])
  // The second save goes through the waiting store, the first one straight to the site; the group
  // must be left out of both requests.
  await offline(() => sync().addNewDiscussion(ungrouped, []))
  await sync().syncAll()
  const requests = await practiceSite.requests(add)
  expect(requests).toHaveLength(2)
  for (const { parameters } of requests) expect(parameters).not.toHaveProperty('groupid')
})

test.each([
  ['an answer without an id', { status: 200, body: { warnings: [] } }, reply],
  ['a failure in an unknown forum', { status: 502 }, { ...reply, forumid: 0 }],
])('%s rejects, and nothing waits', async (_, fault, post) => {
  await practiceSite.fault({ on: add, ...fault })
  // The rejection must not be an `Error` object, and unlike a lost connection it must not leave
  // the reply waiting.
  await expect(sync().replyPost(post, [])).rejects.not.toBeInstanceOf(Error)
  expect(await waiting()).toEqual([])
})

test('the forum gives the words and files of a reply back that was given up because its discussion is gone', async () => {
  const files = await pickTwo()
  await offline(() => saves.reply(files))
  await practiceSite.change({ discussions: { [eggs]: null } })
  await sync().syncAll()
  // The warning has to outlast a restart, as the user may open the forum only much later.
  await app.restart()
  await app.openActivity(modules.fieldNotes)
  const warning =
    /^Offline data of Forum 'Field notes' has been.*“Re\s*A newt & its tail :-\)” .*: a\.txt, b\.txt\.$/
  await expect.element(shownText(warning)).toBeVisible()
})

test('a site without emoji gets a post once, also when its answer is lost before a restart', async () => {
  await practiceSite.change({ settings: { refusesEmoji: true } })
  const typed = { ...reply, subject: 'Re 🦎', message: '<p>Its tail 🦎 is gone</p>' }
  expect(await sync().replyPost(typed, [])).toBe(false)
  // The first attempt was refused for its emoji. The next one gets through without them, but its
  // answer is lost, so the reply has to be recognised by the text without emoji.
  await practiceSite.fault({ on: 'mod_forum_add_discussion_post', lose: true, times: 1 })
  await expect(sync().syncAll(undefined, { ignoreInterval: true })).rejects.toBeDefined()
  await app.restart()
  await sync().syncAll(undefined, { ignoreInterval: true })
  // Only the emoji is taken out, so the spaces on either side of it remain: `tail 🦎 is` becomes
  // `tail  is` with two spaces.
  expect(await postsOnSite('<p>Its tail  is gone</p>')).toHaveLength(1)
  expect(await waiting()).toEqual([])
})

test('a post of which nothing would be left without emoji waits to be changed', async () => {
  await practiceSite.change({ settings: { refusesEmoji: true } })
  // Without its emoji the message would be an empty paragraph. The reply therefore stays, with one
  // warning, until the user changes it.
  expect(await sync().replyPost({ ...reply, message: '<p>🦎</p>' }, [])).toBe(false)
  await expect(sync().syncAll(undefined, { ignoreInterval: true })).rejects.toBeDefined()
  expect(await waiting()).toHaveLength(1)
  expect(await sync().getSyncWarnings(sync().warningsIdOf((await waiting())[0]))).toHaveLength(1)
})
