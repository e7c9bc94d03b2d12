import type { ProfileField } from '../user/wire.ts'

/** The settings of a site's sign-up form. */
export interface SignupSettings {
  /** The parts of a name, such as "firstname". */
  namefields: string[]
  passwordpolicy?: string
  /** The address of the site's policy. */
  sitepolicy?: string
  defaultcity?: string
  country?: string
  recaptchachallengehash?: string
  recaptchachallengeimage?: string
  profilefields?: SignupProfileField[]
}

/** A custom profile field as the sign-up settings describe it. */
export interface SignupProfileField extends ProfileField {
  shortname: string
  signup?: number | boolean
  categoryid: number
  categoryname: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    auth_email_get_signup_settings: SignupSettings
    auth_email_signup_user: { success: boolean; warnings?: { message: string }[] }
    core_user_agree_site_policy: {
      status: boolean
      warnings?: { warningcode?: string; message: string }[]
    }
  }
}
