import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { userConfirms } from '@/core/util-service/confirm'
import { isGranted, wordsFor } from '@/core/util/failures'
import { promiseWorks } from '@/core/util/promises'
import type { LinkParams } from '../contentlinks/handler'
import { qxCoursesEventMyCoursesUpdated } from './constants'
import { enrol } from './enrolment'

const enrolmentPage = /(\/enrol\/index\.php)|(\/course\/enrol\.php)/

/** Milliseconds that a site is given to finish an enrolment before the course is opened. */
const enrolmentDelay = 4000

/** The parameters of the course screen that a link asks for. */
export function toCourseParams({ id, sectionid, section }: LinkParams) {
  const sectionnumber = parseInt(section, 10)
  return {
    courseid: parseInt(id, 10),
    sid: parseInt(sectionid, 10) || null,
    ...(!Number.isNaN(sectionnumber) && { sectionnumber }),
  }
}

/** Gets the user into a linked course of the current site, enrolling them if the course allows it. */
export class CourseEntrance {
  constructor(
    private readonly qx: Services,
    private readonly courseId: number,
    private readonly url: string,
  ) {}

  /** Gets the user into the course. Resolves to whether it can be opened; if not, the user has been told. */
  async enter(): Promise<boolean> {
    const enrolment = isGranted(this.qx.$qxCourses.getUserCourse(this.courseId))
    // If the site does not tell, open the course: its screen says what is wrong.
    const canOpen = enrolment.catch(ignore('ask for the enrolment', () => true))
    if (await this.#withLoading(canOpen)) return true

    const { canEnrol, reason } = await this.#withLoading(this.#checkSelfEnrolment())
    if (canEnrol && (await this.#wantsEnrolment())) return this.#enrol()

    const sections = this.qx.$qxCourse.getSections(this.courseId, false, true)
    if (await this.#withLoading(promiseWorks(sections))) return true
    if (!canEnrol) await this.#offerBrowser(reason)
    return false
  }

  /**
   * Whether the user can enrol here. Not if several self-enrolments are active, as the link does not say
   * which one is meant.
   */
  async #checkSelfEnrolment(): Promise<{ canEnrol: boolean; reason?: unknown }> {
    const { $qxCourses: courses } = this.qx
    if (!courses.isSelfEnrolmentEnabled()) return { canEnrol: false }
    try {
      const methods = await courses.getCourseEnrolmentMethods(this.courseId)
      const active = methods.filter(({ type, status }) => type === 'self' && status === true)
      return { canEnrol: active.length === 1 }
    } catch (reason) {
      logFailure('Could not read the enrolment methods', reason)
      return { canEnrol: false, reason }
    }
  }

  async #wantsEnrolment(): Promise<boolean> {
    if (enrolmentPage.test(this.url)) return true
    return userConfirms(this.qx, 'qx.courses.confirmselfenrol')
  }

  async #enrol(): Promise<boolean> {
    const { $qxEvents: events, $qxSite: site } = this.qx
    if (!(await enrol(this.qx, this.courseId))) return false
    await this.#withLoading(new Promise((resolve) => setTimeout(resolve, enrolmentDelay)))
    events.triggerEverywhere(qxCoursesEventMyCoursesUpdated, site.getId() ?? '')
    return true
  }

  async #offerBrowser(reason: unknown) {
    const { $qxLang: language, $qxSite: site } = this.qx
    const isAgreed = await userConfirms(this.qx, 'qx.core.twoparagraphs', {
      p1: wordsFor(reason) || language.instant('qx.courses.notenroled'),
      p2: language.instant('qx.core.confirmopeninbrowser'),
    })
    if (isAgreed) await site.openInBrowserWithAutoLogin(this.url)
  }

  /** Rejects once the user has logged out: the next user must neither be enrolled nor see the course. */
  #withLoading<T>(work: Promise<T>): Promise<T> {
    const loading = this.qx.$qxUtil.showModalLoading()
    return this.qx.$qxSitesManager.forCurrentUser(work).finally(() => loading.dismiss())
  }
}
