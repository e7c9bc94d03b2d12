/*
 * Drives the forum's screens and services in a browser against a practice site whose data, faults
 * and request log the tests control. The tests share one `app`; most open an activity or a
 * discussion, act through buttons and fields as a user would, and then compare the screen with
 * what the site or the offline store holds. Many cut the connection between opening a form and
 * posting, so that the post waits on the device until a synchronisation sends it. The order
 * matters there: whatever a screen needs from the site must be loaded before `goOffline`. Screens
 * change asynchronously, so single reads of the page follow a check that waits.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { qxCoreSettingsRichTextEditor } from '@/core/settings'
import { setUpActivityTests } from '@/testing/activity'
import { answerFileChooser } from '@/testing/picked-file'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { discussionState, newDiscussionState } from './constants'
import {
  chooseFromMenu,
  eggs,
  field,
  fieldNotes,
  modules,
  post,
  postsOnSite,
  row,
  temperatures,
  write,
} from './testing'

/**
 * Tables of `test.each` are built before their tests run, so those below wrap each use of `app.qx`
 * in a function that is called within the test.
 */
const app = setUpActivityTests()

const addButton = 'Add a new discussion topic'
/**
 * Reads the list in the order of the page, waiting discussions included. It gives an empty array
 * until rows are there, so callers poll it or wait for something else first.
 */
const subjects = () =>
  [...document.querySelectorAll('.qxa-forum-discussion .qx-cover-button')].map((each) =>
    each.textContent.trim(),
  )
/**
 * Takes the first word of each byline, so that one string shows who posted in which order: three
 * posts by Oliver, Leila and Maya give "Oliver Leila Maya". Without posts it is the empty string.
 */
const authors = () =>
  [...document.querySelectorAll('.qxa-forum-post .qx-post-byline')]
    .map(({ textContent }) => textContent.trim().split(' ')[0])
    .join(' ')
/**
 * Asks the offline store, not the screen, so it shows what would survive the screen being closed.
 */
const waitingSubjects = async () =>
  (await app.qx.$qxaModForumOffline.discussions.list()).map(({ subject }) => subject)
const openDiscussion = (discussionid: number) =>
  app.qx.$qxNavigation.go(discussionState, { ...fieldNotes, discussionid })

/**
 * The answer is prepared before the clicks that open the file chooser, and is not awaited, as the
 * chooser has yet to open. The file's content is its own name. The last line waits until the form
 * lists the file, so that a post that follows cannot leave without it.
 */
async function attach(name: string) {
  void answerFileChooser(new File([name], name))
  await button('Add file').click()
  await shownText('File').click()
  await expect.element(shownText(name)).toBeVisible()
}

/**
 * Rejects if the download fails, which the test of missing files relies on.
 */
async function download(moduleId = modules.fieldNotes) {
  const module = await app.findModule(moduleId)
  await app.qx.$qxCoursePrefetchDelegate.prefetchModule(module, module.course ?? 0)
}

// With ten discussions on a page, the new one pushes the tenth on to the second page, so the site
// hands it out twice. The count of 23 and the set of 23 distinct subjects together show that it is
// listed once.
test('pages are appended, each discussion once although a new one has pushed them along', async () => {
  await app.openActivity(modules.debate)
  await expect.poll(subjects).toHaveLength(10)
  const ids = { forumid: 5, name: '', courseid: 3, userid: 3, groupid: 0, timecreated: 1 }
  await app.qx.$qxaModForumSync.addNewDiscussion(
    { ...ids, subject: 'New', message: 'New', options: {} },
    [],
  )
  await expect
    .poll(() => {
      // The click is part of the polling: each try asks for a further page until the count is
      // right. Between pages there may be no button, hence the `?.`.
      document.querySelector<HTMLElement>('.qx-load-more button')?.click()
      return subjects().length
    })
    .toBe(23)
  // The last page holds fewer than ten discussions, which is how `getDiscussions` knows that
  // nothing follows.
  await expect.element(button('Load more')).not.toBeInTheDocument()
  expect(new Set(subjects()).size).toBe(23)
})

test("the list has the pinned discussion first and no other group's; a locked one takes no reply", async () => {
  await app.openActivity(modules.fieldNotes)
  // Waits for the list, because the next two checks read the subjects just once.
  await expect.element(shownText('3 unread')).toBeVisible()
  expect(subjects()[0]).toBe('How to write a field note')
  expect(subjects()).not.toContain('What is eating this leaf?')
  // Rows can appear one after the other.
  await expect.poll(() => shownText('Pond team').elements()).toHaveLength(3)
  await row('Coach seats').click()
  await expect.element(shownText(/^This discussion is locked/)).toBeVisible()
  await expect.element(button('Reply')).not.toBeInTheDocument()
})

