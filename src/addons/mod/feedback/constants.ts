/**
 * Holds the names that the feedback activity's code shares for its component, events, tabs and
 * screens, and adds the events to the application's `EventMap` with the data they carry.
 */
export const qxaModFeedbackComponent = 'qxaModFeedback'
export const qxaModFeedbackEventFormSubmitted = 'qxa_mod_feedback_form_submitted'
export const qxaModFeedbackAutomSyncedEvent = 'qxa-mod_feedback_autom_synced'
export const qxaModFeedbackSyncTime = 300000

export const DISPLAY_OVERVIEW = 'overview'
export const DISPLAY_ANALYSIS = 'analysis'
export type Tab = typeof DISPLAY_OVERVIEW | typeof DISPLAY_ANALYSIS

export const states = {
  index: 'site.mod_feedback',
  form: 'site.mod_feedback-form',
  respondents: 'site.mod_feedback-respondents',
  nonrespondents: 'site.mod_feedback-nonrespondents',
  attempt: 'site.mod_feedback-attempt',
}

declare module '@/core/events' {
  // The keys are the constants above. Their literal types tie each name to its own data, which a
  // constant typed as plain `string` could not do.
  interface EventMap {
    /** Triggered when a form that has sent or stored answers is destroyed. */
    [qxaModFeedbackEventFormSubmitted]: { feedbackId: number; tab: Tab }
    [qxaModFeedbackAutomSyncedEvent]: { siteid: string; feedbackid: number; warnings: string[] }
  }
}
