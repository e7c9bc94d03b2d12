/*
 * Opens a link to a glossary entry on the entry's own screen, which needs the course as well. If
 * the course is not known, the entry tells its glossary, and the glossary's module tells the
 * course.
 */
import type { Services } from '@/kernel/services'
import { canFindCourse, type ActivityLink } from '@/core/components/course/activity/links'
import { wordsFor } from '@/core/util/failures'
import { entryState } from './constants'

export const entryLink: ActivityLink = {
  pattern: /\/mod\/glossary\/showentry\.php.*[&?]eid=\d+/,
  isEnabled: canFindCourse,
  async open(qx, { params, site, courseId }) {
    const entryid = parseInt(params.eid, 10)
    // With `||`, a `courseId` of 0 counts as unknown too.
    const cid = courseId || (await findCourseOfEntry(qx, entryid, site.getId()))
    return { state: entryState, params: { entryid, cid } }
  },
}

/**
 * The glossary's own message is the fallback for a failed read of the entry; an error of the
 * module lookup is passed on unchanged.
 */
async function findCourseOfEntry(qx: Services, entryId: number, siteId?: string) {
  const { glossaryid } = await qx.$qxaModGlossary
    .getEntry(entryId, { siteId })
    .catch((error) =>
      Promise.reject(wordsFor(error) || qx.$qxLang.instant('qxa.mod_glossary.errorloadingentry')),
    )
  return (await qx.$qxCourse.getModuleBasicInfoByInstance(glossaryid, 'glossary', siteId)).course
}
