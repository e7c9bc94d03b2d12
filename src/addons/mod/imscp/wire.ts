import type {} from '../../../core/sites/wire.ts'

export interface ImscpRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_imscp_get_imscps_by_courses: { imscps?: ImscpRecord[] }
    mod_imscp_view_imscp: { status: boolean }
  }
}
