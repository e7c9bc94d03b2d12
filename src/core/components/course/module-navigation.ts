/*
 * Decides which screen leads to a module. The course and section are found first, and modules of
 * the site home then go to the front page while the others go to their course. Only the target is
 * returned; navigating is left to the caller.
 */
import type { Services } from '@/kernel/services'
import type { Target } from '@/kernel/navigation/states'
import type { Site } from '@/core/sites/site'

/** The screen that opens a module; nothing if the module is on a site home that is switched off. */
export async function findTarget(
  qx: Services,
  site: Site,
  moduleid: number,
  courseId?: number,
  sectionId?: number,
): Promise<Target | undefined> {
  const { course, section } = await locate(qx, site.getId(), moduleid, courseId, sectionId)
  if (course !== site.getSiteHomeId()) {
    return { state: 'site.qx_course', params: { courseid: course, moduleid, sid: section } }
  }
  const frontpage = qx.$qxAddonManager.get('$qxaFrontpage')
  if (!frontpage || frontpage.isDisabledInSite(site)) return undefined
  // The answer is not used, but a rejection ends the search.
  await frontpage.isFrontpageAvailable(site.getId())
  return { state: 'site.frontpage', params: { moduleid } }
}

async function locate(
  qx: Services,
  siteId: string,
  moduleId: number,
  courseId?: number,
  sectionId?: number,
) {
  const { $qxCourse: course } = qx
  if (courseId) {
    // A section of 0 counts as not given and is looked up.
    const section = sectionId || (await course.getModuleSectionId(moduleId, courseId, siteId))
    return { course: courseId, section }
  }
  if (!(await course.canGetModuleWithoutCourseId(siteId))) return Promise.reject()
  return course.getModuleBasicInfo(moduleId, siteId)
}
