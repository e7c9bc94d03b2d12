/*
 * Boots the application with its real list of modules and checks what their registrations add up
 * to: the order of start-up processes, menu rows and options, and the screens that a link opens.
 * The first test only records registrations and runs no process. The others work on the `app` of
 * `setUpActivityTests`, whose account or practice site they change before they read the result
 * from the services or the page.
 */
import { describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { qxCoreEventCompletionModuleViewed } from '@/core/events'
import { setUpActivityTests } from '@/testing/activity'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { waitForState } from '@/testing/screens'
import { signIn } from '@/testing/signed-in'
import { modules } from './modules'

const biology = 2
const studentId = 3

test('the start-up processes run in order, and the first four block', () => {
  const registerProcess = vi.fn<(...args: [string, unknown, number?, boolean?]) => void>()
  // Never settles, so whatever waits for the start-up to finish stays pending while the
  // registrations are read.
  const neverReady = () => new Promise(() => {})
  const $qxInitDelegate = { registerProcess, executeInitProcesses() {}, ready: neverReady }
  bootForTest({ modules, services: { $qxInitDelegate } })
  // Highest priority first, and a process without one counts as 100. The sort is stable, so equal
  // priorities keep the order in which they were registered.
  const processes = registerProcess.mock.calls
    .toSorted(([, , a = 100], [, , b = 100]) => b - a)
    .map(([name, , , blocking]) => (blocking ? `${name}, blocking` : name))
  expect(processes).toEqual([
    'qxEmulator, blocking',
    'qxAppInit, blocking',
    'qxUpdateManager, blocking',
    'qxaRemoteStylesCurrent, blocking',
    'qxLogin',
    'qxFSClearTmp',
    'qxaRemoteStylesPreload',
  ])
})

describe('with an account', () => {
  const app = setUpActivityTests()

  /** The titles of the rows in the menu, which do not include the unread counts. */
  const menuRows = () =>
    [...document.querySelectorAll<HTMLElement>('.qx-sidemenu-handler')].map(({ title }) => title)

  // Asks for everything anew on each call, so that `expect.poll` can repeat it until the options
  // have settled. The delegate gets a copy of the course, so properties it sets do not end up on
  // the object from `getUserCourse`.
  async function courseOptions() {
    const { $qxCoursesDelegate: delegate, $qxLang: language } = app.qx
    const course = await app.qx.$qxCourses.getUserCourse(biology)
    const list = await delegate.getNavHandlersForCourse({ ...course }, false, true)
    return delegate.describe(list).map(({ title }) => language.instant(title))
  }

  test('the side menu lists the features in order', async () => {
    await page.viewport(1200, 800)
    // `toEqual` compares the whole list, so an additional row fails the test just as a wrong order
    // does.
    await expect
      .poll(menuRows)
      .toEqual([
        'Dashboard',
        'Site home',
        'Grades',
        'My learning plans',
        'Notifications',
        'Messages',
        'Calendar events',
        'My files',
      ])
  })

  test("a teacher sees the options of a student's profile in order", async () => {
    const { $qxUser: users, $qxUserDelegate: delegate } = app.qx
    await app.qx.$qxLoginHelper.logoutToSites()
    await signIn(app.qx, 'teacher')
    // Brings the handlers up to date with the teacher's account before the offers are read.
    await delegate.updateHandlers()
    const offers = await delegate.getProfileHandlersFor(await users.getProfile(studentId), biology)
    expect(offers.map(({ key }) => key)).toEqual([
      'qxaMessages:sendMessage',
      'qxaCompetency:learningPlan',
      'qxaMessages:addContact',
      'qxUser',
      'qxaMessages:blockContact',
      'qxaGrades:viewGrades',
      'qxaCourseCompletion:viewCompletion',
      'qxaNotes:addNote',
      'qxaBadges',
    ])
  })

  test('course options of equal priority keep their order, whichever answers first', async () => {
    const { $qxCoursesDelegate: delegate } = app.qx
    const completion = delegate.getRegistered('qxaCourseCompletion')!
    const notes = delegate.getRegistered('qxaNotes')!
    // Answers only after the practice site has, and thus later than a handler that returns its
    // answer at once.
    const late = () => practiceSite.state().then(() => true)
    // The single `false` is used up by the first call; every later call gets the delayed answer.
    vi.spyOn(completion, 'isEnabled').mockReturnValueOnce(false).mockImplementation(late)
    vi.spyOn(completion, 'isEnabledForCourse').mockImplementation(late)
    vi.spyOn(notes, 'isEnabledForCourse').mockReturnValue(true)
    // The first update disables completion; the second enables it again, but later than the notes.
    await delegate.updateHandlers()
    await delegate.updateHandlers()
    delegate.clearCoursesHandlers()
    // Completion comes before the notes, as it does in `modules`, although its answer arrives
    // last.
    expect(await courseOptions()).toEqual([
      'Competencies',
      'Participants',
      'Grades',
      'Course completion',
      'Notes',
    ])
  })

  // The content activities have the same test in the kit.
  test.each([
    ['assign', 115],
    ['choice', 125],
    ['data', 132],
    ['forum', 101],
    ['glossary', 114],
    ['lesson', 121],
    ['quiz', 113],
    ['scorm', 122],
    ['survey', 135],
  ])('a link opens the %s above its course, and viewing completes it', async (type, id) => {
    const onViewed = vi.fn()
    app.qx.$qxEvents.on(qxCoreEventCompletionModuleViewed, onViewed)
    // Starts the activity as not completed, so that the event can only come from viewing it,
    // whatever state it had before.
    await practiceSite.change({
      modules: { [id]: { completion: 'automatic', completesOnView: true, completed: null } },
    })
    await app.qx.$qxContentLinksHelper.handleLink(
      `${practiceSite.url}/mod/${type}/view.php?id=${id}`,
    )
    await expect.poll(() => onViewed).toHaveBeenCalledWith(biology)
    // The stack from the bottom up: the course, its section, then the activity on top.
    const states = app.qx.$qxNavigation.visits.map(({ state }) => state.name)
    expect(states).toEqual(['site.qx_course', 'site.qx_course-section', `site.mod_${type}`])
  })

  test('a change of account leaves nothing of the previous one on screen or blocked', async () => {
    const { qx } = app
    const complaints = vi.spyOn(console, 'error')
    // Read before the switch, because `getId` returns the teacher's site afterwards. The block
    // below is set and checked under this id.
    const student = qx.$qxSite.getId()
    const { token } = await practiceSite.signIn('teacher')
    const teacher = await qx.$qxSitesManager.storeNewSite(practiceSite.url, token)
    await page.viewport(1200, 800)
    // The student's rows and options must have appeared first. Otherwise their absence at the end
    // would prove nothing.
    await expect.poll(menuRows).toContain('My learning plans')
    await expect.poll(courseOptions).toContain('Course completion')
    await app.openActivity(101)
    qx.$qxSyncBlock.blockOperation('qxaModQuiz', 1, 'player', student)

    await qx.$qxContentLinksHelper.goInSite('site.coursesgrades', {}, teacher)
    await waitForState(qx, 'site.coursesgrades')

    expect(qx.$qxSite.getId()).toBe(teacher)
    // The screens opened for activity 101 must be gone, which leaves only the grades.
    expect(qx.$qxNavigation.visits).toHaveLength(1)
    expect(qx.$qxSyncBlock.isBlocked('qxaModQuiz', 1, student)).toBe(false)
    // An empty menu would lack the learning plans too, so a row is awaited before their absence is
    // checked.
    await expect.poll(menuRows).toContain('Dashboard')
    expect(menuRows()).not.toContain('My learning plans')
    await expect.poll(courseOptions).toEqual(['Competencies', 'Participants', 'Grades', 'Notes'])
    expect(complaints).not.toHaveBeenCalled()
  })
})
