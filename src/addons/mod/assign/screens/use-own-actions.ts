/*
 * Offers what a student can do from the submission view: open the editor, submit for grading, or
 * copy the previous attempt. Both writes take the same path: they check and ask first, run through
 * `editing.save`, reload whatever came of it, and stop there if the save did not succeed. Only
 * then does an event announce the submission to other screens.
 */
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { userConfirms } from '@/core/util-service/confirm'
import { isWriteFailure } from '@/core/util/failures'
import { confirmUpload } from './confirm-upload'
import { editState, qxaModAssignSubmittedForGradingEvent } from '../constants'
import { ownEvent } from '../events'
import { readPreviousForCopy } from './read-for-editing'
import type { SubmissionDetails } from './read-submission'

const failure = 'qxa.mod_assign.errorsavesubmission'

/**
 * What students do with their own submission. `shown` is read anew after each question, during which
 * a synchronisation may have changed the submission.
 */
export function useOwnActions(shown: () => SubmissionDetails | undefined, reload: () => unknown) {
  const qx = useServices()
  const { $qxaModAssignSubmissionDelegate: plugins, $qxUtil: util } = qx
  const editing = useEditing()
  const view = useView()

  function goToEdit({ assign, courseId }: SubmissionDetails) {
    return view.open(editState, { moduleid: assign.cmid, courseid: courseId })
  }

  async function submitForGrading(details: SubmissionDetails, isAccepted: boolean) {
    if (details.assign.requiresubmissionstatement && !isAccepted) {
      return util.showErrorModal('qxa.mod_assign.acceptsubmissionstatement', true)
    }
    if (!(await userConfirms(qx, 'qxa.mod_assign.confirmsubmission'))) return
    // Kept apart from `isSubmitted`, because a save can succeed without the submission having been
    // sent. The event follows in both cases, the message about saving only if this is true.
    let isSent = false
    const submit = async () => {
      isSent = await qx.$qxaModAssignSync.submitForGrading(shown() ?? details, isAccepted)
    }
    const isSubmitted = await editing.save(submit, failure)
    // Also after a refusal, which may be due to a submission that this screen does not show yet.
    reload()
    if (!isSubmitted) return
    announceSubmitted(details)
    if (isSent) editing.tellSaved()
  }

  async function copyPrevious(details: SubmissionDetails) {
    const { assign, previous } = details
    if (!qx.$qxApp.isOnline()) return util.showErrorModal('qx.core.networkerrormsg', true)
    // Without a previous attempt's plug-ins there is nothing to copy, so the editor opens straight
    // away.
    if (!previous?.plugins) return goToEdit(details)
    const size = plugins.getSubmissionSizeForCopy(assign, previous.plugins)
    if (!(await confirmUpload(qx, size, false))) return
    const copy = async () => {
      const reading = readPreviousForCopy(qx, assign)
      const written = await qx.$qxSitesManager.forCurrentUser(reading)
      // A write failure wraps the error that caused it. `editing.save` gets that inner error, and
      // others unchanged.
      await qx.$qxaModAssignSync
        .copyPreviousAttempt(details, written)
        .catch((error) => Promise.reject(isWriteFailure(error) ? error.error : error))
    }
    const isCopied = await editing.save(copy, failure)
    reload()
    if (!isCopied) return
    // Without drafts, saving already hands the work in. With drafts, submitting remains a separate
    // step, and an event now would come too early.
    if (!assign.submissiondrafts) announceSubmitted(details)
    await goToEdit(details)
  }

  function announceSubmitted({ assign, submission }: SubmissionDetails) {
    qx.$qxEvents.trigger(
      qxaModAssignSubmittedForGradingEvent,
      ownEvent(qx, assign.id, submission.id),
    )
  }

  return { goToEdit, submitForGrading, copyPrevious }
}
