import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isInvalidKey } from './records'

/**
 * Enrols the user in a course of the current site, and asks for the key where the course needs one. Tells the
 * user about a failure, and resolves to whether they are enrolled.
 */
export async function enrol(
  qx: Services,
  courseId: number,
  instanceId?: number,
  key = '',
): Promise<boolean> {
  const { $qxCourses: courses, $qxLang: language, $qxSitesManager: sites, $qxUtil: util } = qx
  const loading = util.showModalLoading()
  const enrolling = sites.forCurrentUser(courses.selfEnrol(courseId, key, instanceId))
  try {
    return await enrolling.finally(() => loading.dismiss())
  } catch (failure) {
    if (!isInvalidKey(failure)) {
      util.showErrorModalDefault(failure, 'qx.courses.errorselfenrol')
      return false
    }
    const title = language.instant('qx.courses.selfenrolment')
    const label = language.instant('qx.courses.password')
    const prompt = util.showPrompt(key && failure.message, title, label)
    const nextKey = await prompt.catch(ignore('get an enrolment key'))
    return nextKey !== undefined && enrol(qx, courseId, instanceId, nextKey)
  }
}
