import type { Services } from '@/kernel/services'
import { canSaveGrades, openGradingForm } from '../grades'
import { getPluginsEnabled } from '../plugins/plugins'
import { readGradeItems, readNewGrade } from '../sync/send-waiting'
import type { SubmissionDetails } from './read-submission'

export type Grading = NonNullable<Awaited<ReturnType<typeof readGrading>>>

/** The grading form of a participant; none when the site or the module has no grading. */
export async function readGrading(qx: Services, details: SubmissionDetails) {
  const { assign, courseId, userId } = details
  const { $qxaModAssign: assigns, $qxCourse: course } = qx
  const info =
    (await assigns.isGradingEnabled()) && (await course.getModuleBasicGradeInfo(assign.cmid))
  if (!info) return undefined
  const canSave = canSaveGrades(info)
  const [{ feedback, items }, editsOutcomes, waiting, module] = await Promise.all([
    readSiteGrade(qx, details),
    assigns.isOutcomesEditEnabled(),
    canSave ? qx.$qxaModAssignOffline.getSubmissionGrade(assign.id, userId) : undefined,
    canSave ? undefined : course.getModule(assign.cmid, courseId, undefined, true),
  ])
  return {
    ...openGradingForm(assign, { info, items, feedback }, canSave && editsOutcomes, waiting),
    canSave,
    maxGrade: Number(info.grade),
    scale: info.scale || undefined,
    plugins: feedback?.plugins ?? getPluginsEnabled(assign, 'assignfeedback'),
    /** The site's own grading page, for a method that cannot be used here. */
    gradeUrl: module?.url && `${module.url}&action=grader&userid=${userId}`,
  }
}

/** The form starts from the site's present grade, or it would overwrite one that nobody has seen. */
async function readSiteGrade(qx: Services, details: SubmissionDetails) {
  const { assign, courseId: courseid, userId: userid, feedback } = details
  const grade = { courseid, userid }
  return readNewGrade(qx, assign, grade).catch(async () => ({
    feedback,
    items: await readGradeItems(qx, assign, grade),
  }))
}
