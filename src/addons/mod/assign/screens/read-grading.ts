import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { lookUp } from '@/core/util/failures'
import { mapLimited } from '@/core/util/promises'
import { studentsAtOnce } from '../constants'
import { canSaveGrades, hasOwnGrade, openGradingForm } from '../grades'
import { getParticipants } from '../participants'
import { getPluginsEnabled } from '../plugins/plugins'
import { submittedAt } from '../rules'
import { listSentGrades } from '../sync/sent-grades'
import { readGradeItems, readNewGrade } from '../sync/grade-sender'
import type { Key } from '../sync/offline'
import type { Participant } from '../wire'
import { readSubmission, type Subject, type SubmissionDetails } from './read-submission'

interface Graded extends Key {
  team?: number
}

export type Grading = NonNullable<Awaited<ReturnType<typeof readGrading>>>

/**
 * A participant's submission and the form that grades it. Both start from what the site has now, or the
 * grade would overwrite what other graders have done meanwhile.
 */
export async function readReview(qx: Services, subject: Subject & { submitId: number }) {
  const { assign, courseId: courseid, submitId: userid } = subject
  // Starts this read together with the next one; `readGrading` then has it from the cache.
  qx.$qxCourse.getModuleBasicGradeInfo(assign.cmid).catch(ignore('read how it is graded'))
  const reading = readNewGrade(qx, assign, { courseid, userid })
  await qx.$qxSite.unlessSilent(reading).catch(ignore('read the current grade'))
  const details = await readSubmission(qx, subject)
  return { details, grading: await readGrading(qx, details) }
}

/** The grading form of a participant; none when the site or the module has no grading. */
async function readGrading(qx: Services, details: SubmissionDetails) {
  const { assign, courseId, userId, feedback, attempt, submission } = details
  const { $qxaModAssign: assigns, $qxCourse: course } = qx
  const info =
    (await assigns.isGradingEnabled()) &&
    (await lookUp(course.getModuleBasicGradeInfo(assign.cmid)))
  if (!info) return undefined
  const canSave = canSaveGrades(info)
  const team = assign.teamsubmission ? (attempt?.submissiongroup ?? 0) : undefined
  const graded = { assignmentid: assign.id, userid: userId, team }
  const [items, editsOutcomes, waiting, sent, module] = await Promise.all([
    readGradeItems(qx, assign, { courseid: courseId, userid: userId }),
    assigns.isOutcomesEditEnabled(),
    canSave ? qx.$qxaModAssignOffline.getSubmissionGrade(assign.id, userId) : undefined,
    canSave ? listSentGrades(qx, graded) : undefined,
    canSave
      ? undefined
      : course
          .getModule(assign.cmid, courseId, undefined, true)
          .catch(ignore("look up the site's grading page")),
  ])
  const site = {
    info,
    items,
    feedback,
    attemptnumber: submission.attemptnumber,
    submittedat: submittedAt(submission),
    gradingstatus: attempt?.gradingstatus ?? submission.gradingstatus,
    team,
    sent,
  }
  const opened = openGradingForm(assign, site, canSave && editsOutcomes, waiting)
  return {
    ...opened,
    isDue: opened.isDue && !(await isOvertaken(qx, graded)),
    info,
    team,
    canSave,
    isOutdated: false,
    sparesTeam: false,
    submittedat: submission.timemodified ?? 0,
    shown: waiting ?? ('nothing' as const),
    maxGrade: Number(info.grade),
    scale: info.scale || undefined,
    plugins: feedback?.plugins ?? getPluginsEnabled(assign, 'assignfeedback'),
    /** The site's own grading page, for a grading method that the application lacks, such as a rubric. */
    gradeUrl: module?.url && `${module.url}&action=grader&userid=${userId}`,
  }
}

/** Whether a newer grade for the whole team waits, which was given through another member. */
async function isOvertaken(qx: Services, { assignmentid, userid, team }: Graded) {
  if (team === undefined) return false
  const waiting = await qx.$qxaModAssignOffline.grades.list({ assignmentid, team })
  return waiting.some(
    (other) =>
      other.userid !== userid && !other.isHeldBack && (other.applytoall || !!other.teamGrade),
  )
}

/**
 * Whether others of the team have grades of their own. Nothing if that cannot be told, such as without a connection.
 */
export async function hasOwnGrades(
  qx: Services,
  { assign, courseId: courseid, userId }: SubmissionDetails,
  grading: Grading,
): Promise<boolean | undefined> {
  const { info, team } = grading
  if (team === undefined) return false
  const hasOwn = async ({ id: userid }: Participant) => {
    const site = await readNewGrade(qx, assign, { courseid, userid })
    return (site.team ?? 0) === team && hasOwnGrade({ ...site, info }, grading)
  }
  const read = async () => {
    // Some sites do not tell a participant's team. It is then read with the grade, in `hasOwn`.
    const others = (await getParticipants(qx, assign)).filter(
      ({ id, groupid = team }) => id !== userId && groupid === team,
    )
    return (await mapLimited(others, studentsAtOnce, hasOwn)).includes(true)
  }
  const account = await qx.$qxSitesManager.getSite()
  return account.inTime(read()).catch(ignore("read the team's grades"))
}
