/*
 * Everything that a practice site knows, as plain records: tests read and change them. An area with
 * records of its own adds them here from its file:
 *
 *   declare module '../state.ts' { interface SiteState { notes: Note[] } }
 */

export interface SiteState {
  settings: Settings
  users: User[]
  categories: Category[]
  courses: Course[]
  modules: CourseModule[]
  groups: Group[]
  files: StoredFile[]
  /** Browser sessions: the user's id by cookie. */
  sessions: Record<string, number>
  /** Keys that sign a browser in once: the user's id by key. */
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
  /** 1: in the application, 2: in a browser, 3: in a browser window of the application. */
  typeoflogin: 1 | 2 | 3
  /** A message closes the site for maintenance. */
  maintenance?: string
  hasWebServices: boolean
  hasMobileServices: boolean
  /** Functions that the site does not offer. One that replaced an older function leaves that. */
  functionsOff: string[]
  /** The additional mobile plug-in: the login type that it asks for, and the functions it brings. */
  mobilePlugin?: { code: number; functions: string[] }
  /** People can sign in with an account of somebody else's. */
  identityProvider?: string
  hasSignup: boolean
  hasCaptcha: boolean
  authinstructions: string
  /** Characters above U+FFFF cannot be stored. */
  refusesEmoji: boolean
  userquota: number
  usermaxuploadfilesize: number
  canDownload: boolean
  canUpload: boolean
  advancedfeatures: Record<string, boolean>
  /** The style sheet that the application takes on. */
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
  city?: string
  country?: string
  description?: string
  interests?: string
  /** Absent: the site's own picture stands in. */
  picture?: string
  customfields?: Record<string, string>
  /** 0: the site home, 1: the dashboard. */
  homepage: number
  /** Raised when the tokens given out so far shall be worth nothing. */
  tokenGeneration: number
  mustChangePassword?: boolean
  isIncomplete?: boolean
  hasAgreed: boolean
  /** The code in the letter to a new user, until it came back. */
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
  /** The intro stands on the course page. */
  showsIntro?: boolean
  isHidden?: boolean
  availabilityinfo?: string
  indent?: number
  /** 0 none, 1 separate, 2 visible groups. */
  groupmode?: 0 | 1 | 2
  /** Absent: completion is not tracked. */
  completion?: 'manual' | 'automatic'
  /** Who completed it, by user id. */
  completed?: Record<number, number>
  maxgrade?: number
  /** What the first entry of its contents tells, such as a table of contents. */
  structure?: string
  /** The address of a URL activity. */
  externalurl?: string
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
  /** Bytes a second, for a file that takes its time. */
  speed?: number
  /** Listed, but gone when somebody asks for it. */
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
  | { packed: string }
  /** The given number of made-up bytes. */
  | { size: number }
  /** What somebody sent, in Base64. */
  | { base64: string }

export interface Letter {
  to: string
  subject: string
  /** Markup. */
  body: string
}