test('a discussion that was read is not listed as unread any more', async () => {
  await app.openActivity(modules.fieldNotes)
  await expect.element(shownText('3 unread')).toBeVisible()
  await row('Whose eggs are these?').click()
  await waitForState(app.qx, discussionState)
  // Makes sure that the posts have arrived before going back; otherwise the discussion might be
  // left before it counts as read.
  await expect.poll(authors).not.toBe('')
  await app.qx.$qxNavigation.back()
  await expect.element(shownText('3 unread')).not.toBeInTheDocument()
  await app.openActivity(modules.fieldNotes)
  // A list that has not loaded shows no unread count either, so the final check means something
  // only once there are rows.
  await expect.poll(subjects).not.toEqual([])
  expect(shownText('3 unread').query()).toBeNull()
})

test('the first topic of a forum can be opened while it waits', async () => {
  await practiceSite.change({ discussions: [] })
  await app.openActivity(modules.fieldNotes)
  await button(addButton).click()
  // The form has to be complete before the connection goes, since the topic is to be written
  // offline.
  await expect.element(field('Subject')).toBeVisible()
  app.goOffline()
  await post({ subject: 'My essay', message: 'Two hours of work' })
  await expect.element(page.getByRole('link', { name: 'Maya Lindqvist' }).first()).toBeVisible()
  await row('My essay').click()
  // A waiting topic has no posts on the site to show, so its row leads back to the filled form.
  await expect.element(field('Subject')).toHaveValue('My essay')
})

test('another order keeps the open reply, which moves with its text to another post', async () => {
  await openDiscussion(eggs)
  await expect.poll(authors).toBe('Oliver Leila Maya Oliver Leila Oliver Amara')
  await button('Reply').first().click()
  await expect.element(field('Subject')).toHaveValue('Re: Whose eggs are these?')
  await expect.element(field('Message')).toHaveFocus()
  await write({ subject: 'Snail diary', message: 'Day one' })
  await chooseFromMenu('Show replies nested')
  // Nesting puts each reply below the post it answers, so Maya's moves from third place to fifth.
  await expect.poll(authors).toBe('Oliver Leila Oliver Leila Maya Oliver Amara')
  await chooseFromMenu('Show newest replies first')
  // The opening post stays on top and only the six replies are reversed: "Leila Maya Oliver Leila
  // Oliver Amara" becomes "Amara Oliver Leila Oliver Maya Leila".
  await expect.poll(authors).toBe('Oliver Amara Oliver Leila Oliver Maya Leila')
  await chooseFromMenu('Refresh posts')

  // The opening post holds the open form, so the first "Reply" button left belongs to the next
  // post, Amara's. Pressing it moves the form there along with the typed text, which is why her
  // post is the expected parent.
  await button('Reply').first().click()
  await attach('day1.txt')
  await button('Post to forum').click()
  // The order is still newest first, so the new reply comes directly below the opening post.
  await expect.poll(authors).toMatch(/^Oliver Maya Amara/)
  const [amaras] = await postsOnSite('Leila is right')
  expect(await postsOnSite('Day one')).toMatchObject([
    { subject: 'Snail diary', parent: amaras.id, files: ['day1.txt'] },
  ])
})

test('a reply outlasts a discarded tab, and stays with the post that it answers', async () => {
  // Finds the button by the text of its post, because the position of a button changes as forms
  // open and close.
  const reply = (to: string) =>
    page.getByRole('article').filter({ hasText: to }).getByRole('button', { name: 'Reply' }).click()
  await openDiscussion(eggs)
  await reply('Leila is right')
  await write({ message: 'An hour of work' })
  await app.discardTab()
  await openDiscussion(eggs)
  // Another post's form must start empty: the kept text belongs to the reply to Amara's post, not
  // to the discussion as a whole.
  await button('Reply').first().click()
  await expect.element(field('Message')).toHaveTextContent(/^$/)
  await button('Cancel').click()
  await reply('Leila is right')
  await expect.element(field('Message')).toHaveTextContent('An hour of work')
})

