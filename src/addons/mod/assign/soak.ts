/*
 * Defines two kinds of random work for a soak test: students who hand in and teachers who grade.
 * Each kind reads its screens in `prepare`, acts on the device through the application's own
 * reading and synchronising code, and in `elsewhere` writes straight to the site, which can clash
 * with what the device holds. Texts carry a mark, and `find` looks for it in the site's state to
 * tell whether a piece of work has arrived. Work on the same target has the same `slot`, so the
 * device and `elsewhere` must build it alike.
 */
import type { Services } from '@/kernel/services'
import { toPlainText } from '@/core/text/markup'
import { filesAt, type SiteState, type SoakKind, type User } from '@/testing/soak/kind'
import { contentOf } from '@/testing/soak/judge'
import { maybeSync, placeOf, whileHolding } from '@/testing/soak/visit'
import { reviseFiles, reviseText } from '@/testing/soak/writing'
import { qxaModAssignComponent as component } from './constants'
import { commentsField } from './feedback/comments'
import {
  filesField,
  qxaModAssignSubmissionsGradeStore,
  qxaModAssignSubmissionsStore,
} from './sync/offline'
import { readForEditing } from './screens/read-for-editing'
import { readReview } from './screens/read-grading'
import { readSubmission } from './screens/read-submission'
import { FileHandler } from './submission/file'
import { OnlineTextHandler, textField } from './submission/onlinetext'
import { itemOf, type OwnWork } from './sync/sync'

/** Assignments to hand in: with a draft on the site; reopened; without drafts; not begun; in teams. */
const toHandIn = [115, 171, 173, 221, 172]
/** Assignments to grade: with points; with a scale and teams. */
const toGrade = [115, 172]
/**
 * `prepare` reads each of these users in each assignment of `toGrade`, so `act` picks only pairs
 * that have been read before.
 */
const students = [5, 8]

async function open(qx: Services, moduleId: number) {
  const { courseId } = await placeOf(qx, moduleId)
  return { assign: await qx.$qxaModAssign.getAssignment(courseId, moduleId), courseId }
}

/**
 * Expects the assignment's own id. The lists above hold module ids, which are compared with `cmid`
 * instead.
 */
const assignOn = ({ assignments }: SiteState, id: number) =>
  assignments.find((each) => each.id === id)

/** A student's attempts, or those of the team. */
function attemptsOn(state: SiteState, assignid: number, userid: number) {
  const { settings, submissions = [] } = assignOn(state, assignid) ?? {}
  // A team's attempt belongs to a group and not to a user, so it counts for every member of that
  // group.
  const isOfTeam = (id: number) =>
    state.groups.some((group) => group.id === id && group.members.includes(userid))
  return submissions.filter((each) =>
    settings?.teamsubmission ? isOfTeam(each.groupid) : each.userid === userid,
  )
}

interface HandedIn {
  assignid: number
  /** The submission's text without markup. */
  words?: string
  /**
   * Set for the step that submits for grading. It writes no text, so `find` checks the status
   * instead of the mark.
   */
  isSubmitStep?: boolean
}

/**
 * Revises the text and the files of a submission and saves both as one piece of work. A submission
 * without one of the two plug-ins starts from undefined text or has no files.
 */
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
  // The file session is stored under the mark, and the input below names it by the same mark, so
  // the files must be in place before the save.
  qx.$qxFileSession.setFiles(component, mark, files ?? [])
  const text = reviseText(user, mark, before)
  const input = { [filesField]: mark, [textField]: text }
  // The words are kept without markup so that `elsewhere` can send a text that reads the same but
  // carries another mark.
  const data = { assignid: assign.id, words: toPlainText(text) }
  const piece = { mark, files, data, slot: `${assign.id}` }
  await user.save({ ...piece, warnsAt: { component, id: assign.id } }, () =>
    qx.$qxaModAssignSync.saveSubmission(work, input),
  )
}

async function submit({ qx, mark, save }: User<HandedIn>, work: OwnWork) {
  const { id } = work.assign
  // A slot of its own, such as "submit 7" beside "7", keeps this step apart from the saved text,
  // while `scope` still names that text's slot.
  const piece = { mark: mark(), data: { assignid: id, isSubmitStep: true }, slot: `submit ${id}` }
  await save({ ...piece, scope: `${id}`, isUnmarked: true, warnsAt: { component, id } }, () =>
    qx.$qxaModAssignSync.submitForGrading(work, true),
  )
}

