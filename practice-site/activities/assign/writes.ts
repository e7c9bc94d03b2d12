/*
 * Handles the changes to assignments: saving a submission, handing in a draft and grading.
 * Students' requests act on the caller's own Work and return warnings when something is not
 * allowed; an empty list means success. Both grading requests are brought into the same form and
 * meet in saveGrade, which hands each graded student to give. A grade is stored with the
 * assignment first and reaches the gradebook only when the marking workflow, if there is one, has
 * released it.
 */
import { now } from '../../content/dates.ts'
import { saveDraft } from '../../files/drafts.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { gradeOf, setGrade } from '../../rules/gradebook.ts'
import { flag, int, optional, record, text, type Values } from '../../parameters.ts'
import { Refusal } from '../../refusal.ts'
import { complete } from '../modules.ts'
import { openAsGrader, openAssign } from './access.ts'
import { fileAreas, limitOf, type Attempt, type Work } from './records.ts'

/**
 * An `itemid` of 0 stands for a text that comes without a draft area.
 */
const editor = optional(record({ text, format: int, itemid: optional(int, 0) }))
const saveShape = {
  assignmentid: int,
  plugindata: record({ files_filemanager: optional(int), onlinetext_editor: editor }),
}

const warn = (warningcode: string, message: string) => [{ warningcode, message }]
const closed = () => warn('submissionsclosed', 'This assignment is not accepting submissions.')

/** Clients tell changes by the time, so two changes within a second must differ in it. */
const timeAfter = (earlier = 0) => Math.max(now(), earlier + 1)

/**
 * Changes the stored attempt in place. If it was last modified at 1000 and the clock still says
 * 1000, the new time is 1001.
 */
function touch(attempt: Attempt, status: string) {
  Object.assign(attempt, { status, timemodified: timeAfter(attempt.timemodified) })
}

/**
 * The checks come before anything is stored, so a closed assignment or too long a text leaves the
 * earlier submission as it was.
 */
function saveSubmission(call: Call, { assignmentid, plugindata }: Values<typeof saveShape>) {
  const { module, assign, workOf } = openAssign(call, assignmentid)
  const { files_filemanager: draftId, onlinetext_editor: written } = plugindata
  const work = workOf(call.user.id)
  if (!work.isOpen) return closed()
  const wordLimit = limitOf(assign, 'wordlimit')
  // Tags become spaces, not nothing, so that "<p>one</p><p>two</p>" counts as two words instead of
  // one.
  const words = written?.text.replace(/<[^>]*>/g, ' ').match(/\S+/g)?.length ?? 0
  // A limit of 0 means that there is none.
  if (wordLimit && words > wordLimit) {
    return warn(
      'couldnotsavesubmission',
      `The word limit is ${wordLimit}, and you have written ${words} words.`,
    )
  }
  // The attempt must exist before the files are saved, because its id is part of the paths of
  // their areas.
  const attempt = work.latest ?? work.addAttempt('new')
  if (draftId !== undefined) {
    saveDraft(call, draftId, fileAreas.file(assign, attempt), {
      maxFiles: limitOf(assign, 'maxfilesubmissions'),
      maxBytes: limitOf(assign, 'maxsubmissionsizebytes'),
    })
  }
  if (written?.itemid) saveDraft(call, written.itemid, fileAreas.onlinetext(assign, attempt))
  // A request without a text keeps the old one, but an empty text replaces it.
  attempt.text = written?.text ?? attempt.text
  // Where drafts are off, saving is already submitting, so the activity is completed below at
  // once. Otherwise completion waits for mod_assign_submit_for_grading.
  touch(attempt, assign.settings.submissiondrafts ? 'draft' : 'submitted')
  if (!assign.settings.submissiondrafts) complete(module, call.user.id)
  return []
}

interface GradingForm {
  grade: string
  attemptnumber: number
  addattempt: boolean
  workflowstate: string
  applytoall: boolean
  comment?: string
  /** Positions by grade item number. */
  outcomes?: Record<number, number>
}

function saveGrade(call: Call, assignmentid: number, userid: number, form: GradingForm) {
  const { module, workOf } = openAsGrader(call, assignmentid)
  // An empty or negative grade means no grade, while "0" is a real grade of zero.
  const grade = form.grade === '' || Number(form.grade) < 0 ? null : Number(form.grade)
  // The comparison is negated so that it also catches NaN: "abc" is not below 0, but neither is it
  // at most the maximum, and is refused.
  if (grade !== null && !(grade <= (module.maxgrade ?? 0))) {
    throw new Refusal('invalidgrade', `The grade must be between 0 and ${module.maxgrade}.`)
  }
  const work = workOf(userid)
  // Without a team, `applytoall` has no effect and only the one student is graded.
  const graded = form.applytoall && work.team ? work.team.members.map(workOf) : [work]
  for (const each of graded) give(call, each, grade, form)
  // The site does not notice that it is asked twice.
  if (form.addattempt) work.addAttempt('reopened')
}

