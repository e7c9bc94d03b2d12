export interface Comment {
  userid: number
  fullname: string
  /** The author's profile page on the site. */
  profileurl: string
  /** The time of writing as the site words it. */
  time: string
  /** Seconds. */
  timecreated: number
  /** HTML. */
  content: string
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_comment_get_comments: { comments?: Comment[] }
  }
}
