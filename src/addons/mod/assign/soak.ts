import type { Services } from '@/kernel/services'
import { filesAt, type SiteState, type SoakKind, type User } from '@/testing/soak/kind'
import { maybeSync, placeOf, whileHolding } from '@/testing/soak/visit'
import { reviseFiles, reviseText } from '@/testing/soak/writing'
import { qxaModAssignComponent as component } from './constants'
import { commentsField } from './feedback/comments'
import { qxaModAssignSubmissionsGradeStore, qxaModAssignSubmissionsStore } from './sync/offline'
import { readForEditing } from './screens/read-for-editing'
import { readGrading } from './screens/read-grading'
import { readSubmission } from './screens/read-submission'
import { FileHandler, filesField } from './submission/file'
import { OnlineTextHandler, textField } from './submission/onlinetext'
import { itemOf, type OwnWork } from './sync/sync'

/** With a draft on the site; reopened; without drafts; not begun. */
const toHandIn = [115, 171, 173, 221]
/** With points; with a scale and teams. */
const toGrade = [115, 172]
const students = [5, 8]

async function open(qx: Services, moduleId: number) {
  const { courseId } = await placeOf(qx, moduleId)
  return { assign: await qx.$qxaModAssign.getAssignment(courseId, moduleId), courseId }
}

const assignOn = ({ assignments }: SiteState, id: number) =>
  assignments.find((each) => each.id === id)

interface HandedIn {
  assignid: number
  isSubmitStep?: boolean
}

async function write(user: User<HandedIn>, work: OwnWork) {
  const { qx } = user
  const { assign, submission } = work
  const pluginOf = (type: string) => submission.plugins.find((each) => each.type === type)
  const [textPlugin, filePlugin] = [pluginOf('onlinetext'), pluginOf('file')]
  const before =
    textPlugin && (await new OnlineTextHandler(qx).getText(assign, submission, textPlugin))
  const files =
    filePlugin &&
    (await reviseFiles(
      user,
      await new FileHandler(qx).listFiles(assign, submission, filePlugin),
      3,
    ))
  const mark = user.mark()
  qx.$qxFileSession.setFiles(component, mark, files ?? [])
  const input = { [filesField]: mark, [textField]: reviseText(user, mark, before) }
  const piece = { mark, files, data: { assignid: assign.id }, slot: `${assign.id}` }
  await user.save({ ...piece, warnsAt: { component, id: assign.id } }, () =>
    qx.$qxaModAssignSync.saveSubmission(work, input),
  )
}

async function submit({ qx, mark, save }: User<HandedIn>, work: OwnWork) {
  const { id } = work.assign
  const piece = { mark: mark(), data: { assignid: id, isSubmitStep: true }, slot: `submit ${id}` }
  await save({ ...piece, isUnmarked: true, warnsAt: { component, id } }, () =>
    qx.$qxaModAssignSync.submitForGrading(work, true),
  )
}

const submissions: SoakKind<HandedIn> = {
  name: 'submission',
  accounts: ['student'],
  writes: ['mod_assign_save_submission', 'mod_assign_submit_for_grading'],
  stores: [qxaModAssignSubmissionsStore],
  conflicts: ['qxa.mod_assign.warningsubmissionmodified'],

  async prepare({ qx }) {
    for (const moduleId of toHandIn) await readSubmission(qx, await open(qx, moduleId))
  },

  async act(user) {
    const { qx, random } = user
    const { $qxaModAssignSync: sync } = qx
    const place = await open(qx, random.pick(toHandIn))
    await maybeSync(user, sync, itemOf(place))
    for (let edits = random.int(0, 2); edits > 0; edits--) {
      if (!(await readSubmission(qx, place)).canEdit) break
      await whileHolding(user, sync, itemOf(place), async () =>
        write(user, await readForEditing(qx, place.assign, place.courseId)),
      )
      await qx.$qxaModAssign.invalidateAssignment(place.courseId, place.assign)
    }
    const shown = await readSubmission(qx, place)
    if (!shown.canSubmit || random.chance(0.6)) return
    await submit(user, shown)
    await qx.$qxaModAssign.invalidateAssignment(place.courseId, place.assign)
  },

  find({ userid, mark, data }, state) {
    const attempt = assignOn(state, data.assignid)?.submissions.findLast(
      (each) => each.userid === userid,
    )
    if (!attempt) return []
    const { id, status, text } = attempt
    if (data.isSubmitStep) return status === 'submitted' ? [{ id }] : []
    return text.includes(mark) ? [{ id, files: filesAt(state, `/submission_files/${id}`) }] : []
  },
}

async function readReview(qx: Services, moduleId: number, submitId: number) {
  const details = await readSubmission(qx, { ...(await open(qx, moduleId)), submitId })
  return { details, grading: await readGrading(qx, details) }
}

const grades: SoakKind<{ assignid: number; userid: number; grade: number }> = {
  name: 'grade',
  accounts: ['teacher'],
  writes: ['mod_assign_submit_grading_form'],
  stores: [qxaModAssignSubmissionsGradeStore],
  conflicts: ['qxa.mod_assign.warningsubmissiongrademodified'],

  async prepare({ qx }) {
    for (const moduleId of toGrade) {
      await Promise.all(students.map((userid) => readReview(qx, moduleId, userid)))
    }
  },

  async act(user) {
    const { qx, random } = user
    const { $qxaModAssignSync: sync } = qx
    const [moduleId, userid] = [random.pick(toGrade), random.pick(students)]
    const place = await open(qx, moduleId)
    const { id: assignid } = place.assign
    await maybeSync(user, sync, itemOf(place))
    await whileHolding(user, sync, itemOf(place), async () => {
      const { details, grading } = await readReview(qx, moduleId, userid)
      if (!grading) return
      const mark = user.mark()
      const grade = random.int(1, 4)
      const values = {
        assignmentid: assignid,
        userid,
        grade,
        attemptnumber: details.submission.attemptnumber ?? -1,
        addattempt: false,
        workflowstate: details.attempt?.gradingstatus ?? '',
        applytoall: grading.form.applyToAll,
        outcomes: grading.form.outcomes,
        plugindata: { [commentsField]: { text: reviseText(user, mark), format: 1 } },
      }
      const piece = { mark, data: { assignid, userid, grade }, slot: `${assignid} ${userid}` }
      await user.save({ ...piece, warnsAt: { component, id: assignid } }, () =>
        sync.submitGradingForm(values, place.courseId),
      )
    })
    await qx.$qxaModAssign.invalidateAssignment(place.courseId, place.assign)
  },

  find({ mark, data: { assignid, userid, grade } }, state) {
    const given = assignOn(state, assignid)?.grades[userid]
    return given?.grade === grade && given.comment.includes(mark) ? [{ id: userid }] : []
  },
}

export default [submissions, grades]
