import type { Assignment, Plugin, SiteFile, Submission } from './wire'

export const qxaModAssignComponent = 'qxaModAssign'
export const qxaModAssignSyncTime = 300000

export const qxaModAssignSubmissionStatusNew = 'new'
export const qxaModAssignSubmissionStatusReopened = 'reopened'
export const qxaModAssignSubmissionStatusDraft = 'draft'
export const qxaModAssignSubmissionStatusSubmitted = 'submitted'
/** A filter of the submission list; the site never sends it. */
export const qxaModAssignNeedGrading = 'needgrading'

export const qxaModAssignAttemptReopenMethodNone = 'none'
export const qxaModAssignAttemptReopenMethodManual = 'manual'
export const qxaModAssignUnlimitedAttempts = -1

export const qxaModAssignGradingStatusGraded = 'graded'
export const qxaModAssignGradingStatusNotGraded = 'notgraded'
export const qxaModMarkingWorkflowStateReleased = 'released'

export const descriptionState = 'site.mod_assign-description'
export const listState = 'site.mod_assign-submission-list'
export const reviewState = 'site.mod_assign-submission'
export const editState = 'site.mod_assign-submission-edit'
export const feedbackEditState = 'site.mod_assign-feedback-edit'

export interface DescriptionParams {
  moduleid: number
  description?: string
  files?: SiteFile[]
}

export interface ModuleParams {
  moduleid: number
  courseid: number
}

export interface ReviewParams extends ModuleParams {
  submitid: number
  blindid?: number
}

export interface FeedbackEditParams {
  assignid: number
  userid: number
  plugintype: string
  assign: Assignment
  submission: Partial<Submission>
  plugin: Plugin
}

/* These three are raised whether the work was sent or waits. */
export const qxaModAssignSubmissionSavedEvent = 'qxa_mod_assign_submission_saved'
export const qxaModAssignSubmittedForGradingEvent = 'qxa_mod_assign_submitted_for_grading'
export const qxaModAssignGradedEvent = 'qxa_mod_assign_graded'
/** Add-ons trigger it to press "Done" in the grading form. */
export const qxaModAssignEventSubmitGrade = 'qxa_mod_assign_submit_grade'
/** A feedback plug-in has a new draft. */
export const qxaModAssignFeedbackSavedEvent = 'qxa_mod_assign_feedback_saved'
/** Waiting work was sent or given up: by the periodic task, or by a screen. */
export const qxaModAssignEventAutomSynced = 'qxa_mod_assign_autom_synced'
export const qxaModAssignEventManualSynced = 'qxa_mod_assign_manual_synced'

export interface SubmissionEvent {
  assignmentId: number
  /** In the graded event, the id of the graded user. */
  submissionId?: number
  /** The signed-in user: in the graded event that is the grader. */
  userId: number
  siteId: string
}

interface SyncedEvent {
  siteid: string
  assignid: number
  warnings: string[]
}

declare module '@/core/events' {
  interface EventMap {
    [qxaModAssignSubmissionSavedEvent]: SubmissionEvent
    [qxaModAssignSubmittedForGradingEvent]: SubmissionEvent
    [qxaModAssignGradedEvent]: SubmissionEvent
    [qxaModAssignEventSubmitGrade]: void
    /** Its `userId` is the graded user. */
    [qxaModAssignFeedbackSavedEvent]: Omit<SubmissionEvent, 'submissionId'> & { pluginType: string }
    [qxaModAssignEventAutomSynced]: SyncedEvent
    [qxaModAssignEventManualSynced]: SyncedEvent
  }
}

/** How many students' data are read at once, so that what the user taps meanwhile need not wait. */
export const studentsAtOnce = 4
