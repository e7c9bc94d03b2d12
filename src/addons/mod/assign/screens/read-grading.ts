import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { lookUp } from '@/core/util/failures'
import { canSaveGrades, openGradingForm } from '../grades'
import { getPluginsEnabled } from '../plugins/plugins'
import { submittedAt } from '../rules'
import { SentGrades } from '../sync/sent-grades'
import { readGradeItems, readNewGrade } from '../sync/grades'
import { readSubmission, type Subject, type SubmissionDetails } from './read-submission'

export type Grading = NonNullable<Awaited<ReturnType<typeof readGrading>>>

/**
 * A participant's submission and the form that grades it. Both start from what the site has now, or the
 * grade would overwrite what other graders have done meanwhile.
 */
export async function readReview(qx: Services, subject: Subject & { submitId: number }) {
  const { assign, courseId: courseid, submitId: userid } = subject
  // Read side by side; `readGrading` then has it from the cache.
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
    canSave ? new SentGrades(qx).list(graded) : undefined,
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
  return {
    ...openGradingForm(assign, site, canSave && editsOutcomes, waiting),
    team,
    canSave,
    isOutdated: false,
    submittedat: submission.timemodified ?? 0,
    shown: waiting ?? ('nothing' as const),
    maxGrade: Number(info.grade),
    scale: info.scale || undefined,
    plugins: feedback?.plugins ?? getPluginsEnabled(assign, 'assignfeedback'),
    /** The site's own grading page, for a method that cannot be used here. */
    gradeUrl: module?.url && `${module.url}&action=grader&userid=${userId}`,
  }
}
