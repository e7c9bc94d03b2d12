/*
 * The state of a practice site, as plain objects: tests read and change them. An area with
 * records of its own adds them here from its file:
 *
 *   declare module '../state.ts' { interface SiteState { notes: Note[] } }
 */

/** Activities add their records here in the same way. Their `seed` fills them. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by the activities
export interface ActivityRecords {}

/** A new site before the activities have added their content. */
export type BareState = Omit<SiteState, keyof ActivityRecords>

export interface SiteState extends ActivityRecords {
  settings: Settings
  users: User[]
  categories: Category[]
  courses: Course[]
  modules: CourseModule[]
  groups: Group[]
  files: StoredFile[]
  /** Browser sessions: the user's id by cookie. */
  sessions: Record<string, number>
  /** One-time autologin keys: the user's id by key. */
  loginKeys: Record<string, number>
  /** What the site would have sent by e-mail. */
  letters: Letter[]
  /** The answers to the captcha pictures that were shown. */
  captchas: Record<string, string>
}

export interface Settings {
  sitename: string
  release: string
  version: string
  /** 1: in the application, 2: SSO in the system browser, 3: SSO in the in-app browser. */
  typeoflogin: 1 | 2 | 3
  /** A message closes the site for maintenance. */
  maintenance?: string
  hasWebServices: boolean
  hasMobileServices: boolean
  /** Disabled functions. Their deprecated predecessors are offered instead. */
  functionsOff: string[]
  /** The additional mobile plug-in: the login type that it asks for, and the functions it brings. */
  mobilePlugin?: { code: number; functions: string[] }
  /** The name of an OAuth identity provider. */
  identityProvider?: string
  hasSignup: boolean
  hasCaptcha: boolean
  authinstructions: string
  /** Characters above U+FFFF cannot be stored. */
  refusesEmoji: boolean
  /** Answers come in the oddest form that the application has to understand. */
  isOdd?: boolean
  userquota: number
  usermaxuploadfilesize: number
  canDownload: boolean
  canUpload: boolean
  advancedfeatures: Record<string, boolean>
  /** The site's style sheet for the application. */
  mobileStyles: string
  /** What `tool_mobile_get_config` answers. */
  config: Record<string, string>
}

export interface User {
  id: number
  username: string
  password: string
  firstname: string
  lastname: string
  email: string
  /** Nobody else sees the e-mail address. */
  hidesEmail?: boolean
  phone1?: string
  phone2?: string
  address?: string
  city?: string
  country?: string
  url?: string
  description?: string
  interests?: string
  /** Absent: the default avatar is used. */
  picture?: string
  customfields?: Record<string, string>
  preferences?: Record<string, string>
  /** All notifications are switched off. */
  emailstop?: boolean
  /** Only fills a large course, and is not offered as an account to try. */
  isExtra?: boolean
  /** 0: the site home, 1: the dashboard. */
  homepage: number
  /** Incremented to invalidate all tokens issued so far. */
  tokenGeneration: number
  mustChangePassword?: boolean
  isIncomplete?: boolean
  hasAgreed: boolean
  /** The code in the confirmation email, until the account is confirmed. */
  confirmation?: string
  isDeleted?: boolean
  lastaccess: number
}

export interface Category {
  id: number
  name: string
  description: string
  parent: number
}

export interface Course {
  id: number
  shortname: string
  fullname: string
  categoryid: number
  summary: string
  startdate: number
  enddate: number
  isHidden?: boolean
  sections: Section[]
  members: Member[]
  /** Anybody may join; with a key when there is one. */
  selfEnrolment?: { key?: string }
  /** Anybody may look around. */
  guestAccess?: boolean
}

export interface Member {
  userid: number
  role: 'student' | 'teacher'
  lastaccess: number
}

export interface Section {
  id: number
  name: string
  summary: string
  isHidden?: boolean
  availabilityinfo?: string
}

export interface CourseModule {
  /** The course module id, `cmid` in calls. */
  id: number
  course: number
  section: number
  modname: string
  /** The activity's own id among those of its type. */
  instance: number
  name: string
  intro?: string
  /** Whether the course page shows the intro. */
  showsIntro?: boolean
  isHidden?: boolean
  availabilityinfo?: string
  indent?: number
  /** 0 none, 1 separate, 2 visible groups. */
  groupmode?: 0 | 1 | 2
  /** Absent: completion is not tracked. */
  completion?: 'manual' | 'automatic'
  /** Automatic completion asks for nothing but a view. */
  completesOnView?: boolean
  /** When its settings last changed, in seconds. */
  timemodified?: number
  /** Who completed it, by user id. */
  completed?: Record<number, number>
  maxgrade?: number
  /** Its items, separated by commas. A grade is then a position on it, from 1. */
  scale?: string
  outcomes?: { id: string; name: string; scale: string }[]
  /** An advanced grading method, such as "rubric". */
  gradingMethod?: string
  /** The "structure" entry of its contents, such as a table of contents. */
  structure?: string
  /** The address of a URL activity. */
  externalurl?: string
  /** How a resource is shown: 0 and 1 allow embedding. */
  display?: number
}

export interface Group {
  id: number
  courseid: number
  name: string
  description: string
  members: number[]
}

export interface StoredFile {
  /** The file's address is that of its area, its path and its name. */
  area: string
  /** Begins and ends with "/". */
  path: string
  name: string
  source: FileSource
  /** Seconds. */
  timemodified: number
  author?: string
  /** Throttles the download, in bytes per second. */
  speed?: number
  /** Listed, but the download answers 404. */
  isLost?: boolean
  /** For the package of an add-on: the add-ons that it needs. */
  dependencies?: string[]
}

export type FileSource =
  /** A file of the folder `assets`. */
  | { asset: string }
  | { text: string }
  /** A document made of a title and paragraphs. */
  | { pdf: string[] }
  /** A zip file of a folder of the practice site. */
  | {
      packed: string
      /** As older authoring tools write it: in Windows-1252, with names in UTF-8 that are not marked so. */
      isLegacy?: boolean
    }
  /** The given number of made-up bytes. */
  | { size: number }
  /** An upload, in Base64. */
  | { base64: string }

export interface Letter {
  to: string
  subject: string
  /** Markup. */
  body: string
}
