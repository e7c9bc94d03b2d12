import type {} from '../../../core/sites/wire.ts'

export interface UrlRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  externalurl?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_url_get_urls_by_courses: { urls?: UrlRecord[] }
    mod_url_view_url: { status: boolean }
  }
}