test.each(['Refresh discussions', 'Open in browser'])(
  'beside the list, the open discussion shows a new post after "%s"',
  async (entry) => {
    // At this width the list and the discussion stand side by side, and the discussion's state is
    // nested in that of the list, as the name awaited below shows.
    await page.viewport(1200, 800)
    await app.openActivity(modules.fieldNotes)
    await expect.element(row('Water temperatures')).toBeVisible()
    await row('Water temperatures').click()
    await waitForState(app.qx, 'site.mod_forum.mod_forum-discussion')
    // Keeps the test in its own window. The focus event further down plays the part of the user
    // coming back from the browser.
    vi.spyOn(app.qx.$qxUtil, 'openInBrowser').mockReturnValue()
    // Not just any post, as the list has opened another discussion by itself.
    const chosen = page.getByRole('article').filter({ hasText: 'At the jetty, always at 8:15' })
    await expect.element(chosen).toBeVisible()
    const [{ posts }] = (await practiceSite.state()).discussions.filter(
      ({ id }) => id === temperatures,
    )
    // Copies the opening post into a reply with an unused id and puts it straight into the site's
    // data, so the app can learn of it only by reading again.
    const added = { ...posts[0], id: 999, parent: posts[0].id, message: 'Ice again' }
    await practiceSite.change({ discussions: { [temperatures]: { posts: { 999: added } } } })
    await chooseFromMenu(entry)
    // The test's window may not have the focus, so the answer of `hasFocus` is fixed to agree with
    // the event that follows.
    vi.spyOn(document, 'hasFocus').mockReturnValue(true)
    dispatchEvent(new FocusEvent('focus'))
    await expect.element(shownText('Ice again')).toBeVisible()
  },
)

test('a reply stays as typed when the post that it answers is deleted', async () => {
  await openDiscussion(eggs)
  const amaras = page.getByRole('article').filter({ hasText: 'Leila is right' })
  await amaras.getByRole('button', { name: 'Reply' }).click()
  await write({ message: 'An hour of work' })
  const [deleted] = await postsOnSite('Leila is right')
  // A `null` removes the record from the site. The app is not told, and still shows the post with
  // the open form.
  await practiceSite.change({ discussions: { [eggs]: { posts: { [deleted.id]: null } } } })
  // Reloading the posts and arranging them anew must both keep the form, even though its post is
  // no longer among those the site lists.
  for (const entry of ['Refresh posts', 'Show replies nested']) {
    await chooseFromMenu(entry)
    await expect.element(field('Message')).toHaveTextContent('An hour of work')
  }
  // Moves the form to a post that the site still has. Only then may the deleted one leave the
  // screen, and only then does the reply have a valid parent.
  await button('Reply').first().click()
  await expect.element(amaras).not.toBeInTheDocument()
  await button('Post to forum').click()
  await expect.poll(() => postsOnSite('An hour of work')).toHaveLength(1)
})

test.each([
  ['is switched off', () => app.qx.$qxConfig.set(qxCoreSettingsRichTextEditor, false)],
  [
    'fails to load',
    () => vi.spyOn(app.qx.$qxUtil, 'isRichTextEditorEnabled').mockRejectedValueOnce('Failed'),
  ],
])('typed line breaks arrive when the rich editor %s', async (_, loseEditor) => {
  // Runs whether the test passes or fails, so the next tests find the rich editor switched on.
  onTestFinished(() => app.qx.$qxConfig.set(qxCoreSettingsRichTextEditor, true))
  await loseEditor()
  await openDiscussion(temperatures)
  await button('Reply').click()
  // The field that is there until the setting has been read makes a paragraph of each line.
  await expect.element(field('Message')).toHaveAttribute('name', 'message')
  await post({ message: 'Monday: ice\nTuesday: none' })
  // HTML shows a bare line break as a space, so the two typed lines have to arrive with a `<br>`
  // between them, within one paragraph.
  await expect
    .poll(() => postsOnSite('Monday: ice'))
    .toMatchObject([{ message: '<p>Monday: ice<br>Tuesday: none</p>' }])
})

test('typed text arrives whole although another window switches the rich editor on meanwhile', async () => {
  const setting = { name: qxCoreSettingsRichTextEditor, value: true }
  onTestFinished(() => app.qx.$qxConfig.set(setting.name, true))
  await app.qx.$qxConfig.set(setting.name, false)
  await openDiscussion(temperatures)
  await button('Reply').click()
  // If this plain text were taken for HTML, everything from `<zero` on would be read as a tag and
  // be lost. It must therefore arrive as `&lt;zero`, with its line break turned into `<br>`.
  await write({ message: 'Ice if t<zero and dark\nTuesday: none' })
  // Writes to the database directly, past `$qxConfig`, as another window would. The form on the
  // screen is still the plain field, and its text must be treated as such whatever the setting
  // says by now.
  await app.qx.$qxApp.getDB().insert('config', setting)
  await button('Post to forum').click()
  await expect
    .poll(() => postsOnSite('Tuesday: none'))
    .toMatchObject([{ message: '<p>Ice if t&lt;zero and dark<br>Tuesday: none</p>' }])
})

