import type { Services } from '@/kernel/services'
import type { Params, Target } from '@/kernel/navigation/states'
import type { Site } from '@/core/sites/site'

/** Leads from a link or a notification to a module; part of `$qxCourseHelper`. */
export class ModuleNavigation {
  constructor(private readonly qx: Services) {}

  /** A failure is shown here and rejects with nothing. */
  async getModuleCourseIdByInstance(
    instanceId: number,
    moduleType: string,
    siteId?: string,
  ): Promise<number> {
    const { $qxCourse: course, $qxUtil: util } = this.qx
    try {
      return (await course.getModuleBasicInfoByInstance(instanceId, moduleType, siteId)).course
    } catch (error) {
      util.showErrorModalDefault(error, 'qx.course.errorgetmodule')
      return Promise.reject()
    }
  }

  /** Opens the module's course, which then opens the module. A failure is shown and rejects with nothing. */
  async navigateToModule(
    moduleId: number,
    siteId?: string,
    courseId?: number,
    sectionId?: number,
  ): Promise<void> {
    const { $qxNavigation: navigation, $qxSitesManager: sites, $qxUtil: util } = this.qx
    let redirect: Params | undefined
    const find = async () => {
      const site = await sites.getSite(siteId)
      const target = await this.#findTarget(site, moduleId, courseId, sectionId)
      redirect = target && { siteid: site.getId(), ...target }
    }
    if (!(await util.perform(find, 'qx.course.errorgetmodule'))) return Promise.reject()
    // After the overlay has gone: an open editor may ask whether to leave.
    if (redirect) await navigation.go('redirect', redirect)
  }

  /** Nothing for a module of a site home that is switched off. */
  async #findTarget(
    site: Site,
    moduleid: number,
    courseId?: number,
    sectionId?: number,
  ): Promise<Target | undefined> {
    const { course, section } = await this.#locate(site.getId(), moduleid, courseId, sectionId)
    if (course !== site.getSiteHomeId()) {
      return { state: 'site.qx_course', params: { courseid: course, moduleid, sid: section } }
    }
    const frontpage = this.qx.$qxAddonManager.get('$qxaFrontpage')
    if (!frontpage || frontpage.isDisabledInSite(site)) return undefined
    await frontpage.isFrontpageAvailable(site.getId())
    return { state: 'site.frontpage', params: { moduleid } }
  }

  async #locate(siteId: string, moduleId: number, courseId?: number, sectionId?: number) {
    const { $qxCourse: course } = this.qx
    if (courseId) {
      const section = sectionId || (await course.getModuleSectionId(moduleId, courseId, siteId))
      return { course: courseId, section }
    }
    if (!(await course.canGetModuleWithoutCourseId(siteId))) return Promise.reject()
    return course.getModuleBasicInfo(moduleId, siteId)
  }
}
