import type {} from '../../../core/sites/wire.ts'

export interface PageRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_page_get_pages_by_courses: { pages?: PageRecord[] }
    mod_page_view_page: { status: boolean }
  }
}
