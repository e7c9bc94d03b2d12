import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { withPlugins } from '../plugins/plugins'
import { getSubmissionObjectFromAttempt } from '../rules'
import type { OwnWork } from '../sync/sync'
import type { Assignment, SubmissionStatus } from '../wire'

/** The signed-in user's submission as the form starts from it. Rejects when it cannot be edited. */
export async function readForEditing(
  qx: Services,
  assign: Assignment,
  courseId: number,
): Promise<OwnWork> {
  await qx.$qxaModAssignSubmissionDelegate.ready()
  const { status, isCached } = await readStatus(qx, assign)
  if (!status.lastattempt?.canedit) {
    const action = qx.$qxLang.instant('qxa.mod_assign.editsubmission')
    return qx.$qxLang.translateAndReject('qx.core.nopermissions', { $a: action })
  }
  const waiting = await qx.$qxaModAssignOffline.getSubmission(assign.id)
  const shown = waiting ? { plugindata: waiting.plugindata } : 'nothing'
  return { assign, courseId, submission: submissionOf(assign, status), isCached, shown }
}

/** The cached status has filtered texts, and so does only for submissions that have none to edit. */
async function readStatus(qx: Services, assign: Assignment) {
  const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = qx
  const userId = qx.$qxSite.getUserId()
  try {
    const how = { filter: false, cache: 'never' } as const
    return { status: await assigns.getSubmissionStatus(assign.id, userId, how), isCached: false }
  } catch (failure) {
    logFailure('Could not read the submission as it is', failure)
    const status = await assigns.getSubmissionStatus(assign.id, userId)
    if (!plugins.canEditSubmissionOffline(assign, submissionOf(assign, status))) throw failure
    return { status, isCached: true }
  }
}

function submissionOf(assign: Assignment, { lastattempt }: SubmissionStatus) {
  return withPlugins(assign, getSubmissionObjectFromAttempt(assign, lastattempt))
}
