import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import type { PluginData } from '../plugins/plugins'

export const qxaModAssignSubmissionsStore = 'qxa_mod_assign_submissions'
export const qxaModAssignSubmissionsGradeStore = 'qxa_mod_assign_submissions_grading'

const keyPath = ['assignmentid', 'userid']

/** Below the site's folder. */
export const filesFolder = 'offlineassign'

export const submissionsSchema: StoreSchema = {
  name: qxaModAssignSubmissionsStore,
  keyPath,
  indexes: indexesOn(...keyPath, 'timemodified', 'courseid', 'onlinetimemodified'),
}

export const gradesSchema: StoreSchema = {
  name: qxaModAssignSubmissionsGradeStore,
  keyPath,
  indexes: indexesOn(...keyPath, 'timemodified'),
}

export interface Key {
  assignmentid: number
  /** The submitting or the graded user. */
  userid: number
}

/** Times are in seconds. */
export interface WaitingSubmission extends Key {
  courseid: number
  /** Empty when only the submit step waits. */
  plugindata: PluginData
  /** Without drafts every save counts as submitted. */
  submitted: boolean
  submissionstatement?: boolean
  timecreated: number
  timemodified: number
  /** The `timemodified` of the site's submission that this one is based on. */
  onlinetimemodified: number
  /** Fingerprints of saves whose answer never came. One of them on the site is our change, not a conflict. */
  unconfirmed?: string[]
  /**
   * The site has accepted `plugindata`, but its new status could not be read. Until it can, the record
   * stands in for the stale cache, so that the next edit starts from this work.
   */
  isSaved?: boolean
  /** The same for the submit step. */
  isSubmitted?: boolean
}

export interface GradingValues extends Key {
  /** Points, a position on the scale or -1 for none of it, or an empty text. */
  grade: number | ''
  /** -1 without a submission. */
  attemptnumber: number
  addattempt: boolean
  workflowstate: string
  applytoall: boolean
  /** Positions on their scales by grade item number; 0 for none. */
  outcomes: Record<number, number>
  plugindata: PluginData
}

export interface WaitingGrade extends GradingValues {
  courseid: number
  /** Seconds. */
  timemodified: number
}

/** Below the site's folder. Each plug-in keeps its files in a subfolder. */
export function getSubmissionFolder({ assignmentid, userid }: Key): string {
  return `${filesFolder}/${assignmentid}/${userid}`
}

export function hasPluginData(record?: WaitingSubmission): boolean {
  return Object.keys(record?.plugindata ?? {}).length > 0
}

export class AssignOffline {
  readonly submissions: WaitingStore<WaitingSubmission>
  readonly grades: WaitingStore<WaitingGrade>

  constructor(private readonly qx: Services) {
    this.submissions = new WaitingStore<WaitingSubmission>(
      qx,
      submissionsSchema,
      getSubmissionFolder,
    )
    this.grades = new WaitingStore<WaitingGrade>(qx, gradesSchema)
  }

  /** A team's submission has the user 0, and waits under the signed-in user. */
  getSubmission(assignmentid: number, userId?: number): Promise<WaitingSubmission | undefined> {
    return this.submissions.find({ assignmentid, userid: userId || this.qx.$qxSite.getUserId() })
  }

  /** For display, where a failed read counts as none. */
  getSubmissionGrade(assignmentid: number, userid: number, siteId?: string) {
    return this.grades.find({ assignmentid, userid }, siteId).catch(ignore('read the stored grade'))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignOffline: AssignOffline
  }
}
