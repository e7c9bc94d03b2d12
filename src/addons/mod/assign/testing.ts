/*
 * Lets tests look at assignments on the practice site and change them there without going through
 * the application's screens. Every lookup starts from a module id and reads the site's state anew,
 * so a result goes out of date as soon as something is saved.
 */
import type { Services } from '@/kernel/services'
import { practiceSite, type Changes } from '@/testing/practice-site'
import type { SiteState } from '../../../../practice-site/state'

/** Module ids. */
export const [drawing, report, survey, essay, talk, maps] = [115, 171, 172, 173, 174, 221]
export const [maya, oliver, priya, wei] = [3, 5, 6, 8]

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
  // Without an attempt the suffix ends in `undefined`, which matches no area, so the result is
  // just an empty `files` list rather than an error.
  const own = files.filter(({ area }) => area.endsWith(`/submission_files/${attempt?.id}`))
  return { ...attempt, files: own.map(({ name }) => name).sort() }
}

export async function changeAssign(cmid: number, changes: Changes<SiteState['assignments'][0]>) {
  // Callers know the module id, but the practice site keys its assignments by their own id.
  const { id } = await assignOnSite(cmid)
  await practiceSite.change({ assignments: { [id]: changes } })
}

/** Another member of the student's team replaces the files of their submission. */
export async function saveAsTeammate(cmid: number, ...names: string[]) {
  const { submissions, files } = await assignOnSite(cmid)
  const attempt = submissions.find(({ groupid }) => groupid === 1)
  if (!attempt) throw new Error('The team has no submission.')
  const timemodified = attempt.timemodified + 1
  const isOld = ({ area }: { area: string }) => area.endsWith(`/submission_files/${attempt.id}`)
  // Takes the area from an existing file, so the team must already have handed in at least one.
  const { area } = files.find(isOld)!
  const added = names.map((name) => ({
    area,
    path: '/',
    name,
    source: { base64: btoa(name) },
    timemodified,
  }))
  // The list is replaced as a whole, so the files of everybody else have to be passed along.
  await practiceSite.change({ files: [...files.filter((file) => !isOld(file)), ...added] })
  await changeAssign(cmid, { submissions: { [attempt.id]: { timemodified } } })
}

export const listWaiting = (qx: Services) => qx.$qxaModAssignSync.listWaiting()
