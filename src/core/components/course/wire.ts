import type {} from '../../sites/wire.ts'

/** An entry of a module's contents: a file, an address, or a text such as a table of contents. */
export interface ModuleContent {
  /** "file", "url" or "content". */
  type: string
  filename: string
  /** Begins and ends with "/". */
  filepath?: string | null
  fileurl?: string
  filesize?: number
  /** Seconds. */
  timemodified?: number
  mimetype?: string
  isexternalfile?: boolean
  repositorytype?: string
  /** The text of an entry of type "content". */
  content?: string
}

/** A module as the course contents list it. */
export interface ModuleRecord {
  /** The course module id, `cmid` in calls. */
  id: number
  name: string
  /** The module type, such as "forum". */
  modname: string
  /** The activity's own id among those of its type. */
  instance: number
  url?: string
  description?: string
  /** 0: hidden from students. */
  visible?: number
  /** False when a restriction keeps this user out. */
  uservisible?: boolean
  /** 0: reachable by link only. */
  visibleoncoursepage?: number
  availabilityinfo?: string
  contents?: ModuleContent[]
}

export interface SectionRecord {
  id: number
  name: string
  summary?: string
  /** The section's number within its course, from 0. */
  section?: number
  visible?: number
  uservisible?: boolean
  availabilityinfo?: string
  hiddenbynumsections?: number | boolean
  modules?: ModuleRecord[]
}

/** What a site tells of a module without being told its course. */
export interface ModuleBasicInfo {
  id: number
  course: number
  /** The section's id. */
  section: number
  modname: string
  instance: number
  name: string
  /** The highest grade; a negative one names a scale. */
  grade?: number
  gradecat?: number
  gradepass?: string
  /** The scale's items, separated by commas. */
  scale?: string
  advancedgrading?: { area: string; method: string | null }[]
  outcomes?: { id: string; name: string; scale?: string }[]
}

export interface CompletionStatus {
  cmid: number
  /** 0: none, 1: manual, 2: automatic. */
  tracking: number
  /** 0: incomplete, 1: complete, 2: passed, 3: failed. */
  state: number
}

/** What has changed in a module since the time that was asked about. */
export interface ModuleUpdates {
  id: number
  updates?: { name: string }[]
}

export interface UpdatesAnswer {
  instances: ModuleUpdates[]
  warnings?: { warningcode: string; itemid?: number }[]
}

export interface BasicInfoAnswer {
  cm?: ModuleBasicInfo
  warnings?: { message: string }[]
}

declare module '../../sites/wire.ts' {
  interface Answers {
    core_course_get_contents: SectionRecord[]
    core_course_get_course_module: BasicInfoAnswer
    core_course_get_course_module_by_instance: BasicInfoAnswer
    core_course_check_updates: UpdatesAnswer
    core_course_view_course: { status: boolean }
    core_completion_get_activities_completion_status: { statuses: CompletionStatus[] }
  }
}