// The focus has two possible places because a waiting reply takes the "Reply" button away. After
// sending, the focus returns to that button; offline, it goes to the article of the post that was
// answered.
test.each([
  ['sent', 'Success', () => expect.element(button('Reply').first()).toHaveFocus()],
  [
    'kept offline',
    'Data stored in the device',
    () => expect.element(page.getByRole('article').first()).toHaveFocus(),
  ],
])(
  'the focus stays at a post whose reply was %s, and "%s" says so',
  async (how, notice, focusIsThere) => {
    await openDiscussion(temperatures)
    await button('Reply').click()
    // The form is already open at this point, so only the posting meets the lost connection.
    if (how === 'kept offline') app.goOffline()
    await post({ message: 'Ice today' })
    await expect.element(page.getByRole('status').filter({ hasText: notice })).toBeVisible()
    await expect.element(shownText('Ice today')).toBeVisible()
    await focusIsThere()
  },
)

test('posts that load while the window is behind another count as read when the user is back', async () => {
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  onTestFinished(() => hasFocus.mockRestore())
  const logView = vi.spyOn(app.qx.$qxaModForum, 'logDiscussionView')
  await openDiscussion(eggs)
  // Shows that the posts are on the screen, without which the check that no view was logged would
  // prove nothing.
  await expect.element(button('Reply').first()).toBeVisible()
  expect(logView).not.toHaveBeenCalled()
  hasFocus.mockReturnValue(true)
  dispatchEvent(new FocusEvent('focus'))
  // There is no polling here: the view has to be reported while the focus event is being handled.
  // The spy still calls the real method.
  expect(logView).toHaveBeenCalledOnce()
})

test('a reply that is being typed is left alone when an earlier one is sent', async () => {
  await openDiscussion(eggs)
  await button('Reply').first().click()
  app.goOffline()
  await post({ message: 'Written in the tunnel' })
  await expect.element(shownText('Not sent')).toBeVisible()
  await button('Reply').first().click()
  await write({ message: 'The next' })
  // Waits for the rich editor, which takes over from a plain field.
  await expect.element(field('Message')).toHaveAttribute('contenteditable', 'true')
  // Keeps the element itself rather than a locator, which would also find a replacement. If the
  // form were built anew, this element would no longer be connected.
  const editor = field('Message').element()
  app.goOnline()
  await app.qx.$qxaModForumSync.syncAll(undefined, { ignoreInterval: true })
  await expect.element(shownText('Not sent')).not.toBeInTheDocument()
  // Types into whatever has the focus, without a click. The text "The next one" thus proves that
  // the focus and the caret have stayed in place as well.
  await userEvent.keyboard(' one')
  expect([editor.isConnected, editor.textContent]).toEqual([true, 'The next one'])
})

test('the window closes over a discussion without a question, unless a reply is being written', async () => {
  // `dispatchEvent` returns false when a listener has cancelled the event, which is how a page
  // asks the browser to question the user. True therefore means that the window closes at once.
  const closesAtOnce = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await openDiscussion(eggs)
  await button('Reply').first().click()
  expect(closesAtOnce()).toBe(true)
  await write({ message: 'An hour of work' })
  expect(closesAtOnce()).toBe(false)
})

test("an author's name opens their profile", async () => {
  await openDiscussion(eggs)
  await shownText('Oliver Grant').first().click()
  await waitForState(app.qx, 'site.qx_user-profile')
})

test('a discussion opens with the posts that were added since it was last read', async () => {
  // Leaves a cached answer that lacks the reply, so that the screen cannot pass by showing what
  // was read earlier.
  await app.qx.$qxaModForum.getDiscussionPosts(eggs)
  await app.qx.$qxaModForum.replyPostOnline(
    { postid: 1, discussionid: 1, forumid: 1 },
    { subject: 'Re', message: 'Hatched', options: {} },
  )
  await openDiscussion(eggs)
  await expect.element(shownText('Hatched')).toBeInTheDocument()
})

