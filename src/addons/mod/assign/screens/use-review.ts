import { computed, ref } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEditing } from '@/core/components/course/activity/use-editing'
import { useScreenSync } from '@/core/components/course/activity/use-screen-sync'
import { useEvent } from '@/core/ui/events'
import { useLoadedInput } from '@/core/ui/page/loaded-input'
import { useScreenData } from '@/core/ui/page/screen-data'
import {
  qxaModAssignComponent,
  qxaModAssignEventSubmitGrade,
  qxaModAssignGradedEvent,
  type ReviewParams,
} from '../constants'
import { ownEvent } from '../events'
import type { GradingForm } from '../grades'
import { hasOwnGrades, readReview, type Grading } from './read-grading'

/** The grading form while it is edited: what is typed for points may be no number. */
export type EditedGrade = Omit<GradingForm, 'grade'> & { grade: number | string }

/** One participant's submission, and the form that grades it. */
export function useReview() {
  const qx = useServices()
  const {
    $qxaModAssign: assigns,
    $qxaModAssignFeedbackDelegate: feedback,
    $qxaModAssignSync: sync,
    $qxUtil: util,
  } = qx
  const view = useView<ReviewParams>()
  const { moduleid, courseid: courseId, submitid: submitId, blindid: blindId } = view.params
  const editing = useEditing({ hasChanged: hasDataToSave })
  const tab = ref<'submission' | 'grade'>('submission')

  const screen = useScreenData(read, {
    shows: [qxaModAssignComponent],
    invalidate,
    failure: 'qxa.mod_assign.errorgetassignment',
  })
  const { data } = screen
  const refresh = computed(() => screen.refresh.value && refreshUnlessTyped)
  const input = useLoadedInput((): EditedGrade | undefined => data.value?.grading?.form)
  const form = input.value

  view.onDestroyed(discardDrafts)
  // The form blocks no synchronisation, since a wide window always has one open beside the list.
  useScreenSync(sync, { shows: ({ instance }) => instance === data.value?.details.assign.id })

  async function read(): ReturnType<typeof readReview> {
    const assign = await assigns.getAssignment(courseId, moduleid)
    const review = await readReview(qx, { assign, courseId, submitId, blindId })
    const seen = data.value?.grading
    if (!review.grading || !seen || seen.isOutdated || !(await hasDataToSave())) return review
    // The form keeps what was typed, and so does not show a newer grade. With the times from when the form
    // was opened, saving it still notices that grade as a conflict.
    const { onlinetimemodified, onlinegradedat, shown, submittedat } = seen
    const base = { onlinetimemodified, onlinegradedat, shown, submittedat }
    return { ...review, grading: { ...review.grading, ...base } }
  }

  function invalidate(): Promise<void> {
    return assigns.invalidateAssignment(courseId, data.value?.details.assign)
  }

  /** Refreshes the screen, which fills the form anew. Asks first if that would drop changes. */
  async function refreshUnlessTyped() {
    if (!(await editing.mayDrop())) return
    input.markSaved()
    await discardDrafts()
    await screen.refresh.value?.()
  }

  function hasDataToSave(): boolean | Promise<boolean> {
    const { details, grading } = data.value ?? {}
    if (!details || !grading?.canSave) return false
    if (input.isChanged.value) return true
    return feedback.hasFeedbackDataChanged(details.assign, submitId, grading.plugins)
  }

  async function discardDrafts() {
    const { details, grading } = data.value ?? {}
    if (!details || !grading) return
    await feedback
      .discardFeedbackPluginData(details.assign.id, submitId, grading.plugins)
      .catch(ignore('discard the drafts'))
  }

  // Several reviews can be in the document, so only the one that the user sees answers.
  useEvent(qxaModAssignEventSubmitGrade, () => {
    const isShown = qx.$qxNavigation.current === view.visit
    if (isShown && data.value?.grading?.canSave) void submitGrade()
  })

  async function submitGrade() {
    const { details, grading } = data.value ?? {}
    if (!details || !grading || !form.value) return editing.leave()
    const isTyped = await hasDataToSave()
    if (!grading.isDue && !isTyped) return editing.leave()
    const { assign, submission, attempt } = details
    const { addAttempt, applyToAll, outcomes } = form.value
    const grade = gradeToSend(form.value.grade, grading)
    if (grade === undefined) return util.showErrorModal('qx.grades.badgrade', true)
    let isSent = false
    const send = async () => {
      // Nobody has decided to replace the grades of others if "Done" was pressed without a change.
      const isDecided = !grading.isDue || (isTyped && applyToAll)
      const hasOthers = !isDecided && (await hasOwnGrades(qx, details, grading))
      grading.sparesTeam = !!hasOthers
      const values = {
        assignmentid: assign.id,
        userid: submitId,
        grade,
        attemptnumber: submission.attemptnumber ?? -1,
        addattempt: addAttempt,
        workflowstate: attempt?.gradingstatus ?? '',
        applytoall: applyToAll && hasOthers === false,
        outcomes,
        plugindata: await feedback.prepareFeedbackPluginData(assign.id, submitId, grading.plugins),
      }
      isSent = await sync.submitGradingForm(values, courseId, grading)
    }
    if (!(await editing.save(send, 'qxa.mod_assign.errorsavegrade'))) {
      return grading.isOutdated && screen.refresh.value?.()
    }
    input.markSaved()
    grading.isDue = false
    await discardDrafts()
    tab.value = 'submission'
    qx.$qxEvents.trigger(qxaModAssignGradedEvent, ownEvent(qx, assign.id, submitId))
    const hasLeft = await editing.leave()
    editing.tellSaved(isSent)
    if (!hasLeft) await screen.reload()
  }

  return { ...screen, refresh, form, tab, submitGrade }
}

/** The grade that was typed; undefined if it is no number, or out of range. */
function gradeToSend(
  typed: number | string,
  { scale, maxGrade }: Grading,
): number | '' | undefined {
  if (scale) return Number(typed) || -1
  if (typeof typed === 'string') return typed ? undefined : ''
  // Without a maximum the form shows no field, so an earlier grade stays.
  return typed >= 0 && typed <= (maxGrade || typed) ? typed : undefined
}
