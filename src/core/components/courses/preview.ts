import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isGranted } from '@/core/util/failures'
import { promiseWorks, settleAll } from '@/core/util/promises'
import type { OptionList } from './delegate'
import type { Course, EnrolmentMethod } from './wire'

/** Milliseconds between two checks for a new enrolment, and after which they stop. */
const checkInterval = 5000
const maxWait = 60000

/** How the user stands to a course. */
export interface CourseStanding {
  course: Course
  /** Absent when the site did not tell. */
  isEnrolled?: boolean
  /** Absent when the site did not tell. */
  selfEnrolments?: EnrolmentMethod[]
  /** Absent when the user cannot enter the course, not even as a guest. */
  options?: OptionList
}

/** Finds out what the user can do with a listed course. */
export class CoursePreview {
  #guestInstanceId: number | undefined

  constructor(
    private readonly qx: Services,
    private readonly listed: Course,
  ) {}

  /**
   * Reads the course and how the user stands to it. If it cannot be read, the listed record describes it.
   * Rejects only once the user has logged out.
   */
  async read(): Promise<CourseStanding> {
    const { $qxCourses: courses } = this.qx
    const { id } = this.listed
    const reading = this.#readMethods()
    const enrolment = courses.getUserCourse(id)
    const isEnrolled = await isGranted(enrolment).catch(ignore('find the enrolment'))
    const enrolled = isEnrolled ? await enrolment : undefined
    const found = enrolled ?? (await courses.getCourse(id).catch(ignore('read the course')))
    const methods = await reading
    const canEnter = !!found || (await this.#isOpenToGuests(methods ?? []))
    return {
      course: {
        ...this.listed,
        fullname: found?.fullname || this.listed.fullname,
        summary: found?.summary || this.listed.summary,
      },
      isEnrolled,
      selfEnrolments: courses.isSelfEnrolmentEnabled()
        ? methods?.filter(({ type }) => type === 'self')
        : [],
      options: canEnter ? await this.#readOptions(!found) : undefined,
    }
  }

  async invalidate(): Promise<void> {
    const { $qxCourses: courses, $qxCoursesDelegate: delegate } = this.qx
    const { id } = this.listed
    await settleAll([
      courses.invalidateUserCourses(),
      courses.invalidateCourse(id),
      courses.invalidateCourseEnrolmentMethods(id),
      courses.invalidateUserNavigationOptionsForCourses([id]),
      courses.invalidateUserAdministrationOptionsForCourses([id]),
      this.#guestInstanceId && courses.invalidateCourseGuestEnrolmentInfo(this.#guestInstanceId),
    ])
    delegate.clearCoursesHandlers(id)
  }

  /** Waits until the site lists a new enrolment, which may take a while. Gives up silently. */
  async waitForEnrolment(isCancelled: () => boolean): Promise<void> {
    const { $qxCourses: courses } = this.qx
    const start = performance.now()
    for (;;) {
      await courses.invalidateUserCourses().catch(ignore('invalidate the course list'))
      if (await promiseWorks(courses.getUserCourse(this.listed.id))) return
      if (isCancelled() || performance.now() - start > maxWait) return
      await new Promise((resolve) => setTimeout(resolve, checkInterval))
    }
  }

  async #readMethods(): Promise<EnrolmentMethod[] | undefined> {
    const { $qxCourses: courses, $qxUtil: util } = this.qx
    if (!courses.isSelfEnrolmentEnabled() && !courses.isGuestWSAvailable()) return []
    try {
      return await courses.getCourseEnrolmentMethods(this.listed.id)
    } catch (error) {
      if (error) util.showErrorModalDefault(error, 'qx.courses.errorloadcourses')
      return undefined
    }
  }

  /** Whether guests can enter the course. Guest access that needs a password is not supported. */
  async #isOpenToGuests(methods: EnrolmentMethod[]): Promise<boolean> {
    const { $qxCourses: courses } = this.qx
    const guest = methods.findLast(({ type }) => type === 'guest')
    if (!guest || !courses.isGuestWSAvailable()) return false
    this.#guestInstanceId = guest.id
    const info = await courses.getCourseGuestEnrolmentInfo(guest.id).catch(ignore('ask for guests'))
    return !!info?.status && !info.passwordrequired
  }

  async #readOptions(isGuest: boolean): Promise<OptionList> {
    const { $qxCourses: courses, $qxCoursesDelegate: delegate, $qxSitesManager: sites } = this.qx
    const { id } = this.listed
    const { navOptions, admOptions } = await sites.forCurrentUser(courses.getOptionMaps([id]))
    return isGuest
      ? delegate.getNavHandlersForGuest(id, false, navOptions[id], admOptions[id])
      : delegate.getNavHandlersFor(id, false, navOptions[id], admOptions[id])
  }
}
