import type { PublicConfig } from './types'

/*
 * What the application and a site must agree on. The practice site reads this file too, so it uses
 * neither the browser nor Node.
 */

/**
 * What each function of a site answers. The application reads its answers with these types, and the
 * practice site is held to them. A feature adds its functions in a `wire.ts` of its own:
 *
 *   declare module '@/core/sites/wire' { interface Answers { core_notes_get_notes: { notes: Note[] } } }
 *
 * An answer without any of its required members is taken for a gateway's page.
 */
export interface Answers {
  [siteInfoFunction]: SiteInfo
  tool_mobile_get_config: { settings: { name: string; value: string }[] }
  tool_mobile_get_public_config: PublicConfig
  tool_mobile_get_autologin_key: { autologinurl: string; key: string }
  core_group_get_activity_groupmode: { groupmode: number }
  core_group_get_activity_allowed_groups: { groups: Group[] }
  core_group_get_course_user_groups: { groups: Group[] }
  core_completion_update_activity_completion_status_manually: { status: boolean }
}

export type Answer<Name extends string> = Name extends keyof Answers ? Answers[Name] : unknown

export interface Group {
  id: number
  name: string
  description?: string
  courseid?: number
}

/** A file that a text shows, or that is attached to something. */
export interface SiteFile {
  filename: string
  fileurl: string
  filesize?: number
  /** Seconds. */
  timemodified?: number
}

/** The function that reports the site and its user to the application. */
export const siteInfoFunction = 'core_site_get_info'

/** What `siteInfoFunction` answers. Flags are 1 or 0. */
export interface SiteInfo {
  userid: number
  username: string
  fullname: string
  firstname: string
  lastname: string
  siteurl: string
  sitename: string
  userpictureurl: string
  /** 0: the site home, 1: the dashboard. */
  userhomepage?: number
  functions: { name: string }[]
  release?: string
  version?: string
  mobilecssurl?: string
  /** Bytes. */
  userquota?: number
  /** Bytes. */
  usermaxuploadfilesize?: number
  /** The course that is the site's home; 1 when absent. */
  homecourseid?: number
  /** What the mobile service lets the application do; not allowed when absent. */
  downloadfiles?: number
  uploadfiles?: number
  /** Private files are open to everybody who is signed in unless the site says 0. */
  usermanageownfiles?: number
  /** Features that a site switches on or off as a whole, such as "messaging" or "enablenotes". */
  advancedfeatures?: { name: string; value: number }[]
}

/** The prefix of functions that come from a site's additional mobile plug-in. */
export const qxCoreWSPrefix = 'local_mobile_'

/**
 * Sent beside the parameters of one call, as `true` or `false`; absent means `true`. Without the
 * filter a site returns texts as their authors wrote them, without rewriting it leaves the file URLs
 * in texts as it stores them.
 */
export const filterSetting = 'kelvrawsfilter'
export const rewriteUrlsSetting = 'kelvrawsrewriteurls'

/** Old function names and what replaced them. */
export const deprecatedFunctions: Readonly<Record<string, string>> = {
  kelvra_course_get_contents: 'core_course_get_contents',
  kelvra_enrol_get_users_courses: 'core_enrol_get_users_courses',
  kelvra_group_get_course_user_groups: 'core_group_get_course_user_groups',
  kelvra_message_send_instant_messages: 'core_message_send_instant_messages',
  kelvra_notes_create_notes: 'core_notes_create_notes',
  kelvra_user_get_course_user_profiles: 'core_user_get_course_user_profiles',
  kelvra_user_get_users_by_id: 'core_user_get_users_by_id',
}

/**
 * The version number of each release, oldest first. A point release adds its number: 3.1.2 is that
 * of 3.1 plus 2.
 */
export const kelvraReleases: Readonly<Record<string, number>> = {
  '2.4': 2012120300,
  '2.5': 2013060300,
  '2.6': 2013120200,
  '2.7': 2014060200,
  '2.8': 2014120100,
  '2.9': 2015060100,
  '3.0': 2015120700,
  '3.1': 2016060600,
  '3.2': 2016120500,
  '3.3': 2017060500,
}
