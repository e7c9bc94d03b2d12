import type { FileSource } from '../../../state.ts'

export interface SamplePost {
  userid: number
  /** How long ago it was written. */
  hours: number
  message: string
  /** Those that the message shows. */
  pictures?: Record<string, FileSource>
  files?: Record<string, FileSource>
  replies: SamplePost[]
}

export interface SampleDiscussion {
  subject: string
  first: SamplePost
  groupid?: number
  pinned?: boolean
  locked?: boolean
}

export const [ruth, maya, amara, oliver, priya, tomas, wei, helen] = [2, 3, 4, 5, 6, 7, 8, 9]
export const [jonas, leila, noah] = [10, 11, 12]

/** Line breaks in `text` separate paragraphs. */
export function post(userid: number, hours: number, text: string, ...replies: SamplePost[]) {
  const message = `<p>${text.replaceAll('\n', '</p><p>')}</p>`
  return { userid, hours, message, replies }
}
