import type { Services } from '@/kernel/services'
import { practiceSite } from '@/testing/practice-site'

/** Module ids. */
export const [drawing, report, survey, essay, maps] = [115, 171, 172, 173, 221]
export const [maya, oliver, wei] = [3, 5, 8]

export async function assignOnSite(cmid: number) {
  const { assignments, files, grades } = await practiceSite.state()
  const assign = assignments.find((each) => each.cmid === cmid)
  if (!assign) throw new Error(`Module ${cmid} is no assignment.`)
  return { ...assign, files, gradebook: grades[cmid] }
}

/** The latest attempt of a user, with the names of its files. For a team the user is 0. */
export async function attemptOnSite(cmid: number, userid = maya, groupid = 0) {
  const { submissions, files } = await assignOnSite(cmid)
  const attempt = submissions.findLast((each) => each.userid === userid && each.groupid === groupid)
  const own = files.filter(({ area }) => area.endsWith(`/submission_files/${attempt?.id}`))
  return { ...attempt, files: own.map(({ name }) => name).sort() }
}

export const listWaiting = (qx: Services) => qx.$qxaModAssignSync.listWaiting()
