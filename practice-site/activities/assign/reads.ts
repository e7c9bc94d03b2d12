/*
 * Answers the read requests about assignments by turning stored records into the shapes that
 * clients expect. Requests about one assignment go through openAssign or openAsGrader, which yield
 * the assignment, the caller's role and a Work for each student; the describe functions then build
 * the reply from the getters of that Work. Nearly everything here leaves the state alone, but a
 * student's first look at the status stores a 'new' attempt.
 */
import type {
  Feedback,
  GradingSummary,
  LastAttempt,
  Plugin,
  SiteFile,
  Submission,
  SubmissionStatus,
} from '../../../src/addons/mod/assign/wire.ts'
import { areaOf } from '../../areas.ts'
import { describeFile, filesIn, pictureOf } from '../../files/files.ts'
import { define, type Call, type Functions } from '../../functions/define.ts'
import { formatGrade, scaleItem } from '../../rules/gradebook.ts'
import { int, list, optional, text } from '../../parameters.ts'
import { findUser, fullName } from '../../records.ts'
import { Refusal } from '../../refusal.ts'
import { defineByCourses, defineView, describeInstance } from '../modules.ts'
import { openAsGrader, openAssign } from './access.ts'
import {
  enabledPlugins,
  fileAreas,
  findAssign,
  takesSubmissions,
  type Assign,
  type Attempt,
  type Work,
} from './records.ts'

/** What graders see in place of a name; it does not follow the order of the users. */
const blindIdOf = (userid: number) => 100 + ((userid * 37) % 899)

const listFiles = (call: Call, area: string) =>
  filesIn(call.state, area).map((file) => describeFile(call.site, file))

/**
 * Without `stored` the plug-in has no editor fields at all, whereas an empty text still gives one
 * field.
 */
function describePlugin(call: Call, type: string, area: string, stored?: string): Plugin {
  const editorfields = stored === undefined ? undefined : [{ text: call.text(stored, area) }]
  return { type, name: type, fileareas: [{ files: listFiles(call, area) }], editorfields }
}

/**
 * The raw text is split off so that it does not travel with the other fields; it goes out only
 * through call.text, in the onlinetext plug-in.
 */
function describeAttempt(call: Call, assign: Assign, attempt: Attempt): Submission {
  const { text, ...fields } = attempt
  const plugins = enabledPlugins(assign, 'assignsubmission').map((type) => {
    if (type === 'file') {
      const plugin = describePlugin(call, type, fileAreas.file(assign, attempt))
      return assign.hidesFileTimes ? withoutFileTimes(plugin) : plugin
    }
    // The remaining types, such as comments, are listed by name without files or text.
    if (type !== 'onlinetext') return { type, name: type }
    return describePlugin(call, type, fileAreas.onlinetext(assign, attempt), text)
  })
  return { ...fields, plugins }
}

/**
 * Copies the files instead of changing them. The key stays with the value undefined, which
 * JSON.stringify leaves out.
 */
function withoutFileTimes({ fileareas = [], ...plugin }: Plugin): Plugin {
  const withoutTime = (file: SiteFile) => ({ ...file, timemodified: undefined })
  return {
    ...plugin,
    fileareas: fileareas.map(({ files }) => ({ files: files?.map(withoutTime) })),
  }
}

function describeLastAttempt(call: Call, work: Work): LastAttempt {
  const { assign, latest, team, isOpen } = work
  const isOwn = work.userid === call.user.id
  const { teamsubmission, blindmarking, revealidentities } = assign.settings
  const field = teamsubmission ? 'teamsubmission' : 'submission'
  // Blindness applies only to a student's view of their own work; a grader gets the missing
  // members' real ids. For a blind student they move to the other list, where user 5 becomes 100 +
  // 185 = 285 and user 25 becomes 100 + 925 % 899 = 126.
  const isBlind = isOwn && !!blindmarking && !revealidentities
  // A grader looking at a student's work sees by `caneditowner` whether it is open, while
  // `canedit` and `cansubmit` are true only for the owner. A team member who has already submitted
  // cannot do so again, although the shared attempt may still be a draft.
  return {
    [field]: latest && describeAttempt(call, assign, latest),
    submissiongroup: team?.id,
    submissiongroupmemberswhoneedtosubmit: isBlind ? [] : work.missingMembers,
    submissiongroupmemberswhoneedtosubmitblind: isBlind ? work.missingMembers.map(blindIdOf) : [],
    usergroups: work.groups.map(({ id }) => id),
    submissionsenabled: takesSubmissions(assign),
    locked: false,
    canedit: isOwn && isOpen,
    caneditowner: isOpen,
    cansubmit: isOwn && isOpen && latest?.status === 'draft' && !work.hasSubmitted,
    extensionduedate: assign.extensions[work.userid] ?? null,
    gradingstatus: work.gradingStatus,
  }
}

function describeFeedback(
  call: Call,
  { assign, module, userid, grade: given }: Work,
): Feedback | undefined {
  if (!given) return undefined
  const { grade, grader, time, comment } = given
  const points = `${formatGrade(grade)}&nbsp;/&nbsp;${formatGrade(module.maxgrade)}`
  // On a scale, the grade is a position and not a number of points.
  const shown = module.scale ? scaleItem(module.scale, grade) : points
  const criteria = `<div class="advancedgrade">Clear, accurate and within the time.</div>`
  // Feedback may exist without a grade: null goes out as "-1.00000" with nothing to display, while
  // 7.5 becomes "7.50000".
  return {
    grade: { grade: (grade ?? -1).toFixed(5), grader, timemodified: time },
    gradefordisplay: grade === null ? null : shown + (module.gradingMethod ? criteria : ''),
    gradeddate: time,
    plugins: enabledPlugins(assign, 'assignfeedback').map((type) =>
      describePlugin(
        call,
        type,
        fileAreas.feedback(assign, type, userid),
        type === 'comments' ? comment : undefined,
      ),
    ),
  }
}

