import type { Services } from '@/kernel/services'
import { canSaveGrades, openGradingForm } from '../grades'
import { getPluginsEnabled } from '../plugins/plugins'
import type { SubmissionDetails } from './read-submission'

export type Grading = NonNullable<Awaited<ReturnType<typeof readGrading>>>

/** The grading form of a participant; none when the site or the module has no grading. */
export async function readGrading(
  qx: Services,
  { assign, courseId, userId, feedback }: SubmissionDetails,
) {
  const { $qxaModAssign: assigns, $qxCourse: course } = qx
  const info =
    (await assigns.isGradingEnabled()) && (await course.getModuleBasicGradeInfo(assign.cmid))
  if (!info) return undefined
  const canSave = canSaveGrades(info)
  const [items, editsOutcomes, waiting, module] = await Promise.all([
    // It rejects with nothing when the gradebook has no item of the module.
    qx.$qxGrades
      .getGradeModuleItems(courseId, assign.cmid, userId)
      .catch((failure) => (failure ? Promise.reject(failure) : [])),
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
