/*
 * Tests the competency screens and handlers in a booted program against a practice site, whose
 * data, settings and faults a test can change. Each test gets its own `qx` and has its sites
 * forgotten afterwards. The screen tests sign in and navigate through `open` and then look for
 * visible text, while the handler tests call the handlers directly, one of them counting the reads
 * behind the answers.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Services } from '@/kernel/services'
import { openSignedIn } from '@/testing/application'
import { bootForTest } from '@/testing/boot'
import { practiceSite } from '@/testing/practice-site'
import { button, shownText, waitForState } from '@/testing/screens'
import { forgetSites, signIn } from '@/testing/signed-in'

/**
 * Ids as the practice site numbers them. They overlap between kinds: 3 is a user, a competency and
 * a plan, so a mixed-up argument may still find a record.
 */
const biology = 2
const [maya, oliver, priya] = [3, 5, 6]
const [microscope, safety, reasoning] = [3, 4, 6]
const [activePlan, submittedPlan, completedPlan] = [1, 2, 3]
let qx: Services

// `void` drops the assigned value, because Vitest gives a meaning to what a beforeEach hook
// returns.
beforeEach(() => void (qx = bootForTest()))
afterEach(() => forgetSites(qx))

describe('the screens', () => {
  // The width picks the layout: at the default of 400 a list and its details take turns, and at
  // 1200 they stand side by side.
  async function open(state: string, params: Record<string, number>, user?: string, width = 400) {
    await page.viewport(width, 800)
    await openSignedIn(qx, user)
    await qx.$qxNavigation.go(state, params)
  }

  const see = (text: string | RegExp) => expect.element(shownText(text)).toBeVisible()
  const views = async () =>
    (await practiceSite.requests('core_competency_user')).map(({ called }) => called)

  test('a plan and a rating both wait for review, under different numbers', async () => {
    await open('site.learningplan', { id: submittedPlan })
    await see('Waiting for review')
    await qx.$qxNavigation.go('site.competency', { planid: activePlan, competencyid: reasoning })
    await see('Review status')
    await see('Waiting for review')
  })

  // The completed plan is logged through another function than the active one, which covers both
  // branches of logCompetencyInPlanView.
  test.each([
    [{ planid: activePlan }, 'viewed_in_plan'],
    [{ planid: completedPlan }, 'plan_viewed'],
    [{ courseid: biology }, 'viewed_in_course'],
  ])('a competency in %j has no review row, and logs one "%s"', async (place, view) => {
    await open('site.competency', { ...place, competencyid: safety })
    await see("The competency rating was manually set in the course 'Introduction to Biology'.")
    // query() answers at once without waiting, so this check means something only after the rating
    // above has appeared.
    expect(shownText('Review status').query()).toBeNull()

    await practiceSite.change({ competencies: { [safety]: { description: 'Changed' } } })
    await button('Refresh').click()
    await see('Changed')
    // Polled, as the log request may arrive later than the text. One name after two reads of the
    // page: a refresh must not count as another view.
    await expect.poll(views).toEqual([`core_competency_user_competency_${view}`])
  })

  test("a teacher's refresh reads the student's competency again", async () => {
    const params = { courseid: biology, competencyid: microscope, userid: oliver }
    await open('site.competency', params, 'teacher')
    await see('Oliver Grant')
    // The cache key contains the user id. A refresh that left out `oliver` would drop the
    // teacher's own entry, and the old evidence would stay on the screen.
    await practiceSite.change({ evidence: [] })
    await button('Refresh').click()
    await see('No evidence')
  })

  test("the own ratings do not appear under somebody else's name", async () => {
    await open('site.coursecompetencies', { courseid: biology, userid: oliver })
    await see('Oliver Grant')
    await see('Using a microscope')
    // Anchored at both ends, so that only a text that is nothing but a rating counts, not a longer
    // one containing the word.
    expect(shownText(/^(Secure|Progress)$/).query()).toBeNull()
  })

  test('a wide window opens the chosen competency beside its list', async () => {
    await open('site.learningplan', { id: activePlan }, 'student', 1200)
    await shownText('Reasoning from data').click()
    await waitForState(qx, 'site.competencies.competency')
    await see(/^The ratios are right/)
  })

  test('a narrow window moves on from the list to the chosen competency', async () => {
    await open('site.competencies', { cid: biology, compid: reasoning })
    await see(/^The ratios are right/)
  })

  test('the list of an empty plan says so', async () => {
    await practiceSite.change({ learningPlans: { [activePlan]: { competencies: [] } } })
    // `pid` asks for the list of a plan, where `cid` in the test above asks for that of a course.
    await open('site.competencies', { pid: activePlan })
    await see('No competencies found')
  })
})

describe('the handlers', () => {
  // Without navOptions the answer comes from the cache or a read, with them from the options
  // themselves.
  const hasOption = (navOptions?: Record<string, boolean>) =>
    qx.$qxaCompetencyHandlers
      .coursesNav()
      .isEnabledForCourse(biology, { type: 'default' }, navOptions)
  // A course id of 0 stands for a profile opened outside any course.
  const hasEntry = (id: number, courseId: number) =>
    qx.$qxaCompetencyHandlers.learningPlan().isEnabledForUser({ id, fullname: '' }, courseId)

  // The student has plans, the teacher may read plans but has none, and in the last case the site
  // lacks one of the two needed functions.
  test.each([
    ['student', [], true],
    ['teacher', [], false],
    ['student', ['core_competency_list_course_competencies'], false],
  ])('the menu entry for the %s on a site without %j', async (user, functionsOff, expected) => {
    await practiceSite.change({ settings: { functionsOff } })
    await signIn(qx, user)
    expect(await qx.$qxaCompetencyHandlers.sideMenuNav().isEnabled?.()).toBe(expected)
  })

  test('one read decides option and profile entry, until a refresh clears either', async () => {
    await signIn(qx, 'teacher')
    const probe = vi.spyOn(qx.$qxaCompetency, 'isPluginForCourseEnabled')
    // Both answers come from one read of the course page. The teacher can manage the competencies,
    // which takes away the option but leaves the profile entry.
    expect([await hasOption(), await hasEntry(maya, biology)]).toEqual([false, true])
    expect(await hasOption({ competencies: true })).toBe(true)
    // Clears only the option's answers, so the profile entry is still known and the count stays at
    // 1.
    qx.$qxEvents.trigger('my_courses_refreshed')
    await hasEntry(maya, biology)
    expect(probe).toHaveBeenCalledTimes(1)
    // This second read fills both caches again. The profile event then clears only the entries, so
    // the next hasOption() reads nothing and the last hasEntry() makes the third read.
    await hasOption()
    qx.$qxEvents.trigger('user_profile_refreshed', { courseid: 0, userid: oliver })
    await hasOption()
    expect(probe).toHaveBeenCalledTimes(2)
    await hasEntry(maya, biology)
    expect(probe).toHaveBeenCalledTimes(3)
  })

  test('outside a course the entry needs a plan, and a failed read is tried again', async () => {
    await signIn(qx, 'teacher')
    await practiceSite.fault({ on: 'plans_page', cut: true })
    // The rejection must not be kept as an answer, or the same question for `maya` below would
    // fail again.
    await expect(hasEntry(maya, 0)).rejects.toBeTruthy()
    await practiceSite.clearFaults()
    expect([await hasEntry(maya, 0), await hasEntry(priya, 0)]).toEqual([true, false])
  })
})
