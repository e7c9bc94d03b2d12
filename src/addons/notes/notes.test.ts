/*
 * Checks that a note reaches the site once, goes on waiting, or comes back to its writer with a
 * reason, whatever happens to the connection, the site or the account meanwhile. The first group
 * calls the services directly, the second goes through the screens. A typical test sets a fault on
 * the practice site, adds or synchronises notes, and then compares what the site has with what
 * still waits on the device. The helpers share `qx`, which is replaced before each test and also
 * within some to play a restart, so they read it only when called.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { fillDisk } from '@/testing/full-disk'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'
import { qxaNotesOfflineNotesStore } from './offline'

const biology = 2
/**
 * Ids of people on the practice site. `amara` is the teacher who is signed in for most tests, and
 * `helen` is not enrolled in biology, so the site refuses notes about her.
 */
const [maya, amara, oliver, priya, helen] = [3, 4, 5, 6, 9]
const create = 'core_notes_create_notes'
const notEnrolled = 'The user is not enrolled in this course.'
let qx: Services

// `void` keeps the hook from returning the services, since Vitest treats a function returned by
// `beforeEach` as a cleanup.
beforeEach(() => void (qx = bootForTest()))
afterEach(() => {
  // Comes first, so that the sites are forgotten with the real clock and the real connection
  // state.
  vi.restoreAllMocks()
  return forgetSites(qx)
})

const setOnline = (isOnline: boolean) =>
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isOnline)
/**
 * Puts a note straight into the store, without the attempt to send it that `addNote` makes.
 */
const keep = (userId: number, text: string) =>
  qx.$qxaNotesOffline.saveNote(userId, biology, 'course', text)
/**
 * The id is needed when the site in question is not the current one, as after a restart or a
 * change of account.
 */
const waiting = async (siteId?: string) =>
  (await qx.$qxaNotesOffline.getAllNotes(siteId)).map(({ content }) => content)
const onSite = async () => (await practiceSite.state()).notes.map(({ content }) => content)

