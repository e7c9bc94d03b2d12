import type { Services } from '@/kernel/services'
import { timestamp } from '@/core/util/times'
import { practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'

/** The practice course whose section "Reading sources" has these pages. */
export const historyId = 3
export const sourcesId = 22
export const questionsId = 222
export const mapsId = 223
export const quotingId = 224

/** Signs in and waits until the course registries know their handlers. */
export async function signInForCourses(qx: Services, username?: string) {
  const site = await signIn(qx, username)
  await Promise.all([
    qx.$qxCourseDelegate.updateHandlers(),
    qx.$qxCoursePrefetchDelegate.updateHandlers(),
  ])
  return site
}

/** Has a teacher rewrite a page, later than any download so far. */
export async function rewritePage(moduleId: number, text: string) {
  const { files } = await practiceSite.state()
  const edited = files.map((file) =>
    file.area.endsWith(`${moduleId}/mod_page/content`)
      ? { ...file, source: { text }, timemodified: timestamp() + 1 }
      : file,
  )
  await practiceSite.change({ files: edited })
}
