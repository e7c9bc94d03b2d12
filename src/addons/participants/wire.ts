/** Somebody enrolled in a course. The older function names the id and the picture differently. */
export interface EnrolledUser {
  id?: number
  userid?: number
  fullname: string
  profileimageurl?: string
  profileimgurl?: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_enrol_get_enrolled_users: EnrolledUser[]
    kelvra_enrol_get_enrolled_users: EnrolledUser[]
  }
}