describe('the services', () => {
  beforeEach(async () => {
    // Some texts are translated at once, even before they have loaded.
    await qx.$qxLang.start()
    await signIn(qx, 'teacher')
  })

  test('notes wait through a restart and a new site policy, then arrive in one call', async () => {
    const siteId = qx.$qxSite.getId()
    setOnline(false)
    // False means that the note was stored instead of sent.
    expect(await qx.$qxaNotes.addNote(maya, biology, 'personal', 'First')).toBe(false)
    await qx.$qxaNotes.addNote(oliver, biology, 'site', 'Second')
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toMatch('problem connecting')
    // The site now turns the teacher's calls down until she agrees to the policy, which must not
    // cost her the notes.
    await practiceSite.change({ users: { [amara]: { hasAgreed: false } } })

    // New services stand for a restart of the app; the two notes have to come from the device's
    // storage.
    qx = bootForTest()
    setOnline(true)
    await expect(qx.$qxaNotesSync.syncAllNotes()).rejects.toContain('policy')
    expect(await waiting(siteId)).toEqual(['First', 'Second'])

    await practiceSite.change({ users: { [amara]: { hasAgreed: true } } })
    const onSynced = vi.fn()
    qx.$qxEvents.on('qxa_notes_autom_synced', onSynced)
    await qx.$qxaNotesHandlers.syncHandler().execute()
    // One request carries both notes, although they are about different people and have different
    // states.
    expect(await practiceSite.requests(create)).toHaveLength(1)
    expect((await practiceSite.state()).notes.slice(-2)).toMatchObject([
      { userid: maya, publishstate: 'personal', content: 'First' },
      { userid: oliver, publishstate: 'site', content: 'Second' },
    ])
    expect(await waiting(siteId)).toEqual([])
    expect(onSynced).toHaveBeenCalledWith({ siteid: siteId, courseid: biology, warnings: [] })
    expect(await qx.$qxaNotesSync.isSyncNeeded(biology, siteId)).toBe(true)
  })

  test.each(['an open', 'a closed'])(
    'a note of %s account arrives after an upgrade of the site has renamed the function',
    async (account) => {
      const siteId = qx.$qxSite.getId()!
      await practiceSite.change({ settings: { functionsOff: [create] } })
      // Makes the device store that the site lacks the function. When it is back, this stored
      // knowledge is out of date and stands in the way of the note.
      await qx.$qxSitesManager.updateSiteInfo(siteId)
      await keep(maya, 'Well done')
      const isOpen = account === 'an open'
      if (!isOpen) await qx.$qxSitesManager.logout()
      await practiceSite.change({ settings: { functionsOff: [] } })
      // Holds back the fresh site information for the open account, so the first synchronisation
      // still goes by the old one. It has to reject and keep the note, and can send it only after
      // the hold is lifted.
      if (isOpen) await practiceSite.fault({ on: 'core_site_get_info', hold: true })
      qx = bootForTest()
      await qx.$qxApp.ready()
      if (isOpen) {
        await expect(qx.$qxaNotesSync.syncAllNotes()).rejects.toBeTruthy()
        expect(await waiting(siteId)).toEqual(['Well done'])
        await practiceSite.clearFaults()
        await expect.poll(() => qx.$qxSite.wsAvailable(create)).toBe(true)
      }
      await qx.$qxaNotesSync.syncAllNotes()
      expect((await onSite()).at(-1)).toBe('Well done')
      expect(await waiting(siteId)).toEqual([])
    },
  )

  test('a note is kept when the call fails, and not when the site refuses it', async () => {
    // A refusal is thrown to the caller and leaves nothing behind, while the 502 below says
    // nothing about the note itself, so that one is stored. In the end only `Kept` waits.
    await expect(qx.$qxaNotes.addNote(helen, biology, 'course', 'No')).rejects.toThrow(notEnrolled)
    await practiceSite.fault({ on: create, status: 502 })
    expect(await qx.$qxaNotes.addNote(maya, biology, 'course', 'Kept')).toBe(false)
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    expect(await waiting()).toEqual(['Kept'])
  })

  test('a note that is refused when its writer has left comes back to them as a warning', async () => {
    const siteId = qx.$qxSite.getId()
    await practiceSite.fault({ on: create, hold: true })
    const adding = qx.$qxaNotes.addNote(helen, biology, 'course', 'Well done')
    // The request must have reached the site before the account changes, or the note would not be
    // caught between the two.
    await expect.poll(() => practiceSite.requests(create)).toHaveLength(1)
    await signIn(qx, 'student')
    await practiceSite.clearFaults()
    // The writer is no longer there to see an error, so the call resolves with false, and the
    // refusal waits as a warning under the teacher's site.
    expect(await adding).toBe(false)
    // The site is named because the student's is the current one by now.
    expect(await qx.$qxaNotesSync.syncNotes(biology, siteId)).toEqual([
      expect.stringMatching(/not enrolled in this course\. “Well done”$/),
    ])
  })

  test('a note whose answer was lost is not sent twice, from the form or from the store', async () => {
    // The ampersand and the line break check that notes are compared by their words and not
    // character by character.
    const texts = ['From the form', 'Ponds &\nmoss', 'Never arrived']
    // Twice the site takes the note but its answer gets lost: first for the form, then for the
    // synchronisation. The 502 further down is the opposite case, in which the third note does not
    // get there.
    await practiceSite.fault({ on: create, lose: true, times: 2 })
    expect(await qx.$qxaNotes.addNote(maya, biology, 'personal', texts[0])).toBe(false)
    await keep(oliver, texts[1])
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    await practiceSite.fault({ on: create, status: 502, times: 1 })
    expect(await qx.$qxaNotes.addNote(oliver, biology, 'course', texts[2])).toBe(false)

    expect(await qx.$qxaNotesSync.syncNotes(biology)).toEqual([])
    // Each text is there once and in this order, so the last run sent only the third note.
    expect((await onSite()).filter((text) => texts.includes(text))).toEqual(texts)
    expect(await waiting()).toEqual([])
  })

  test('a site that fails to list the notes gets new ones', async () => {
    const refuse = { errorcode: 'dmlreadexception', message: 'Error reading from database' }
    // Stays in force for the whole test. The list serves to recognise notes that have already
    // arrived, and failing to get it must not keep new ones from being sent.
    await practiceSite.fault({ on: 'core_notes_get_course_notes', refuse })
    expect(await qx.$qxaNotes.addNote(maya, biology, 'course', 'Well done')).toBe(true)
    await keep(maya, 'Late again :-)')
    await qx.$qxaNotesSync.syncNotes(biology)
    expect((await onSite()).slice(-2)).toEqual(['Well done', 'Late again :-)'])
    expect(await waiting()).toEqual([])
  })

  // Three equal notes are added, and the second meets the fault. If it arrived, sending it again
  // would make four; if it did not, taking another one for it would leave two. The clock that is a
  // day ahead shows that the device's time does not decide which.
  test.each([
    { how: 'arrived without an answer', fault: { lose: true }, clockError: 86_400_000 },
    { how: 'never arrived', fault: { status: 502 }, clockError: 0 },
  ])('a repeated text that $how is there once for each time', async ({ fault, clockError }) => {
    // Taken before the spy replaces it, since the mock calls the real clock.
    const now = Date.now
    vi.spyOn(Date, 'now').mockImplementation(() => now() + clockError)
    const add = () => qx.$qxaNotes.addNote(maya, biology, 'course', 'Late again :-)')
    await add()
    await practiceSite.fault({ on: create, times: 1, ...fault })
    expect(await add()).toBe(false)
    await add()
    await qx.$qxaNotesSync.syncNotes(biology)
    expect((await onSite()).filter((text) => text === 'Late again :-)')).toHaveLength(3)
    expect(await waiting()).toEqual([])
  })

  test('older notes of the same words do not stand for those that never arrived', async () => {
    const texts = ['From the form', 'From the store']
    const { notes } = await practiceSite.state()
    const author = { authorid: qx.$qxSite.getUserId(), created: 1 }
    const about = { courseid: biology, userid: maya, publishstate: 'course' as const }
    // The ids 900 and 901 belong to notes that were there before, with the same words, person and
    // author as the new ones.
    const older = texts.map((content, index) => ({ id: 900 + index, ...about, ...author, content }))
    await practiceSite.change({ notes: [...notes, ...older] })
    const refuse = { errorcode: 'dmlreadexception', message: 'Error reading from database' }
    // With the list refused as well, the device cannot find out which notes of these words were
    // there before the attempts.
    await practiceSite.fault({ on: 'core_notes_get_course_notes', refuse })
    await practiceSite.fault({ on: create, status: 502 })
    await keep(maya, texts[1])
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    expect(await qx.$qxaNotes.addNote(maya, biology, 'course', texts[0])).toBe(false)
    await practiceSite.clearFaults()
    await qx.$qxaNotesSync.syncNotes(biology)
    // Two older notes and two new ones. Two in all would mean that the older ones were taken for
    // the new.
    expect((await onSite()).filter((text) => texts.includes(text))).toHaveLength(4)
  })

  test("a colleague's note of the same words is not taken for the own one", async () => {
    await practiceSite.fault({ on: create, status: 502, times: 1 })
    await qx.$qxaNotes.addNote(maya, biology, 'course', 'Late again :-)')
    const { notes } = await practiceSite.state()
    const written = { courseid: biology, userid: maya, publishstate: 'course' as const }
    // Only the author sets this note apart from the waiting one. Were it accepted as proof of
    // arrival, the site would end up with one note instead of two.
    const colleague = { ...written, authorid: helen, content: 'Late again :-)', created: 1 }
    await practiceSite.change({ notes: [...notes, { id: 900, ...colleague }] })
    await qx.$qxaNotesSync.syncNotes(biology)
    expect((await onSite()).filter((text) => text === 'Late again :-)')).toHaveLength(2)
  })

  test('a note that is deleted when its synchronisation has begun is not sent', async () => {
    // Bound before the spy is set, so that the mock can still call the real method.
    const read = qx.$qxaNotes.readOwn.bind(qx.$qxaNotes)
    await keep(maya, 'Wrong person')
    // The synchronisation reads the site's notes before it sends, so deleting the note in here
    // falls between its start and its request.
    vi.spyOn(qx.$qxaNotes, 'readOwn').mockImplementation(async (...args) => {
      const [{ userid, content, created }] = await qx.$qxaNotesOffline.getAllNotes()
      await qx.$qxaNotesOffline.deleteNote(userid, content, created)
      return read(...args)
    })
    await qx.$qxaNotesSync.syncNotes(biology)
    expect([await waiting(), await practiceSite.requests(create)]).toEqual([[], []])
  })

  test('a note that is written during a synchronisation neither repeats nor stands for a waiting one', async () => {
    await keep(maya, 'Late again :-)')
    // The delay keeps the first note under way while the second, with the same text, is written.
    await practiceSite.fault({ on: create, delay: 300, times: 1 })
    const syncing = qx.$qxaNotesSync.syncNotes(biology)
    await expect.poll(() => practiceSite.requests(create)).toHaveLength(1)
    // Changes the waiting note's record, as when another course's notes are sent at the same time.
    await qx.$qxaNotesOffline.addLookAlikes([900])
    await qx.$qxaNotes.addNote(maya, biology, 'course', 'Late again :-)')
    await syncing
    expect(await waiting()).toEqual([])
    // One for the waiting note and one for the new: three would be a repeat, and one would mean
    // that the new note had stood for the waiting one.
    expect((await onSite()).filter((text) => text === 'Late again :-)')).toHaveLength(2)
  })

  test("a gateway's page is no receipt", async () => {
    // The status is a success, but the body is not the answer of the function. Taking it for one
    // would drop a note that the site does not have.
    await practiceSite.fault({ on: create, status: 200, body: { message: 'Timed out' } })
    expect(await qx.$qxaNotes.addNote(maya, biology, 'course', 'Kept')).toBe(false)
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    expect(await waiting()).toEqual(['Kept'])
  })

  test('on a site without emoji a note of one waits, and the others arrive once', async () => {
    await practiceSite.change({ settings: { refusesEmoji: true } })
    // The first note is nothing but an emoji, the second has words besides, and the third has
    // none.
    await Promise.all([keep(maya, '👍'), keep(oliver, 'Late 😀'), keep(priya, 'Late')])
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    await practiceSite.fault({ on: create, lose: true, times: 1 })
    // The lost answer falls into these runs, and neither of them may put a `Late` on the site a
    // second time.
    for (let i = 0; i < 2; i++)
      await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    // The second note arrives without its emoji; trimming removes a space that this can leave
    // behind.
    expect((await onSite()).slice(-2).map((text) => text.trim())).toEqual(['Late', 'Late'])
    expect(await waiting()).toEqual(['👍'])
    expect(await qx.$qxaNotesSync.getSyncWarnings(biology)).toHaveLength(1)
  })

  test('waiting notes are sent although the disk is full, and once only', async () => {
    await Promise.all([keep(maya, 'Well done'), keep(helen, 'Refused')])
    // Only now, since the two notes had to be stored first. From here on the device may be unable
    // to record what it has sent.
    fillDisk(qxaNotesOfflineNotesStore)
    await practiceSite.fault({ on: create, lose: true, times: 1 })
    await expect(qx.$qxaNotesSync.syncNotes(biology)).rejects.toBeTruthy()
    // The one warning is about the note on `helen`; the other had arrived in the run before,
    // although its answer was lost.
    expect(await qx.$qxaNotesSync.syncNotes(biology)).toHaveLength(1)
    expect((await onSite()).filter((text) => text === 'Well done')).toHaveLength(1)
    expect(await waiting()).toEqual([])
  })

  test('a refusal of the whole call gives all notes up, and their words back', async () => {
    await Promise.all([keep(maya, 'One'), keep(oliver, 'Two')])
    // The error concerns the call and not a single note, so each waiting note has to be given up
    // with a warning of its own that quotes its text.
    await practiceSite.fault({ on: create, refuse: { errorcode: 'nopermissions', message: 'No.' } })
    expect(await qx.$qxaNotesSync.syncNotes(biology)).toEqual([
      expect.stringMatching(/Introduction to Biology\. No\. “One”$/),
      expect.stringMatching(/“Two”$/),
    ])
    expect(await waiting()).toEqual([])
  })

  test('a note written while others are being sent waits for the next run', async () => {
    await keep(maya, 'Early')
    const send = qx.$qxaNotes.addNotesOnline.bind(qx.$qxaNotes)
    // Stores another note at the moment of sending, when the run has already collected what it
    // will send. Clearing the store by course afterwards would lose `Late` unsent.
    vi.spyOn(qx.$qxaNotes, 'addNotesOnline').mockImplementation(async (...args) => {
      await keep(oliver, 'Late')
      return send(...args)
    })
    await qx.$qxaNotesSync.syncNotes(biology)
    expect(await waiting()).toEqual(['Late'])
  })

  test('readers that share one answer each see a waiting note once, at the front', async () => {
    await keep(maya, 'Waiting')
    const read = () => qx.$qxaNotes.getNotes(biology)
    // Two reads at once can share one answer. If the waiting note were added to that shared
    // object, one of the readers would see it twice.
    for (const { coursenotes = [] } of await Promise.all([read(), read()])) {
      expect(coursenotes.map(({ offline }) => !!offline)).toEqual([true, false, false, false])
    }
  })

  test('a waiting note is listed although the site refuses to list the others', async () => {
    await keep(maya, 'Waiting')
    const refuse = { errorcode: 'nopermissions', message: 'You are not in this course.' }
    await practiceSite.fault({ on: 'core_notes_get_course_notes', refuse })
    const { coursenotes } = await qx.$qxaNotes.getNotes(biology)
    expect(coursenotes).toMatchObject([{ content: 'Waiting', offline: true }])
    // The reason is shown in a popup, while the call itself still resolves with the waiting note.
    expect(qx.$qxOverlays.popups[0].content.body).toContain('You are not in this course.')
    // An open popup would otherwise be left over for the next test.
    qx.$qxOverlays.popups[0].close()
  })

  test('a user who cannot be found is named by their id', async () => {
    // No user has the id 999, so the name has to be made from the id, without spoiling the lookup
    // of the other person.
    const notes = [999, priya].map((userid) => ({ userid, content: '', lastmodified: 0 }))
    expect(await qx.$qxaNotes.getNotesUserData(notes, biology)).toMatchObject([
      { userfullname: 'User with ID 999' },
      { userfullname: 'Priya Nair' },
    ])
    // One request for both people.
    expect(await practiceSite.requests('get_course_user_profiles')).toHaveLength(1)
  })

  // The rows follow the conditions of `isEnabledForUser`: all are met, the person is the signed-in
  // teacher, the course id is 0, and the site does not let her add notes in course 3.
  test.each([
    ['a student of the course', maya, biology, true],
    ['the own profile', amara, biology, false],
    ['a profile outside a course', maya, 0, false],
    ['a course of another teacher', maya, 3, false],
  ])('the profile action for %s', async (_, id, courseId, expected) => {
    const handler = qx.$qxaNotesHandlers.addNote()
    expect(await handler.isEnabledForUser({ id, fullname: '' }, courseId)).toBe(expected)
  })

  test('an answer that arrives after the logout does not decide for the next account', async () => {
    const option = qx.$qxaNotesHandlers.coursesNav()
    const isOffered = () => option.isEnabledForCourse(biology, { type: 'default' })
    const late = Promise.withResolvers<boolean>()
    // Replaces only the first check; the student's later one goes to the site.
    vi.spyOn(qx.$qxaNotes, 'isPluginViewNotesEnabledForCourse').mockReturnValueOnce(late.promise)
    // Not awaited, so that the teacher's check is still open during the logout and the next
    // sign-in.
    const forTeacher = isOffered()
    await qx.$qxSitesManager.logout()
    await signIn(qx, 'student')
    late.resolve(true)
    // The late answer goes to the one who asked. Had it also been cached, the student would get
    // true without a check.
    expect([await forTeacher, await isOffered()]).toEqual([true, false])
  })
})

