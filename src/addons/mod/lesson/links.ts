/*
 * Turns links to a lesson, its reports or a user's grade into navigation inside the app. Where the
 * link itself lacks the course, section or lesson id, the module from `findModule` supplies it. An
 * opener ends in one of two ways: `openInCourse` starts the navigation itself and nothing is
 * returned, or a state with its parameters is returned to the caller.
 */
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  canFindCourse,
  numberOf,
  textOf,
  type ActivityLink,
  type Link,
  type OpenLink,
} from '@/core/components/course/activity/links'
import { wordsFor } from '@/core/util/failures'

const retakeState = 'site.mod_lesson-userretake'

function findModule(qx: Services, { params, site }: Link) {
  return qx.$qxCourse.getModuleBasicInfo(Number(numberOf(params.id)), site.getId())
}

/** Opens the lesson in its course. Not awaited, since an open editor may ask whether to leave. */
function openInCourse(qx: Services, { params, site }: Link, courseId?: number, sectionId?: number) {
  qx.$qxCourseHelper
    .navigateToModule(Number(numberOf(params.id)), site.getId(), courseId, sectionId)
    .catch(ignore('open the lesson'))
}

/**
 * The module is looked up only when the link carries a password, which is stored before the
 * navigation starts. Failures of both steps are caught, so the lesson opens in any case.
 */
async function openLesson(qx: Services, link: Link) {
  const { userpassword } = link.params
  const module =
    userpassword === undefined
      ? undefined
      : await findModule(qx, link).catch(ignore('find the lesson'))
  if (module) {
    await qx.$qxaModLesson
      .storePassword(Number(module.instance), textOf(userpassword), link.site.getId())
      .catch(ignore('store the password'))
  }
  openInCourse(qx, link, link.courseId ?? module?.course, module?.section)
}

async function openReport(qx: Services, link: Link) {
  const { action = 'reportoverview', group, userid, try: retake } = link.params
  // Any other action gives undefined before a request is made.
  if (action !== 'reportoverview' && action !== 'reportdetail') return undefined
  // Unlike in `openLesson`, a failure rejects here, since the report's parameters cannot be built
  // without the module.
  const module = await findModule(qx, link).catch((error) =>
    Promise.reject(wordsFor(error) || qx.$qxLang.instant('qxa.mod_lesson.errorprocessinglink')),
  )
  const courseid = link.courseId ?? module.course
  if (action === 'reportoverview') {
    return {
      state: 'site.mod_lesson',
      params: { module, courseid, action: 'report', group: numberOf(group) },
    }
  }
  // Without `try` the retake is 0, while `try=2` gives 2.
  const whose = { userid: numberOf(userid), retake: numberOf(retake) ?? 0 }
  return { state: retakeState, params: { courseid, lessonid: module.instance, ...whose } }
}

export const links: Record<string, ActivityLink> = {
  index: {
    pattern: /\/mod\/lesson\/view\.php.*[?&]id=\d+/,
    isEnabled: canFindCourse,
    open: openLesson,
  },
  overview: {
    pattern: /\/mod\/lesson\/report\.php.*[?&]id=\d+/,
    // The detail report is about one user, so such a link without `userid` is not enabled.
    isEnabled: (qx, link) =>
      (link.params.action !== 'reportdetail' || !!link.params.userid) && canFindCourse(qx, link),
    open: openReport,
  },
}

/** Opens another user's grade: their retakes, for those who may see reports. */
export const openGrade: OpenLink = async (qx, link) => {
  const module = await findModule(qx, link)
  // With `||`, a course id of 0 also gives way to the link's own.
  const courseid = module.course || link.courseId
  const lessonid = Number(module.instance)
  const access = await qx.$qxaModLesson.getAccessInformation(lessonid, {
    siteId: link.site.getId(),
  })
  // A user who may not see reports gets the lesson itself instead.
  if (!access.canviewreports) return openInCourse(qx, link, courseid, module.section)
  return {
    state: retakeState,
    params: { courseid, lessonid, userid: numberOf(link.params.userid) },
  }
}
