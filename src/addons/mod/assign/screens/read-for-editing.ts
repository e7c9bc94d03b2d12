import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Reading } from '@/core/components/course/activity/service'
import { qxaModAssignComponent } from '../constants'
import { gradedAt } from '../grades'
import { getSubmissionPluginText, withPlugins } from '../plugins/plugins'
import { getSubmissionObjectFromAttempt, previousSubmissionOf } from '../rules'
import type { OwnWork } from '../sync/sync'
import type { Assignment, Plugin, SubmissionStatus } from '../wire'

/** Reads unfiltered texts, since the site's display filters change words. */
const asWritten = { filter: false, cache: 'never' } as const

/** The signed-in user's submission as the form starts from it. Rejects when it cannot be edited. */
export async function readForEditing(
  qx: Services,
  assign: Assignment,
  courseId: number,
): Promise<OwnWork> {
  await qx.$qxaModAssignSubmissionDelegate.whenLoaded()
  const status = await readStatus(qx, assign)
  if (!status.lastattempt?.canedit) {
    // Updates the assignment's page, which has offered to edit what another device may have submitted.
    await qx.$qxSite.noteChange(qxaModAssignComponent)
    const action = qx.$qxLang.instant('qxa.mod_assign.editsubmission')
    return qx.$qxLang.translateAndReject('qx.core.nopermissions', { $a: action })
  }
  const waiting = await qx.$qxaModAssignOffline.getSubmission(assign.id)
  const shown = waiting ? { plugindata: waiting.plugindata } : 'nothing'
  return { assign, courseId, submission: submissionOf(assign, status), shown }
}

/** If the site does not answer, the cached status will do, unless it has texts, which are filtered. */
async function readStatus(qx: Services, assign: Assignment) {
  const { $qxaModAssign: assigns, $qxaModAssignSubmissionDelegate: plugins } = qx
  const userId = qx.$qxSite.getUserId()
  const reading = assigns.getSubmissionStatus(assign.id, userId, asWritten)
  const inTime = await unlessFailed(qx, reading)
  if (inTime) return inTime.data
  const status = await assigns.getSubmissionStatus(assign.id, userId)
  return plugins.canEditSubmissionOffline(assign, submissionOf(assign, status)) ? status : reading
}

/** The status that is being read; nothing when the site fails, or does not answer in time. */
function unlessFailed(qx: Services, reading: Promise<SubmissionStatus>) {
  return qx.$qxSite.unlessSilent(reading).catch(ignore('read the texts as they were written'))
}

/**
 * A participant's feedback of one type. Without a connection it is what was downloaded or, if that is older or
 * absent, what was `shown`.
 */
export async function readFeedbackForEditing(
  qx: Services,
  assign: Assignment,
  userId: number,
  shown: Plugin,
): Promise<Plugin> {
  if (!getSubmissionPluginText(shown)) return shown
  const read = async (how: Reading) => {
    const reading = qx.$qxaModAssign.getSubmissionStatus(assign.id, userId, how)
    return (await unlessFailed(qx, reading))?.data.feedback
  }
  const current = await read(asWritten)
  const written = current ?? (await read({ filter: false, cache: 'any-age' }))
  const isOlder = async () => gradedAt(written) < gradedAt(await read({ cache: 'any-age' }))
  if (!written || (!current && (await isOlder()))) return shown
  return written.plugins?.find(({ type }) => type === shown.type) ?? shown
}

/** The latest previous attempt, to be copied into the current one. */
export async function readPreviousForCopy(qx: Services, assign: Assignment): Promise<Plugin[]> {
  const userId = qx.$qxSite.getUserId()
  const status = await qx.$qxaModAssign.getSubmissionStatus(assign.id, userId, asWritten)
  return previousSubmissionOf(assign, status)?.plugins ?? []
}

function submissionOf(assign: Assignment, { lastattempt }: SubmissionStatus) {
  return withPlugins(assign, getSubmissionObjectFromAttempt(assign, lastattempt))
}