test('what was just posted shows before the site lists it, without a connection, and then once', async () => {
  /** Posts a text. Once the site has it, reads go unanswered. */
  async function postAndHold(text: { subject?: string; message: string }, called: string) {
    // The delay leaves time to block all reads between the arrival of the post at the site and its
    // answer. Were the answer immediate, the screen could load a fresh list before the block is in
    // place.
    await practiceSite.fault({ on: called, delay: 700 })
    await post(text)
    await expect.poll(() => practiceSite.requests(called)).toHaveLength(1)
    // From here on the reading functions get no answer, so the new post can come only from the
    // cached answers that the `amends` of a write have changed.
    await practiceSite.fault({ on: 'mod_forum_get', hold: true })
  }
  await app.openActivity(modules.fieldNotes)
  await expect.poll(subjects).not.toHaveLength(0)
  await button(addButton).click()
  await postAndHold({ subject: 'Pond ice', message: 'Thin' }, 'mod_forum_add_discussion')
  await expect.poll(subjects).toContain('Pond ice')

  await practiceSite.clearFaults()
  await waitForState(app.qx, 'site.mod_forum')
  await openDiscussion(eggs)
  await button('Reply').first().click()
  await postAndHold({ message: 'Hatched today' }, 'mod_forum_add_discussion_post')
  const reply = page.getByRole('article').filter({ hasText: 'Hatched today' })
  // Until the reply is sent, its form shows the same words.
  await expect.element(field('Message')).not.toBeInTheDocument()
  await expect.element(reply).toBeVisible()
  app.goOffline()
  // Drops what the app holds in memory. Without a connection the reply must then come from what is
  // stored on the device.
  await app.restart()
  await openDiscussion(eggs)
  await expect.element(reply).toBeVisible()

  await practiceSite.clearFaults()
  app.goOnline()
  await app.restart()
  await openDiscussion(eggs)
  await expect.poll(() => practiceSite.requests('discussion_posts')).not.toHaveLength(0)
  // The site's own answer now has the reply too. It has to replace the foreseen copy, not stand
  // beside it.
  await expect.poll(() => reply.elements()).toHaveLength(1)
})

/** Writes the reply "Ice today" offline, and opens it again. */
async function editWaitingReply() {
  await openDiscussion(temperatures)
  await button('Reply').click()
  // The posts and the form are loaded by now, so `post` stores the reply on the device and its
  // article offers "Edit".
  app.goOffline()
  await post({ message: 'Ice today' })
  await button('Edit').click()
}

test('a waiting reply is held while it is edited, and sent by "Synchronize now"', async () => {
  await openDiscussion(temperatures)
  await button('Reply').click()
  app.goOffline()
  await attach('ice.txt')
  await post({ message: 'Ice today' })
  await expect.element(shownText('Not sent')).toBeVisible()
  // A waiting reply takes the place of the button, so the post cannot be answered a second time
  // meanwhile.
  await expect.element(button('Reply')).not.toBeInTheDocument()
  // The second time on the page is that of the waiting reply. It has to be a real date although
  // the site has not given the reply one.
  expect(document.querySelectorAll('time')[1].dateTime).toMatch(/^20\d\d-/)

  await button('Edit').click()
  await post({ message: 'Thick ice today' })
  await expect.element(shownText('Thick ice today')).toBeVisible()
  await button('Edit').click()
  await write({ message: 'Never mind' })
  app.goOnline()
  const item = { instance: 2, userid: 3, discussionid: temperatures }
  // An open editor blocks the synchronisation of its discussion; otherwise the old text could be
  // sent while the user changes it. Cancelling, and confirming that the change is dropped, lifts
  // the block.
  await expect(app.qx.$qxaModForumSync.sync(item)).rejects.toMatch(/cannot be synchronized/)
  await button('Cancel').click()
  await button('OK').click()
  await chooseFromMenu('Synchronize now')
  await expect.element(shownText('Not sent')).not.toBeInTheDocument()
  // The stored "Thick ice today" is what arrives, not the cancelled "Never mind". The file was
  // attached before the first save and must survive the later one.
  expect(await postsOnSite('ice today')).toMatchObject([{ files: ['ice.txt'] }])
})