const submissions: SoakKind<HandedIn> = {
  name: 'submission',
  accounts: ['student'],
  writes: ['mod_assign_save_submission', 'mod_assign_submit_for_grading'],
  stores: [qxaModAssignSubmissionsStore],
  conflicts: ['qxa.mod_assign.warningsubmissionmodified'],

  /** Lets the teams hand in a text, too: it holds the mark by which the test recognises the work. */
  arrange({ assignments }, random) {
    const hidesFileTimes = random.chance(0.3)
    const usual = assignments.find(({ cmid }) => cmid === 171)
    // The team assignment takes over the plug-in settings of module 171, or none if that is
    // absent. In about half of the runs it also records who has submitted, which `find` consults.
    const ofTeams = {
      settings: { configs: usual?.settings.configs ?? [] },
      submittedBy: random.chance(0.5) ? {} : undefined,
    }
    // Each assignment to hand in gets `hidesFileTimes`, but only module 172 gets the team's
    // settings: for the others the condition is false, and spreading false adds nothing.
    const changes = assignments
      .filter(({ cmid }) => toHandIn.includes(cmid))
      .map(({ id, cmid }) => [id, { hidesFileTimes, ...(cmid === 172 && ofTeams) }])
    return { assignments: Object.fromEntries(changes) }
  },

  async prepare({ qx }) {
    for (const moduleId of toHandIn) await readSubmission(qx, await open(qx, moduleId))
  },

  async act(user) {
    const { qx, random } = user
    const { $qxaModAssignSync: sync } = qx
    const place = await open(qx, random.pick(toHandIn))
    await maybeSync(user, sync, itemOf(place))
    for (let edits = random.int(0, 2); edits > 0; edits--) {
      // Asked anew before each edit, because the previous one or a synchronisation may have
      // changed whether the submission can be edited.
      if (!(await readSubmission(qx, place)).canEdit) break
      // The submission is read inside the hold, so that the same hold covers both what `write`
      // starts from and its save.
      await whileHolding(user, sync, itemOf(place), async () =>
        write(user, await readForEditing(qx, place.assign, place.courseId)),
      )
      // Without this, the next read could still show the cached state from before the edit.
      await qx.$qxaModAssign.invalidateAssignment(place.courseId, place.assign)
    }
    const shown = await readSubmission(qx, place)
    // About six times in ten the work stays unsubmitted, even if it could be submitted, which
    // leaves drafts for later rounds to edit.
    if (!shown.canSubmit || random.chance(0.6)) return
    await submit(user, shown)
    await qx.$qxaModAssign.invalidateAssignment(place.courseId, place.assign)
  },

  async elsewhere({ random, mark, signIn, write, pieces }, state) {
    const cmid = random.pick(toHandIn)
    const assign = state.assignments.find((each) => each.cmid === cmid)
    if (!assign) return
    const isTeam = !!assign.settings.teamsubmission
    // In a team the writer may be another account than the one on the device, so that the shared
    // submission can change through somebody else.
    const writer = await signIn(isTeam ? random.pick(['student', 'oliver']) : 'student')
    const word = mark()
    // Often the final version of what the device has, with files of the same names and sizes.
    const draft = pieces.findLast(({ data, contents }) => data.assignid === assign.id && contents)
    const isFinal = !!draft && random.chance(0.6)
    const contents = isFinal
      ? Object.fromEntries(draft.files.map((name) => [name, `${contentOf(name)}, final`]))
      : undefined
    // The application cannot tell apart texts that read alike, so one without files has words of its own.
    const words = (isFinal && draft.data.words) || `From somewhere else: ${word}`
    // The mark sits in an attribute, so the text reads the same with any mark, while `find` still
    // sees it in the markup.
    const text = `<p title="${word}">${words}</p>`
    const work = { mark: word, data: { assignid: assign.id }, slot: `${assign.id}`, contents }
    await write(writer, { ...work, warnsAt: { component, id: assign.id } }, async () => {
      const files = contents && { [filesField]: await writer.upload(contents) }
      const plugindata = { onlinetext_editor: { text, format: 1, itemid: 0 }, ...files }
      const sent = { assignmentid: assign.id, plugindata }
      // The service reports a refused save within its answer. Throwing turns that into a failure,
      // or the work would count as written.
      const [refusal] = await writer.call('mod_assign_save_submission', sent)
      if (refusal) throw refusal.message
    })
  },

  // Only the last attempt counts, so a mark that remains in an earlier one is not found.
  find({ userid, mark, data }, state) {
    const attempt = attemptsOn(state, data.assignid, userid).at(-1)
    if (!attempt) return []
    const { id, status, text } = attempt
    const { submittedBy } = assignOn(state, data.assignid) ?? {}
    // A submit step has arrived if the attempt as a whole is submitted, or if `submittedBy` lists
    // this user under the attempt's id.
    const isSubmitted = status === 'submitted' || submittedBy?.[id]?.includes(userid)
    if (data.isSubmitStep) return isSubmitted ? [{ id }] : []
    return text.includes(mark) ? [{ id, files: filesAt(state, `/submission_files/${id}`) }] : []
  },
}

