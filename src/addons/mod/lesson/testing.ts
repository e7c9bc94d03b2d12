/*
 * Helps tests with two known lessons: downloads one through the app's prefetch handler, and reads
 * retakes straight from the practice site's state, so that a test can compare both sides.
 */
import type { Services } from '@/kernel/services'
import { practiceSite } from '@/testing/practice-site'

export const geneLesson = { moduleId: 121, lessonid: 1, courseid: 2 }
export const timedLesson = { moduleId: 186, lessonid: 2, courseid: 2 }

export async function downloadLesson(qx: Services, moduleId: number, single = true) {
  const module = await qx.$qxCourse.getModule(moduleId)
  const at = { module, courseId: 2, site: await qx.$qxSitesManager.getSite() }
  await qx.$qxaModLessonPrefetchHandler.prefetch(at, single)
}

/** The student's retakes as the site has them. */
export async function retakesOnSite(lessonId: number) {
  const lesson = (await practiceSite.state()).lessons.find(({ id }) => id === lessonId)
  // A lesson that the site does not have gives an empty list.
  return lesson?.retakes.filter(({ userid }) => userid === 3) ?? []
}
