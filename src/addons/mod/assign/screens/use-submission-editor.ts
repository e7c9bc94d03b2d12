import { computed, onBeforeUnmount, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { confirmUpload } from './confirm-upload'
import {
  qxaModAssignSubmissionSavedEvent,
  qxaModAssignSubmittedForGradingEvent,
  type ModuleParams,
} from '../constants'
import { ownEvent } from '../events'
import type { InputData } from '../plugins/plugins'
import { readForEditing } from './read-for-editing'
import { itemOf, type OwnWork } from '../sync/sync'

/** The form for the signed-in user's submission. `getInput` reads its controls. */
export function useSubmissionEditor(getInput: () => InputData) {
  const qx = useServices()
  const {
    $qxaModAssign: assigns,
    $qxaModAssignSubmissionDelegate: plugins,
    $qxaModAssignSync: sync,
    $qxUtil: util,
  } = qx
  const view = useView<ModuleParams>()
  const { moduleid, courseid: courseId } = view.params
  const siteId = qx.$qxSite.getId()
  const work = shallowRef<OwnWork>()
  const editing = useEditing({ hasChanged })
  let release: (() => void) | undefined
  let saving: Promise<unknown> | undefined
  let isDestroyed = false

  /** The statement to accept when saving. If submissions start as drafts, it is accepted when submitting. */
  const statement = computed(() => {
    const assign = work.value?.assign
    return assign?.requiresubmissionstatement && !assign.submissiondrafts
      ? assign.submissionstatement
      : undefined
  })

  load().catch((error) => {
    if (isDestroyed) return
    util.showErrorModalDefault(error, 'qxa.mod_assign.errorgetassignment')
    void editing.leave()
  })

  // Before the unmounting, since the form's controls are gone after it.
  onBeforeUnmount(async () => {
    isDestroyed = true
    const input = getInput()
    // A save that is under way still needs the temporary files, which are deleted below.
    if (saving) await saving
    if (!work.value) return
    const { assign, submission } = work.value
    // The form may close while its files are still on the way to a silent site.
    await sync.waitForSync(sync.idOf(itemOf({ assign, courseId })), siteId)
    plugins.clearSubmissionPluginTmpData(assign, submission, input)
  })

  async function load() {
    const assign = await assigns.getAssignment(courseId, moduleid)
    release = await editing.hold(sync, itemOf({ assign, courseId }))
    work.value = await readForEditing(qx, assign, courseId)
  }

  async function hasChanged(): Promise<boolean> {
    return (
      !!work.value &&
      plugins.hasSubmissionDataChanged(work.value.assign, work.value.submission, getInput())
    )
  }

  function save() {
    saving ??= saveChanges()
      .catch(ignore('leave the editor'))
      .finally(() => (saving = undefined))
  }

  async function saveChanges() {
    const own = work.value
    if (!own || !(await hasChanged())) return editing.leave()
    const { assign, submission } = own
    const input = getInput()
    if (statement.value && !input.submissionstatement) {
      return util.showErrorModal('qxa.mod_assign.acceptsubmissionstatement', true)
    }
    if (
      !(await confirmUpload(qx, plugins.getSubmissionSizeForEdit(assign, submission, input), true))
    )
      return
    const send = () => sync.saveSubmission(own, input)
    if (!(await editing.save(send, 'qxa.mod_assign.errorsavesubmission'))) return
    // Before the event, which makes the assignment's page synchronise: the open form would hold that back.
    release?.()
    const event = ownEvent(qx, assign.id, submission.id)
    qx.$qxEvents.trigger(qxaModAssignSubmissionSavedEvent, event)
    if (!assign.submissiondrafts) qx.$qxEvents.trigger(qxaModAssignSubmittedForGradingEvent, event)
    return editing.leave()
  }

  return { work, statement, save }
}
