/** The site's record of an activity that consists of its module's `contents`. */
export interface ContentRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  introfiles?: { filename: string; fileurl: string; filesize?: number; timemodified?: number }[]
}
