import type {} from '../../../core/sites/wire.ts'

type Flag = boolean | number

export interface ScormRecord {
  id: number
  coursemodule: number
  course: number
  name: string
  intro?: string
  introfiles?: { filename: string; fileurl: string; filesize?: number; timemodified?: number }[]
  version?: string
  scormtype?: string
  packageurl?: string
  reference?: string
  packagesize?: number
  /** The package's revision. */
  sha1hash?: string
  protectpackagedownloads?: Flag
  /** 0 for no limit. */
  maxattempt?: number
  grademethod?: number
  whatgrade?: number
  maxgrade?: number
  /** 3 hides the table of contents in the player. */
  hidetoc?: number
  hidebrowse?: Flag
  forcenewattempt?: Flag
  forcecompleted?: Flag
  lastattemptlock?: Flag
  /** Whether a finished SCO leads on to the next. */
  auto?: Flag | string
  autocommit?: Flag
  displaycoursestructure?: Flag
  displayattemptstatus?: Flag
  popup?: Flag
  width?: number
  height?: number
  /** Seconds; 0 for none. Absent when the site withholds the details. */
  timeopen?: number
  timeclose?: number
}

/** One value of the data model, or a property of a SCO. Only names with a dot are the learner's. */
export interface Track {
  element: string
  value: string | number
}

/** A content object, an asset, a heading, or (with the parent "/") an organization. */
export interface ScoRecord {
  id: number
  identifier: string
  organization: string
  parent: string
  launch: string
  scormtype: string
  title: string
  sortorder: number
  extradata?: Track[]
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_scorm_get_scorms_by_courses: {
      scorms: ScormRecord[]
      warnings?: { itemid?: number; message: string }[]
    }
    mod_scorm_get_scorm_scoes: { scoes: ScoRecord[] }
    mod_scorm_get_scorm_attempt_count: { attemptscount: number }
    mod_scorm_get_scorm_user_data: {
      data: { scoid: number; userdata: Track[]; defaultdata: Track[] }[]
    }
    mod_scorm_insert_scorm_tracks: { trackids?: number[] }
    mod_scorm_launch_sco: { status: boolean }
    mod_scorm_view_scorm: { status: boolean }
  }
}