function give({ state, user }: Call, work: Work, grade: number | null, form: GradingForm) {
  const { assign, userid } = work
  // A form without a comment keeps the earlier one; an empty comment clears it.
  const { workflowstate, comment = work.grade?.comment ?? '' } = form
  const time = timeAfter(work.grade?.time)
  assign.grades[userid] = { grade, comment, grader: user.id, time, workflowstate }
  // An unreleased grade stays in the assignment's own records and does not touch the gradebook.
  if (assign.settings.markingworkflow && workflowstate !== 'released') return
  // Outcomes that the form does not mention keep their earlier positions. The grade from
  // mod_assign_save_grade brings none, so there they all stay.
  const outcomes = { ...gradeOf(state, assign.cmid, userid)?.outcomes, ...form.outcomes }
  setGrade(state, assign.cmid, userid, { grade, feedback: comment, outcomes, time })
}

/** The form arrives as a query string inside a JSON string. */
function readGradingForm(json: string, userid: number): GradingForm {
  const fields = new URLSearchParams(JSON.parse(json))
  // For user 5, "outcome_3[5]=2" gives position 2 for item 3. Fields for other users are dropped,
  // and so are names that do not match, as Number(undefined) is NaN and equals no id.
  const outcomes = [...fields].flatMap(([name, value]) => {
    const [, itemnumber, forUser] = name.match(/^outcome_(\d+)\[(\d+)\]$/) ?? []
    return Number(forUser) === userid ? [[itemnumber, Number(value)]] : []
  })
  return {
    grade: fields.get('grade') ?? '',
    attemptnumber: Number(fields.get('attemptnumber')),
    addattempt: fields.get('addattempt') === '1',
    workflowstate: fields.get('workflowstate') ?? '',
    applytoall: fields.get('applytoall') === '1',
    comment: fields.get('assignfeedbackcomments_editor[text]') ?? undefined,
    outcomes: Object.fromEntries(outcomes),
  }
}

export const writeFunctions: Functions = {
  mod_assign_save_submission: define(saveShape, saveSubmission),

  mod_assign_submit_for_grading: define(
    { assignmentid: int, acceptsubmissionstatement: flag },
    (call, asked) => {
      const { module, assign, workOf } = openAssign(call, asked.assignmentid)
      const work = workOf(call.user.id)
      const { isOpen, latest } = work
      // `hasSubmitted` turns away a team member who submits a second time while the others are
      // still due.
      if (!isOpen || latest?.status !== 'draft' || work.hasSubmitted) return closed()
      if (assign.settings.requiresubmissionstatement && !asked.acceptsubmissionstatement) {
        return warn('couldnotsubmitforgrading', 'The submission statement was not accepted.')
      }
      const { submittedBy } = assign
      // The caller must be recorded before the next line, which reads `missingMembers` afresh. In
      // a team of 5 and 6, the attempt stays a draft after 5 submits, with 6 missing, and becomes
      // submitted after 6.
      if (submittedBy) submittedBy[latest.id] = [...(submittedBy[latest.id] ?? []), call.user.id]
      touch(latest, submittedBy && work.missingMembers.length ? 'draft' : 'submitted')
      complete(module, call.user.id)
      return []
    },
  ),

  mod_assign_submit_grading_form: define(
    { assignmentid: int, userid: int, jsonformdata: text },
    (call, { assignmentid, userid, jsonformdata }) => {
      saveGrade(call, assignmentid, userid, readGradingForm(jsonformdata, userid))
      return []
    },
  ),

  mod_assign_save_grade: define(
    {
      assignmentid: int,
      userid: int,
      grade: text,
      attemptnumber: int,
      addattempt: flag,
      workflowstate: text,
      applytoall: flag,
      plugindata: optional(record({ assignfeedbackcomments_editor: editor })),
    },
    (call, { assignmentid, userid, plugindata, ...form }) => {
      // Without a comment this is undefined, which makes give fall back on the stored one.
      const comment = plugindata?.assignfeedbackcomments_editor?.text
      saveGrade(call, assignmentid, userid, { ...form, comment })
      return null
    },
  ),
}
