import type { ScoRecord, ScormRecord, Track } from './wire'

export interface Scorm extends ScormRecord {
  /** The module's URL, after which the package's folder is named. */
  moduleurl?: string
  /** Why the site withholds the details. */
  warningmessage?: string
}

export type Mode = 'normal' | 'browse' | 'review'

export type Values = Record<string, Track['value']>

/** The data of one attempt, by SCO id. */
export type UserData = Record<number, { scoid: number; userdata: Values; defaultdata?: Values }>

export interface ScoTrack extends Track {
  scoid: number
}

export interface Attempt {
  /** 0 if there is no attempt yet. */
  number: number
  /** Whether its data is read from the device. */
  offline: boolean
}

export interface AttemptState {
  incomplete: boolean
  /** Whether the learner can still improve the attempt: a failed one may be continued. */
  improvable: boolean
}

export interface Attempts {
  online: number[]
  offline: number[]
  lastAttempt: Attempt
  total: number
}

/** A SCO without user data has none of the added fields, and is neither shown nor playable. */
export interface Sco extends ScoRecord {
  isvisible?: boolean
  prereq?: boolean
  status?: string
  exitvar?: string
  exitvalue?: Track['value']
}

export interface TocEntry extends Sco {
  level: number
}
