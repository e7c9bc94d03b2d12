/*
 * Builds the two entries that open the completion report, one on a user's profile and one among a
 * course's options, and decides where they appear. Both first check that the course tracks
 * completion and then whether the site shows the report, keeping the outcome in a cache per entry.
 * The course option is stricter about fresh data and sends its questions to the site in turn,
 * since it is asked for whole lists of courses.
 */
import { checkboxOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import { qxCoursesEventMyCoursesRefreshed } from '@/core/components/courses/constants'
import type { CourseOptionHandler } from '@/core/components/courses/delegate'
import type { ProfileHandler } from '@/core/components/user/delegate'
import { ProfileEntryCache } from '@/core/components/user/entry-cache'
import { EnabledCache } from '@/core/sites/enabled-cache'
import { limitTo } from '@/core/util/promises'

const look = { icon: checkboxOutline, title: 'qxa.coursecompletion.coursecompletion' }

/** The ways to a completion report: the user's own from a course, anybody's from their profile. */
export class CourseCompletionHandlers {
  /**
   * Keyed by course and user, as the site may show one user's report and refuse another's.
   */
  private readonly viewCompletionEnabledCache: ProfileEntryCache
  /**
   * Keyed by course alone, because this entry concerns the signed-in user.
   */
  private readonly coursesNavEnabledCache: EnabledCache
  /** A long list asks about each of its courses. Few requests at a time leave room for what the user taps. */
  readonly #inTurn = limitTo(4)

  constructor(private readonly qx: Services) {
    this.viewCompletionEnabledCache = new ProfileEntryCache(qx)
    this.coursesNavEnabledCache = new EnabledCache(qx)
    // A refreshed course list may come with other rights or settings, so the remembered answers
    // are dropped.
    qx.$qxEvents.on(qxCoursesEventMyCoursesRefreshed, () => this.clearCoursesNavCache())
  }

  clearViewCompletionCache(courseId?: number, userId?: number) {
    this.viewCompletionEnabledCache.clear(courseId, userId)
  }

  clearCoursesNavCache() {
    this.coursesNavEnabledCache.clear()
  }

  viewCompletion(): ProfileHandler {
    const { $qxaCourseCompletion: completion, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => completion.isPluginViewEnabled(),
      isEnabledForUser: async (user, courseId) => {
        const answer = this.viewCompletionEnabledCache.at(courseId, user.id)
        // Setting false first settles the answer for an untracked course, so the site need not be
        // asked about the report.
        if (!(await completion.isPluginViewEnabledForCourse(courseId))) answer.set(false)
        return answer.get(() => completion.isPluginViewEnabledForUser(courseId, user.id))
      },
      getController: (user, courseId) => (entry) => {
        Object.assign(entry, look, { class: 'qxa-coursecompletion-user-handler' })
        // A profile knows only the id of the course, so the report receives a course object with
        // nothing else in it.
        entry.action = () =>
          navigation.go('site.course-completion', { userid: user.id, course: { id: courseId } })
      },
    }
  }

  coursesNav(): CourseOptionHandler {
    const { $qxaCourseCompletion: completion, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => completion.isPluginViewEnabled(),
      isEnabledForCourse: async (courseId, access) => {
        // Guests are turned away before the lookup below, which rejects for users who are not
        // enrolled.
        if (access.type === 'guest') return false
        const answer = this.coursesNavEnabledCache.at(courseId)
        // Passing false for preferCache makes a change of the course's tracking count at once,
        // even against a remembered true; the profile entry accepts a cached course.
        if (!(await completion.isPluginViewEnabledForCourse(courseId, false))) answer.set(false)
        const ask = () => completion.isPluginViewEnabledForUser(courseId)
        // Only the question about the report waits for one of the four turns. The course lookup
        // above is not limited.
        return answer.get(() => this.#inTurn(ask))
      },
      getController: () => (option) => {
        Object.assign(option, look, { class: 'qxa-coursecompletion-mine-handler' })
        // No userid is given; the completion service then falls back to the signed-in user.
        option.action = (_event, course) => navigation.go('site.course-completion', { course })
      },
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCourseCompletionHandlers: CourseCompletionHandlers
  }
}