test('a waiting reply that is being changed stays on the screen when another window sends it', async () => {
  await editWaitingReply()
  await write({ message: 'An hour of work' })
  app.goOnline()
  const item = { instance: 2, userid: 3, discussionid: temperatures }
  // A block is known only to the window that set it. Ignoring it here imitates another window that
  // sends the reply.
  await app.qx.$qxaModForumSync.sync(item, { ignoreBlock: true })
  await expect.element(shownText('Ice today')).toBeVisible()
  await expect.element(field('Message')).toHaveTextContent('An hour of work')
  await button('Post to forum').click()
  // The stored reply that the form was changing is gone, so saving is refused with an explanation.
  // The text must not reach the site as a second reply.
  await expect.element(shownText(/no longer waits/)).toBeVisible()
  expect(await postsOnSite('An hour of work')).toEqual([])
})

test('what was added to a waiting reply outlasts a discarded tab, also if the reply is sent meanwhile', async () => {
  await editWaitingReply()
  await write({ message: 'Ice today, and fog' })
  await app.discardTab()
  app.goOnline()
  await openDiscussion(temperatures)
  // The stored text is sent without being asked for. The longer version was only a draft, never
  // saved to the waiting reply, and so is not part of the post.
  await expect.poll(() => postsOnSite('Ice today')).toHaveLength(1)
  // One for the post, and one for the reply that has arrived.
  await expect.poll(() => button('Reply').elements()).toHaveLength(2)
  // With the waiting reply gone, its unsaved text turns up in a new reply to the same post.
  await button('Reply').first().click()
  await expect.element(field('Message')).toHaveTextContent('Ice today, and fog')
})

test('a waiting reply counts in the list, and is discarded with its files', async () => {
  // Stores the discussions and posts on the device, as the forum is opened offline next.
  await download()
  app.goOffline()
  await app.openActivity(modules.fieldNotes)
  await row('Water temperatures').click()
  await button('Reply').click()
  await attach('ice.txt')
  await post({ message: 'Ice today' })
  await button('Edit').click()
  await expect.element(page.getByText('Replies: 1')).toBeInTheDocument()
  const { replies } = app.qx.$qxaModForumOffline
  // The folder is worked out from the stored reply, so this has to happen before the reply is
  // discarded. The fallback to an empty string would fail the pattern below.
  const folder = replies.folder((await replies.list())[0]) ?? ''
  expect(folder).toMatch(/offlineforum\/2\/reply_\d+_3$/)
  await button('Discard').click()
  await button('Delete').click()
  await expect.element(button('Reply')).toBeVisible()
  expect(await replies.list()).toEqual([])
  // Reading the folder must fail, which shows that the attached file went with the record.
  await expect(app.qx.$qxFS.getDirectoryContents(folder)).rejects.toBeDefined()
})

test('"Discard" deletes nothing that another window has saved since the form was filled', async () => {
  await editWaitingReply()
  // The button belongs to the filled form. Changing the store before the form was filled would
  // give both the same text, and there would be no conflict to notice.
  await expect.element(button('Discard')).toBeVisible()
  const { replies } = app.qx.$qxaModForumOffline
  await replies.put({ ...(await replies.list())[0], message: 'An hour of work' })
  await button('Discard').click()
  await button('Delete').click()
  await expect.element(shownText(/such as in another window/)).toBeVisible()
  expect(await replies.list()).toMatchObject([{ message: 'An hour of work' }])
})

test('whoever has been moved to another group can post a refused discussion there', async () => {
  await app.openActivity(modules.fieldNotes)
  await button(addButton).click()
  await write({ subject: 'Eels', message: 'Two under the bridge' })
  const { groups } = await practiceSite.state()
  // Takes user 3 out of the groups and adds them to group 2. The form was filled before this, so
  // its first attempt still names the old group and is refused.
  const move = ({ members, ...group }: (typeof groups)[number]) => ({
    ...group,
    members: group.id === 2 ? [...members, 3] : members.filter((id) => id !== 3),
  })
  await practiceSite.change({ groups: groups.map(move) })
  await button('Post to forum').click()
  await button('OK').click()
  // After the refusal the form offers the groups anew and keeps what was typed, so pressing the
  // button again is enough.
  await expect.element(page.getByLabelText('Group', { exact: true })).toHaveValue('2')
  await button('Post to forum').click()
  await expect.poll(() => postsOnSite('Two under the bridge')).toMatchObject([{ groupid: 2 }])
})

