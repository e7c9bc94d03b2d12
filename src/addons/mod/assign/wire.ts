import type {} from '../../../core/sites/wire.ts'

/* Times are in seconds, and 0 when they are not set. */

export interface SiteFile {
  filename?: string
  filepath?: string
  fileurl: string
  filesize?: number
  timemodified?: number
}

export type PluginSubtype = 'assignsubmission' | 'assignfeedback'

export interface AssignSettings {
  allowsubmissionsfromdate: number
  duedate: number
  cutoffdate: number
  /** A submission stays a draft until it is submitted for grading. */
  submissiondrafts: number
  requiresubmissionstatement: number
  /** Older sites leave it out although users have to accept it. */
  submissionstatement?: string
  teamsubmission: number
  preventsubmissionnotingroup: number
  blindmarking: number
  revealidentities: number
  attemptreopenmethod: string
  maxattempts: number
  markingworkflow: number
  configs: { plugin: string; subtype: PluginSubtype; name: string; value: string }[]
}

export interface Assignment extends AssignSettings {
  id: number
  cmid: number
  name: string
  intro?: string
  introfiles?: SiteFile[]
  introattachments?: SiteFile[]
  timemodified: number
}

/** What one plug-in holds of a submission or of feedback. */
export interface Plugin {
  type: string
  name?: string
  fileareas?: { files?: SiteFile[] }[]
  editorfields?: { text: string }[]
}

export interface Submission {
  id: number
  /** 0 in a team's submission. */
  userid: number
  /** Under blind marking, lists may have this in place of `userid`, which is then not above 0. */
  blindid?: number
  /** From 0. */
  attemptnumber: number
  status: string
  /** Only in lists. */
  gradingstatus?: string
  timemodified: number
  plugins?: Plugin[]
}

export interface LastAttempt {
  submission?: Submission
  teamsubmission?: Submission
  submissiongroup?: number
  usergroups?: number[]
  submissiongroupmemberswhoneedtosubmit?: number[]
  submissiongroupmemberswhoneedtosubmitblind?: number[]
  submissionsenabled: boolean
  locked: boolean
  canedit: boolean
  caneditowner?: boolean
  cansubmit: boolean
  extensionduedate?: number | null
  /** With a marking workflow, its state. */
  gradingstatus?: string
}

export interface Feedback {
  /** `grade` is negative when there is none. */
  grade?: { grade?: string | null; grader?: number; timemodified?: number }
  gradefordisplay?: string | null
  gradeddate?: number | null
  plugins?: Plugin[]
}

export interface GradingSummary {
  participantcount: number
  submissiondraftscount: number
  submissionssubmittedcount: number
  submissionsneedgradingcount: number
  submissionsenabled: boolean
  warnofungroupedusers: boolean
}

export interface SubmissionStatus {
  gradingsummary?: GradingSummary
  lastattempt?: LastAttempt
  feedback?: Feedback
  previousattempts?: {
    attemptnumber: number
    submission?: Submission
    teamsubmission?: Submission
  }[]
}

export interface Participant {
  id: number
  fullname?: string
  profileimageurl?: string
  groups?: unknown[]
  groupid?: number
  groupname?: string
  submitted?: boolean
}

/** A write answers with its warnings; none means that it was taken. */
type Warnings = { message?: string; warningcode?: string | number }[]

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_assign_get_assignments: { courses: { assignments?: Assignment[] }[] }
    mod_assign_get_submissions: {
      assignments?: { submissions: Submission[] }[]
      warnings?: Warnings
    }
    mod_assign_get_submission_status: SubmissionStatus
    mod_assign_get_user_mappings: {
      assignments: { assignmentid: number; mappings: { id: number; userid: number }[] }[]
    }
    mod_assign_list_participants: Participant[]
    mod_assign_save_submission: Warnings
    mod_assign_submit_for_grading: Warnings
    mod_assign_submit_grading_form: Warnings
  }
}
