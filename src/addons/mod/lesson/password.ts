import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { LeftOut } from '@/core/components/course/prefetch/incomplete-download'
import { qxCoreDontShowError } from '@/core/constants'
import { accountIdOf } from '@/core/sites/fresh-view'
import { textOfFailure } from '@/core/util/failures'
import { needsOnlyPassword } from './rules'
import type { AccessInformation, LessonRecord } from './wire'

export interface GatheredAccess {
  accessinfo: AccessInformation
  /** `password` and `lesson` are set only for a protected lesson. */
  password?: string
  lesson?: LessonRecord
}

/** Reads the lesson with a password, and stores that once the site has accepted it. */
export async function validatePassword(
  { $qxaModLesson: lessons }: Services,
  lessonId: number,
  password: string,
  how: Reading = {},
) {
  const lesson = await lessons.getLessonWithPassword(lessonId, { ...how, password })
  await lessons.storePassword(lesson.id, password, how.siteId)
  return { lesson, password }
}

/** Opens a lesson with the stored password. Undefined when there is none, or it does not open the lesson. */
export async function tryStoredPassword(qx: Services, lessonId: number, how: Reading = {}) {
  const stored = await qx.$qxaModLesson.getStoredPassword(lessonId, how.siteId)
  if (stored === undefined) return undefined
  return validatePassword(qx, lessonId, stored, how).catch(ignore('use the stored password'))
}

/** Gets into a lesson, with the stored password or the user's answer. Fails with what prevents that. */
export async function gatherLessonPassword(
  qx: Services,
  { id: lessonId, name }: Pick<LessonRecord, 'id' | 'name'>,
  how: Reading,
  mayAsk: boolean,
): Promise<GatheredAccess> {
  const accessinfo = await qx.$qxaModLesson.getAccessInformation(lessonId, how)
  const reason = accessinfo.preventaccessreasons?.[0]
  if (!reason) return { accessinfo }
  if (!needsOnlyPassword(accessinfo)) return Promise.reject(reason.message)
  const opened = await tryStoredPassword(qx, lessonId, how)
  if (opened) return { accessinfo, ...opened }
  // A download then leaves the lesson out, and a synchronisation lets the work wait.
  if (!mayAsk) return Promise.reject(new LeftOut(reason.message))
  // Asks only the account's own user, who may have left it during a download or synchronisation.
  if (accountIdOf(how.siteId ?? '') !== qx.$qxSite.getId())
    return Promise.reject(qxCoreDontShowError)
  const password = await askPassword(qx, name)
  try {
    return { accessinfo, ...(await validatePassword(qx, lessonId, password, how)) }
  } catch (failure) {
    // Shown here, since the download of a section goes on without the lesson.
    const title = qx.$qxLang.instant('qx.core.error')
    await qx.$qxOverlays.openPopup({ title, body: textOfFailure(failure) })
    return Promise.reject(qxCoreDontShowError)
  }
}

function askPassword(qx: Services, lessonName: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const close = qx.$qxOverlays.showDialog(() => import('./ui/PasswordPrompt.vue'), {
      lessonName,
      onAnswer(password: string) {
        close()
        resolve(password)
      },
      onClose() {
        close()
        reject(qxCoreDontShowError)
      },
    })
  })
}
