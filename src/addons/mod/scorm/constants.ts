/**
 * Names that the SCORM activity shares between its parts: its component, two stores and its
 * events, together with the data each event carries.
 */
export const qxaModScormComponent = 'qxaModScorm'
export const qxaModScormSyncTime = 300000
export const qxaModScormOfflineAttemptsStore = 'mod_scorm_offline_attempts'
export const qxaModScormOfflineTracksStore = 'mod_scorm_offline_scos_tracks'

export const qxaModScormEventLaunchNextSco = 'qxa_mod_scorm_launch_next_sco'
export const qxaModScormEventLaunchPrevSco = 'qxa_mod_scorm_launch_prev_sco'
export const qxaModScormEventUpdateToc = 'qxa_mod_scorm_update_toc'
export const qxaModScormEventAutomSynced = 'qxa_mod_scorm_autom_synced'

export interface PlayEvent {
  scormid: number
  scoid: number
  attempt: number
}

/**
 * Adds these events to the application's map. The constants can serve as keys because each has its
 * literal string as its type; annotated as plain strings they could not.
 */
declare module '@/core/events' {
  interface EventMap {
    [qxaModScormEventLaunchNextSco]: PlayEvent
    [qxaModScormEventLaunchPrevSco]: PlayEvent
    [qxaModScormEventUpdateToc]: PlayEvent
    [qxaModScormEventAutomSynced]: {
      siteid: string
      scormid: number
      attemptFinished: boolean
      warnings: string[]
    }
  }
}
