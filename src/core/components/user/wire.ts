/** What the device keeps of everybody it has seen: enough for a name and a picture offline. */
export interface UserSummary {
  id: number
  fullname: string
  profileimageurl?: string
}

/** A person's profile. The site leaves out what the viewer may not see. */
export interface User extends UserSummary {
  email?: string
  phone1?: string
  phone2?: string
  address?: string
  city?: string
  /** A country code on the wire; `$qxUser` answers the country's name. */
  country?: string
  /** The personal web page. */
  url?: string
  interests?: string
  description?: string
  customfields?: ProfileField[]
  /** Only in a course profile. */
  roles?: Role[]
}

export interface Role {
  shortname: string
}

/** A custom profile field: with `type` and `value` in a profile, with its settings at sign-up. */
export interface ProfileField {
  type?: string
  datatype?: string
  /** The label. */
  name?: string
  shortname?: string
  value?: string | number
  required?: number | boolean
  locked?: number | boolean
  defaultdata?: string | null
  /** Each field type gives these its own meaning. */
  param1?: string | null
  param2?: string | null
  param3?: string | null
}

export interface Preference {
  /** The preference's name. */
  type: string
  value: string | number
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_user_get_course_user_profiles: User[]
    core_user_get_users_by_field: User[]
    core_user_get_users_by_id: User[]
    core_user_update_picture: { success: boolean; profileimageurl?: string }
  }
}