test('a discussion with files whose answer is lost arrives once', async () => {
  await app.openActivity(modules.fieldNotes)
  await button(addButton).click()
  // Tries without a subject first: the form must stay usable after the message.
  await button('Post to forum').click()
  await expect.element(shownText('Please enter a subject.')).toBeVisible()
  await button('OK').click()
  await attach('a.txt')
  await attach('b.txt')
  // The site stores the discussion but its answer gets lost, just once. The app cannot tell this
  // from a request that never arrived, so simply posting again would create a second discussion.
  await practiceSite.fault({ on: 'mod_forum_add_discussion', lose: true, times: 1 })
  await post({ subject: 'A newt', message: 'Under the jetty' })
  await waitForState(app.qx, 'site.mod_forum')
  await expect.poll(subjects).toContain('A newt')
  // Had the discussion been kept as waiting, this would send it again. The comparison below also
  // fixes the number of posts found, so a duplicate would fail it.
  await app.qx.$qxaModForumSync.syncAll()
  expect(await postsOnSite('Under the jetty')).toMatchObject([
    { groupid: 1, files: ['a.txt', 'b.txt'] },
  ])
})

test('beside the list, the menu has the download after all entries of the open discussion', async () => {
  await page.viewport(1200, 800)
  await app.openActivity(modules.fieldNotes)
  await expect.element(button('Reply').first()).toBeVisible()
  await button('Info').click()
  // `innerText` gives the entries as they are displayed, with white space between them, which the
  // pattern allows for.
  const entries = () => document.querySelector<HTMLElement>('.qx-context-menu')!.innerText
  await expect.poll(entries).toMatch(/Show replies nested\s+Last modified/)
})

test('beside the list, the form is a new discussion again after a waiting one was saved', async () => {
  await page.viewport(1200, 800)
  await download()
  app.goOffline()
  await app.openActivity(modules.fieldNotes)
  await expect.element(shownText('Field sheet.pdf')).toBeVisible()
  await button(addButton).click()
  await attach('first.txt')
  await post({ subject: 'If a<b & c', message: 'Moorhen' })
  await expect.poll(subjects).toContain('If a<b & c')
  // Beside the list the form stays on the screen after saving, so it has to be emptied; otherwise
  // the next post would overwrite the waiting one.
  await expect.element(field('Subject')).toHaveValue('')
  await button('If a<b & c').click()
  await expect.element(shownText('first.txt')).toBeVisible()
  await post({ subject: 'First, again', message: 'Moorhen' })
  await expect.element(field('Subject')).toHaveValue('')
  await button('First, again').click()
  await expect.element(field('Subject')).toHaveValue('First, again')
  await post({ subject: 'First, edited', message: 'Moorhen' })
  await expect.element(field('Subject')).toHaveValue('')
  await post({ subject: 'Second', message: 'Two' })
  // The first discussion was saved three times and is still one record, under its last subject.
  await expect.poll(waitingSubjects).toEqual(['First, edited', 'Second'])

  // The third discussion is still being written when a synchronisation reloads the list.
  await expect.element(field('Subject')).toHaveValue('')
  await write({ subject: 'Third', message: 'Three' })
  app.goOnline()
  await app.qx.$qxaModForumSync.sync({ instance: 2, userid: 3 })
  // Waits for the reloaded list, so that the checks below see the form after the reload and not
  // before it.
  await expect.element(shownText('Discussions: 7')).toBeVisible()
  await expect.element(field('Subject')).toHaveValue('Third')
  // An "OK" button would mean that the reload had asked whether to drop the text.
  await expect.element(button('OK')).not.toBeInTheDocument()
  expect(await postsOnSite('Moorhen')).toMatchObject([{ files: ['first.txt'] }])
})

test.each([
  ['an empty form closes', ''],
  ['what is being typed stays', 'Second'],
])('beside the list, %s when the site takes no more discussions', async (_, subject) => {
  await page.viewport(1200, 800)
  await app.openActivity(modules.fieldNotes)
  await button(addButton).click()
  await write({ subject, message: subject })
  // A forum of this type takes no further discussions, so the refresh removes the button that adds
  // one.
  await practiceSite.change({ forums: { 2: { type: 'single' } } })
  await chooseFromMenu('Refresh discussions')
  await expect.element(button(addButton)).not.toBeInTheDocument()
  // `elements()` gives an empty array at once if no field is left, which is what the empty form
  // expects. This `subjects` hides the function of the same name.
  const subjects = field('Subject').elements() as HTMLInputElement[]
  expect(subjects.map(({ value }) => value)).toEqual(subject ? [subject] : [])
})

