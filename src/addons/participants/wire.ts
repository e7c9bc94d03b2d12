/** Somebody enrolled in a course. Old sites send `userid` and `profileimgurl` for the id and the picture. */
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
