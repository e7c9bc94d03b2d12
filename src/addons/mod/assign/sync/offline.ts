import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import type { StoredFiles } from '@/core/files/attachments'
import { isBlank } from '@/core/text/markup'
import type { Content, EditorData, PluginData } from '../plugins/plugins'

export const qxaModAssignSubmissionsStore = 'qxa_mod_assign_submissions'
export const qxaModAssignSubmissionsGradeStore = 'qxa_mod_assign_submissions_grading'

const keyPath = ['assignmentid', 'userid']

/** The folder of the files of waiting submissions, relative to the site's folder. */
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
  /** The `timemodified` of the site's submission that the user has seen. */
  onlinetimemodified: number
  /** The `digestOf` that submission, which stays the same if a teammate only submits it for grading. */
  basedOn?: string
  /** What that submission had. Missing in records of earlier versions. */
  seen?: Content
  /** In place of `basedOn` in records of earlier versions: several digests, one of them that submission's. */
  unconfirmed?: string[]
  /** The site has refused a file or a text, so the user may edit this although it is submitted. */
  isRefused?: boolean
  /**
   * The site has accepted `plugindata`, but the new status could not be read, so the cached one is stale.
   * The record stays until the status is read, and the next edit starts from it.
   */
  isSaved?: boolean
  /** Like `isSaved`, for the submit step. */
  isSubmitted?: boolean
  /**
   * The `timemodified` of the site's submission when the submit step was last tried. If a draft has another one
   * since, the step had arrived, and a teacher has reverted it.
   */
  triedAt?: number
}

export interface GradingValues extends Key {
  /** Points, or an empty text for none; with a scale, the position on it, or -1 for none. */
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

/** A grade that this device has sent, whether or not the site has answered. */
export interface SentGrade {
  grader: number
  grade: number | ''
  /** Absent when only the grade was changed. */
  comment?: string
  /** The number of the attempt after which it lets the student make another one. */
  reopens?: number
}

/** What of the site's grades the form started from. Times are seconds by the site's clock. */
export interface GradeBase {
  /**
   * The latest time in the assignment and in the gradebook. What is newer in the gradebook is kept. Records
   * of earlier versions have none, and are sent without that check.
   */
  onlinetimemodified?: number
  /**
   * When the grade that the form showed was given in the assignment: a later one is a conflict. The cached
   * gradebook can be newer than that. In records of earlier versions, `onlinetimemodified` stands in.
   */
  onlinegradedat?: number
  /** When the submission was last changed, as the grader had read it. */
  submittedat?: number
  /** The group that submits together; 0 for those without one. */
  team?: number
}

export interface WaitingGrade extends GradingValues, GradeBase {
  courseid: number
  /** Seconds. A team's grades are sent in this order, so each is later than the ones that wait already. */
  timemodified: number
  /** An earlier grade for the whole team, which is sent before this one of a single member. */
  teamGrade?: WaitingGrade
  /** The grade was sent, but no answer came. `onlinegradedat` has the time of the site's grade before. */
  isUnconfirmed?: boolean
  /** The graded work was replaced. The grade waits until the new one was read, and delays no other grade. */
  isHeldBack?: boolean
  /** The site has accepted the grade, but its new time could not be read. See `WaitingSubmission`. */
  isSaved?: boolean
}

/** The folder of a waiting submission, below the site's. Each plug-in keeps its files in a subfolder. */
export function getSubmissionFolder({ assignmentid, userid }: Key): string {
  return `${filesFolder}/${assignmentid}/${userid}`
}

/**
 * The key of the file plug-in's data, and the hidden field that names the form's list in the file session. Each
 * form has its own list, because an editor that is closing may overlap with the next one.
 */
export const filesField = 'files_filemanager'

/** The part of the data that each plug-in of the application has, by its type. */
export const partsOfPlugins = { file: filesField, onlinetext: 'onlinetext_editor' }

export function storedFilesOf(data?: PluginData): StoredFiles | undefined {
  return data?.[filesField] as StoredFiles | undefined
}

/** Whether nothing was filled in. A form stores its empty parts, too; those of an add-on are not looked into. */
export function isEmptyWork(data: PluginData): boolean {
  return Object.entries(data).every(([part, value]) => {
    if (part === partsOfPlugins.onlinetext) return isBlank((value as EditorData).text)
    const files = part === filesField && (value as StoredFiles)
    return !!files && !files.online.length && !files.offline
  })
}

export function getSubmissionFilesFolder(key: Key): string {
  return `${getSubmissionFolder(key)}/submission_file`
}

const textsOf = ({ plugindata }: { plugindata: PluginData }) =>
  Object.values(plugindata).map((data) => (data as Partial<EditorData> | undefined)?.text)

export function hasPluginData(record?: WaitingSubmission): boolean {
  return Object.keys(record?.plugindata ?? {}).length > 0
}

export class AssignOffline {
  readonly submissions: WaitingStore<WaitingSubmission>
  readonly grades: WaitingStore<WaitingGrade>

  constructor(private readonly qx: Services) {
    this.submissions = new WaitingStore<WaitingSubmission>(qx, submissionsSchema, {
      folderOf: getSubmissionFolder,
      textsOf,
      filesOf: (record) => [
        { folder: getSubmissionFilesFolder(record), files: storedFilesOf(record.plugindata) },
      ],
    })
    this.grades = new WaitingStore<WaitingGrade>(qx, gradesSchema, { textsOf })
  }

  /** A team's submission is stored under the signed-in user, although the site gives it the user id 0. */
  getSubmission(assignmentid: number, userId?: number): Promise<WaitingSubmission | undefined> {
    return this.submissions.find({ assignmentid, userid: userId || this.qx.$qxSite.getUserId() })
  }

  /** The waiting grade, for display only: resolves with nothing if it cannot be read. */
  getSubmissionGrade(assignmentid: number, userid: number, siteId?: string) {
    return this.grades.find({ assignmentid, userid }, siteId).catch(ignore('read the stored grade'))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModAssignOffline: AssignOffline
  }
}
