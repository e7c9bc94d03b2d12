/** A badge as it was issued to one user. */
export interface IssuedBadge {
  uniquehash: string
  name: string
  description?: string
  /** The image. */
  badgeurl?: string
  issuername?: string
  issuercontact?: string
  /** Seconds. */
  dateissued?: number
  dateexpire?: number | null
  /** Only for the badge of a course. */
  courseid?: number | null
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_badges_get_user_badges: { badges: IssuedBadge[] }
  }
}