function summarise(assign: Assign, everybody: Work[]): GradingSummary {
  const { teamsubmission, preventsubmissionnotingroup } = assign.settings
  // Keeps one Work for each submitting party, since a later entry with the same key replaces the
  // earlier one. In team mode the students without a team share the key undefined: three members
  // of one group and two such students make two owners.
  const owners = [
    ...new Map(
      everybody.map((work) => [teamsubmission ? work.team?.id : work.userid, work]),
    ).values(),
  ]
  // An attempt that is still 'new' counts neither as a draft nor as submitted.
  const count = (status: string) => owners.filter(({ latest }) => latest?.status === status).length
  return {
    participantcount: owners.length,
    submissiondraftscount: count('draft'),
    submissionssubmittedcount: count('submitted'),
    submissionsneedgradingcount: owners.filter(({ needsGrading }) => needsGrading).length,
    submissionsenabled: takesSubmissions(assign),
    warnofungroupedusers: !!preventsubmissionnotingroup && everybody.some(({ team }) => !team),
  }
}

/**
 * A `userid` of 0 means the caller. Students may ask only about themselves, and graders who ask
 * about themselves get the summary of the whole assignment instead of an attempt.
 */
function getStatus(call: Call, asked: { assignid: number; userid: number }): SubmissionStatus {
  const { assign, isGrader, workOf, everybody } = openAssign(call, asked.assignid)
  const work = workOf(asked.userid || call.user.id)
  const isOwn = work.userid === call.user.id
  if (!isOwn && !isGrader) throw new Refusal('nopermission', 'error/nopermission')
  if (isOwn && isGrader) return { gradingsummary: summarise(assign, everybody()) }
  // Has to come before the description below: `latest` is looked up afresh in the submissions, so
  // the reply already contains the attempt added here.
  if (isOwn && !work.latest) work.addAttempt('new')
  // Under a marking workflow the student gets no feedback until the state is 'released'; graders
  // see it at any stage.
  const isWithheld = isOwn && assign.settings.markingworkflow && work.gradingStatus !== 'released'
  return {
    lastattempt: describeLastAttempt(call, work),
    feedback: isWithheld ? undefined : describeFeedback(call, work),
    previousattempts: work.attempts.slice(0, -1).map((attempt) => ({
      attemptnumber: attempt.attemptnumber,
      submission: describeAttempt(call, assign, attempt),
    })),
  }
}

export const readFunctions: Functions = {
  mod_assign_get_assignments: defineByCourses('assign', (call, modules) => ({
    courses: [...new Set(modules.map(({ course }) => course))].map((id) => ({
      id,
      assignments: modules
        .filter(({ course }) => course === id)
        .map((module) => ({
          ...describeInstance(call, module),
          ...findAssign(call.state, module.instance).settings,
          cmid: module.id,
          introattachments: listFiles(
            call,
            areaOf('module', module.id, 'mod_assign/introattachment'),
          ),
        })),
    })),
    warnings: [],
  })),

  mod_assign_get_submission_status: define({ assignid: int, userid: optional(int, 0) }, getStatus),

  mod_assign_get_submissions: define(
    { assignmentids: list(int) },
    (call, { assignmentids: [id] }) => {
      const { assign, isGrader, everybody } = openAssign(call, id)
      // A caller who may not grade gets an ordinary reply with a warning here, whereas getStatus
      // throws a Refusal.
      if (!isGrader) {
        return { assignments: [], warnings: [{ warningcode: '1', message: 'No access rights' }] }
      }
      // A team's submission is listed for each of its members.
      const submissions = everybody().flatMap(({ latest, userid, gradingStatus: gradingstatus }) =>
        latest ? { ...describeAttempt(call, assign, latest), userid, gradingstatus } : [],
      )
      return { assignments: [{ assignmentid: id, submissions }], warnings: [] }
    },
  ),

  mod_assign_get_user_mappings: define(
    { assignmentids: list(int) },
    (call, { assignmentids: [id] }) => {
      const students = openAsGrader(call, id).everybody()
      // Uses the same formula as the blind list of missing members, so a client can match the two.
      const mappings = students.map(({ userid }) => ({ id: blindIdOf(userid), userid }))
      return { assignments: [{ assignmentid: id, mappings }], warnings: [] }
    },
  ),

  mod_assign_list_participants: define(
    { assignid: int, groupid: int, filter: text },
    (call, { assignid, groupid }) => {
      const { everybody, isBlind } = openAsGrader(call, assignid)
      // A `groupid` of 0 keeps everybody. The filter looks at all of a student's groups, not at
      // `team`, which is undefined for someone in two groups.
      return everybody()
        .filter(({ groups }) => !groupid || groups.some(({ id }) => id === groupid))
        .map(({ userid, groups, team, latest }) => {
          const user = findUser(call.state, userid)
          // Under blind marking the keys for name and picture are absent altogether, because
          // spreading false adds nothing.
          return {
            id: userid,
            ...(!isBlind && {
              fullname: fullName(user),
              profileimageurl: pictureOf(call.site, user),
            }),
            groups: groups.map(({ id, name }) => ({ id, name })),
            groupid: team?.id,
            groupname: team?.name,
            submitted: latest?.status === 'submitted',
          }
        })
    },
  ),

  mod_assign_view_assign: defineView('assign', 'assignid'),
  mod_assign_view_submission_status: defineView('assign', 'assignid'),
  mod_assign_view_grading_table: defineView('assign', 'assignid'),
}
