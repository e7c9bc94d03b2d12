/*
 * Decides where plans and competencies are offered and fills in those entries. The answers come
 * from $qxaCompetency, and those for courses and users are cached until an event clears them. One
 * read of a course settles both its option and the profile entries of its participants, so
 * whichever is asked for first fills both caches.
 */
import { mapOutline, ribbonOutline } from 'ionicons/icons'
import type { Services } from '@/kernel/services'
import { qxCoursesEventMyCoursesRefreshed } from '@/core/components/courses/constants'
import type { CourseOptionHandler } from '@/core/components/courses/delegate'
import type { SideMenuHandler } from '@/core/components/sidemenu/delegate'
import { qxUserEventProfileRefreshed } from '@/core/components/user/constants'
import type { ProfileHandler } from '@/core/components/user/delegate'
import { EnabledCache } from '@/core/sites/enabled-cache'

/**
 * Has no title, because the side menu speaks of the user's own plans and a profile of somebody's
 * learning plans.
 */
const plansLook = { icon: mapOutline, class: 'qxa-competency-handler' }
const courseLook = { ...plansLook, icon: ribbonOutline, title: 'qxa.competency.competencies' }

/** The ways to plans and competencies: from the side menu, a course and a profile. */
export class CompetencyHandlers {
  /** By course id: whether the course has a "Competencies" entry. */
  private readonly coursesNavEnabledCache: EnabledCache
  /** By course id: whether the profiles of its participants have that entry. */
  private readonly participantsNavEnabledCache: EnabledCache
  /** By user id: whether the user has a learning plan. */
  private readonly usersNavEnabledCache: EnabledCache

  constructor(private readonly qx: Services) {
    this.coursesNavEnabledCache = new EnabledCache(qx)
    this.participantsNavEnabledCache = new EnabledCache(qx)
    this.usersNavEnabledCache = new EnabledCache(qx)
    // Each event clears only its own side. After a course refresh the profile entries keep their
    // answers, and the other way round.
    qx.$qxEvents.on(qxCoursesEventMyCoursesRefreshed, () => this.clearCoursesNavCache())
    qx.$qxEvents.on(qxUserEventProfileRefreshed, () => this.clearUsersNavCache())
  }

  clearCoursesNavCache() {
    this.coursesNavEnabledCache.clear()
  }

  /**
   * Profiles use both caches, one inside a course and one outside. The answers for all users go,
   * not only those for the refreshed one.
   */
  clearUsersNavCache() {
    this.participantsNavEnabledCache.clear()
    this.usersNavEnabledCache.clear()
  }

  sideMenuNav(): SideMenuHandler {
    return {
      // The default fixes the site id once, so that both checks ask the same site. The second is
      // needed because isPluginEnabled is also true for a user without plans.
      isEnabled: async (siteId = this.qx.$qxSite.getId()) =>
        (await this.qx.$qxaCompetency.isPluginEnabled(siteId)) && this.#hasPlans(undefined, siteId),
      getController: () => (entry) => {
        const title = 'qxa.competency.myplans'
        Object.assign(entry, plansLook, { title, state: 'site.learningplans' })
      },
    }
  }

  coursesNav(): CourseOptionHandler {
    const { $qxaCompetency: competencies, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => competencies.isPluginEnabled(),
      // Guests are refused before anything is read. With `??`, a false in navOptions is a final
      // answer, and only a missing value leads to the cache and perhaps a read.
      isEnabledForCourse: (courseId, access, navOptions) =>
        access.type !== 'guest' &&
        (navOptions?.competencies ??
          this.coursesNavEnabledCache.at(courseId).get(() => this.#probe(courseId).hasOption)),
      getController: () => (option) => {
        Object.assign(option, courseLook)
        option.action = (_event, { id }) =>
          navigation.go('site.coursecompetencies', { courseid: id })
      },
    }
  }

  learningPlan(): ProfileHandler {
    const { $qxaCompetency: competencies, $qxNavigation: navigation } = this.qx
    return {
      isEnabled: () => competencies.isPluginEnabled(),
      // Inside a course the answer depends on the course alone, so one read serves all its
      // participants. Without a course, or with id 0, it depends on whether this user has plans.
      isEnabledForUser: ({ id }, courseId) =>
        courseId
          ? this.participantsNavEnabledCache.at(courseId).get(() => this.#probe(courseId).hasEntry)
          : this.usersNavEnabledCache.at(id).get(() => this.#hasPlans(id)),
      getController: (user, courseid) => (entry) => {
        const userid = user.id
        // Follows the same distinction as isEnabledForUser, so that the entry leads to what was
        // checked there.
        if (courseid) {
          Object.assign(entry, courseLook)
          entry.action = () => navigation.go('site.coursecompetencies', { courseid, userid })
        } else {
          Object.assign(entry, plansLook, { title: 'qxa.competency.learningplans' })
          entry.action = () => navigation.go('site.learningplans', { userid })
        }
      },
    }
  }

  async #hasPlans(userId?: number, siteId?: string): Promise<boolean> {
    return (await this.qx.$qxaCompetency.getLearningPlans(userId, siteId)).length > 0
  }

  /** Reads whether a course has competencies, which decides both its option and its profile entry. */
  #probe(courseId: number) {
    const read = this.qx.$qxaCompetency.isPluginForCourseEnabled(courseId)
    // Whoever can manage the course's competencies gets no option here, but keeps the profile
    // entry: such a page gives false and true, a page without that right true twice, and no page
    // false twice.
    const hasOption = read.then((page) => !!page && !page.canmanagecoursecompetencies)
    const hasEntry = read.then(Boolean)
    // The promises are stored at once, before the read has finished, so that a question about the
    // other entry in the meantime finds this read instead of starting a second one.
    this.coursesNavEnabledCache.at(courseId).set(hasOption)
    this.participantsNavEnabledCache.at(courseId).set(hasEntry)
    return { hasOption, hasEntry }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaCompetencyHandlers: CompetencyHandlers
  }
}