async function review(qx: Services, moduleId: number, submitId: number) {
  return readReview(qx, { ...(await open(qx, moduleId)), submitId })
}

interface Given {
  assignid: number
  userid: number
  grade: number
}

/** Reads a student's work, and grades it. */
async function give(user: User<Given>, moduleId: number, userid: number) {
  const { qx, random } = user
  const { details, grading } = await review(qx, moduleId, userid)
  if (!grading) return
  const { assign, courseId, submission, attempt } = details
  const mark = user.mark()
  const grade = random.int(1, 4)
  // Everything but the grade and the comment comes from the review that was just read. An attempt
  // number of -1 stands for the latest attempt.
  const values = {
    assignmentid: assign.id,
    userid,
    grade,
    attemptnumber: submission.attemptnumber ?? -1,
    addattempt: false,
    workflowstate: attempt?.gradingstatus ?? '',
    applytoall: grading.form.applyToAll,
    outcomes: grading.form.outcomes,
    plugindata: { [commentsField]: { text: reviseText(user, mark), format: 1 } },
  }
  // The grade is kept beside the mark because `find` compares both.
  const data = { assignid: assign.id, userid, grade }
  const piece = { mark, data, slot: `${assign.id} ${userid}` }
  await user.save({ ...piece, warnsAt: { component, id: assign.id } }, () =>
    qx.$qxaModAssignSync.submitGradingForm(values, courseId, grading),
  )
}

const grades: SoakKind<Given> = {
  name: 'grade',
  accounts: ['teacher'],
  writes: ['mod_assign_submit_grading_form'],
  stores: [qxaModAssignSubmissionsGradeStore],
  conflicts: ['qxa.mod_assign.warningsubmissiongrademodified'],
  showsOthers: true,

  async prepare({ qx }) {
    for (const moduleId of toGrade) {
      await Promise.all(students.map((userid) => review(qx, moduleId, userid)))
    }
  },

  async act(user) {
    const { qx, random } = user
    const { $qxaModAssignSync: sync } = qx
    const [moduleId, userid] = [random.pick(toGrade), random.pick(students)]
    const place = await open(qx, moduleId)
    await maybeSync(user, sync, itemOf(place))
    // `give` reads the review itself, so that reading, too, happens while the synchronisation is
    // held.
    await whileHolding(user, sync, itemOf(place), () => give(user, moduleId, userid))
    await qx.$qxaModAssign.invalidateAssignment(place.courseId, place.assign)
  },

  /** The students have replaced what the grader had read. */
  async finish(user) {
    const { $qxaModAssign: assigns, $qxaModAssignOffline: offline } = user.qx
    for (const { assignmentid, courseid, userid, isHeldBack } of await offline.grades.list()) {
      // Only grades that are held back are given again, each after a new read and with a new mark
      // and random points.
      if (!isHeldBack) continue
      // A stored grade knows the assignment's id, but `give` opens an assignment by its module id.
      const { cmid } = await assigns.getAssignmentById(courseid, assignmentid)
      await give(user, cmid, userid)
    }
  },

  async elsewhere({ random, mark, signIn, write }, state) {
    const [cmid, userid] = [random.pick(toGrade), random.pick(students)]
    const assign = state.assignments.find((each) => each.cmid === cmid)
    if (!assign) return
    const { id: assignid, settings } = assign
    const writer = await signIn('teacher')
    const [word, grade] = [mark(), random.int(1, 4)]
    const text = `<p title="${word}">Graded elsewhere</p>`
    // Built as in `give`, from the assignment and the student: for assignment 3 and user 5 both
    // use "3 5".
    const work = { mark: word, data: { assignid, userid, grade }, slot: `${assignid} ${userid}` }
    // Goes directly to the web service and grades this student alone, even in a team. With a
    // marking workflow the grade is released at once.
    await write(writer, { ...work, warnsAt: { component, id: assignid } }, () =>
      writer.call('mod_assign_save_grade', {
        assignmentid: assignid,
        userid,
        grade,
        attemptnumber: -1,
        addattempt: 0,
        workflowstate: settings.markingworkflow ? 'released' : '',
        applytoall: 0,
        plugindata: { [commentsField]: { text, format: 1 } },
      }),
    )
  },

  find({ mark, data: { assignid, userid, grade } }, state) {
    // Both must match. Few different grades are given, so equal points alone could come from
    // another piece of work, and the comment alone would not show that the points arrived.
    const given = assignOn(state, assignid)?.grades[userid]
    return given?.grade === grade && given.comment.includes(mark) ? [{ id: userid }] : []
  },
}

export default [submissions, grades]