// Here the whole app is open, so the tests reach the notes through buttons, dialogs and navigation
// as well as through the services.
describe('the screens', () => {
  beforeEach(async () => {
    await page.viewport(400, 800)
    await openSignedIn(qx, 'teacher')
  })

  const openList = () =>
    qx.$qxNavigation.go('site.notes-list', { courseid: biology, type: 'course' })

  test('notes refused in the background are reported once, when the list opens', async () => {
    await Promise.all([keep(helen, 'One'), keep(helen, 'Two'), keep(maya, 'Taken')])
    await qx.$qxaNotesSync.syncAllNotes()
    // The refused notes no longer wait. Their text now exists only in the warnings, which have to
    // last until someone sees them.
    expect(await waiting()).toEqual([])
    await openList()
    const dialog = page.getByRole('alertdialog')
    // One dialog has both warnings, so a single OK closes it.
    for (const text of ['One', 'Two'])
      await expect.element(dialog.getByText(`${notEnrolled} “${text}”`)).toBeVisible()
    await button('OK').click()
    await expect.element(shownText('Taken')).toBeVisible()
    // Showing the warnings uses them up, so opening the list again does not repeat them.
    expect(await qx.$qxaNotesSync.getSyncWarnings(biology)).toEqual([])
  })

  test('an open list shows what waits, and follows a periodic run without sending again', async () => {
    await keep(maya, 'Waiting')
    // Keeps the note waiting through the attempt to send it, so that the list has something to
    // mark as not sent.
    await practiceSite.fault({ on: create, status: 502 })
    await openList()
    await expect.element(shownText('Not sent')).toBeVisible()
    await button('Info').click()
    // The entry ignores clicks while the list loads, as it does again after the failed attempt to send.
    await vi.waitFor(() => {
      ;(button('Synchronize now').query() as HTMLElement | null)?.click()
      // The dialog with the reason proves that a click got through; until then `waitFor` runs the
      // whole step again, click included.
      expect(button('OK').elements()).toHaveLength(1)
    })
    await button('OK').click()

    await practiceSite.clearFaults()
    const before = (await practiceSite.requests(create)).length
    await qx.$qxaNotesSync.syncAllNotes()
    await expect.element(shownText('Not sent')).not.toBeInTheDocument()
    await expect.element(shownText('Waiting')).toBeVisible()
    // The one additional request is that of the periodic run. The list reads the notes again when
    // the run is done, but must not start a synchronisation of its own.
    expect(await practiceSite.requests(create)).toHaveLength(before + 1)
  })

  test('a site that keeps its callers waiting does not keep the list closed', async () => {
    // Reads the list once beforehand, so that an earlier answer can be on the device when the site
    // starts to stall.
    await qx.$qxaNotes.getNotes(biology)
    await keep(maya, 'Waiting')
    // The site asks its caller to come back after 8 seconds, once. The list has to show the
    // waiting note meanwhile, and follow when it has been sent.
    await practiceSite.fault({ on: 'get_course_notes', status: 429, retryAfter: 8, times: 1 })
    await openList()
    await expect.element(shownText('Not sent')).toBeVisible()
    await expect.element(shownText('Not sent')).not.toBeInTheDocument()
    await expect.element(shownText('Waiting')).toBeVisible()
  })

  test('the list has a note that was written on a profile it had opened', async () => {
    await openList()
    await expect.element(button('Info')).toBeVisible()
    await qx.$qxNavigation.go('site.qx_user-profile', { userid: oliver, courseid: biology })
    // Written through the service while the list lies behind the profile, so going back has to
    // bring the new note without a refresh.
    await qx.$qxaNotes.addNote(oliver, biology, 'course', 'Well done')
    await qx.$qxNavigation.back()
    await expect.element(shownText('Well done')).toBeVisible()
  })

  test('the form opens once for a double tap, and keeps its text after a refusal', async () => {
    await qx.$qxNavigation.go('site.qx_user-profile', { userid: oliver, courseid: biology })
    await expect.element(button('Add a new note')).toBeVisible()
    // The element itself is clicked, twice in a row, because a click through the page would wait
    // in between and leave the form time to load.
    const action = button('Add a new note').element() as HTMLElement
    action.click()
    action.click()
    // A locator must match a single element when it is used, so a second form would make the steps
    // below fail.
    const field = page.getByRole('textbox', { name: 'Note' })
    const send = page.getByRole('dialog').getByRole('button', { name: 'Add a new note' })
    // A single letter is not enough to enable the button.
    await field.fill('x')
    await expect.element(send).toBeDisabled()

    await field.fill('Well done')
    const refuse = { errorcode: 'nopermissions', message: 'Not today' }
    // Refuses only the first attempt. The second click sends without typing again, so it succeeds
    // only if the form has kept its text.
    await practiceSite.fault({ on: create, refuse, times: 1 })
    await send.click()
    await expect.element(shownText('Not today')).toBeVisible()
    await button('OK').click()
    await send.click()
    await expect.element(shownText('Note created')).toBeVisible()
    expect(await onSite()).toContain('Well done')
  })

  test('what was typed into the form when the tab was discarded is there again', async () => {
    await qx.$qxNavigation.go('site.qx_user-profile', { userid: oliver, courseid: biology })
    await button('Add a new note').click()
    const field = page.getByRole('textbox', { name: 'Note' })
    await field.fill('Well done')
    // Stands for the moment at which the browser hides the tab, the last chance to save what was
    // typed.
    document.dispatchEvent(new Event('visibilitychange'))
    // A copy, because cancelling the form below may remove the saved text.
    const kept = { ...sessionStorage }
    await button('Cancel').click()
    await button('OK').click()
    await expect.element(field).not.toBeInTheDocument()
    // Puts the session storage back as it was when the tab was hidden, so that the form opens as
    // it would after the tab is restored.
    Object.assign(sessionStorage, kept)
    await button('Add a new note').click()
    await expect.element(field).toHaveValue('Well done')
  })
})