test('the editor of a discussion that has been sent meanwhile says so, and goes back', async () => {
  await app.openActivity(modules.fieldNotes)
  // No waiting discussion has the time 5, which is the situation after another window has sent it.
  await app.qx.$qxNavigation.go(newDiscussionState, { ...fieldNotes, timecreated: 5 })
  await expect.element(shownText('The content you are editing has been synced.')).toBeVisible()
  await waitForState(app.qx, 'site.mod_forum')
})

test('a downloaded forum is read offline with its pictures', async () => {
  await download()
  // Takes away both the site's answers and the connection, so that a request that is made
  // regardless cannot bring the pictures.
  await practiceSite.fault({ status: 502 })
  app.goOffline()
  await app.restart()
  await app.openActivity(modules.fieldNotes)
  await row('Whose eggs').click()
  for (const name of ['The north bank of the pond', 'Picture of Oliver Grant']) {
    const picture = page.getByAltText(name).visible().first()
    // An image that fails to load still has its alternative text. Only a natural width above 0
    // shows that its data was there and could be decoded.
    await expect.poll(() => (picture.query() as HTMLImageElement)?.naturalWidth).toBeGreaterThan(0)
  }
})

test('a download lacks what is gone from the site, but nothing that may still come', async () => {
  // The same server under another host name, so that one picture lies outside the site's own
  // address and the other within it. Neither exists.
  const missing = `${practiceSite.url.replace('127.0.0.1', 'localhost')}/pluginfile.php/x.png`
  const message = `<img src="${missing}"><img src="${practiceSite.url}/pluginfile.php/1/x.png">`
  await app.qx.$qxaModForum.replyPostOnline(
    { postid: 1, discussionid: 1, forumid: 1 },
    { subject: 'Re', message, options: {} },
  )
  await download()
  expect(await practiceSite.requests('x.png')).not.toEqual([])

  const siteId = (await app.qx.$qxSitesManager.getSite()).getId()
  // Files already on the device would not be fetched again, and the faults set below would never
  // be met.
  await app.qx.$qxFilepool.removeFilesByComponent(siteId, 'qxaModForum')
  await practiceSite.fault({ on: 'forum/attachment', status: 404 })
  await download()
  await practiceSite.clearFaults()
  // The 404 above means that the file is gone, and the download succeeds without it. A 502 says
  // nothing about the file, so the download has to fail and be tried again.
  await practiceSite.fault({ on: 'forum/attachment', status: 502 })
  await expect(download()).rejects.toBeUndefined()
})

test('an attachment without a time has that of its post, so that a replaced one is noticed', async () => {
  const { files } = await practiceSite.state()
  await practiceSite.change({ files: files.map((file) => ({ ...file, timemodified: 0 })) })
  const posts = await app.qx.$qxaModForum.getDiscussionPosts(1)
  const [post] = posts.filter(({ attachments }) => attachments?.length)
  // The site gives 0 as the time of each file here, so `getDiscussionPosts` fills in the time at
  // which the post was modified.
  expect(post.attachments?.[0].timemodified).toBe(post.modified)
})

test('a download holds twenty discussions, and a new post changes its time', async () => {
  await download(modules.debate)
  // Twenty are two pages of ten, and posts are requested once for each discussion. The forum
  // itself has more.
  expect(await practiceSite.requests('mod_forum_get_forum_discussion_posts')).toHaveLength(20)

  const { $qxaModForumPrefetchHandler: handler, $qxSitesManager: sites } = app.qx
  const module = await app.findModule(modules.fieldNotes)
  const at = { module, courseId: 2, site: await sites.getSite() }
  const before = await handler.getTimemodified(at)
  await app.qx.$qxaModForum.replyPostOnline(
    { postid: 1, discussionid: 1, forumid: 1 },
    { subject: 'Re', message: 'New', options: {} },
  )
  // Without this the second time could be worked out from the cached answers, and the reply would
  // go unnoticed.
  await handler.invalidateContent(at)
  expect(await handler.getTimemodified(at)).toBeGreaterThan(before)
})

test('links open a forum and a discussion', async () => {
  const follow = (path: string) =>
    app.qx.$qxContentLinksHelper.handleLink(`${practiceSite.url}/mod/forum/${path}`)
  await follow(`view.php?id=${modules.fieldNotes}`)
  await expect.poll(subjects).toContain('Heron on the jetty')
  // Such a link names the discussion but neither the forum nor the module, and yet replying has to
  // work.
  await follow(`discuss.php?d=${temperatures}#p14`)
  await button('Reply').click()
  await post({ message: 'From a link' })
  await expect.poll(authors).toBe('Maya Maya')
})
