/*
 * Types the `url` activity's record and adds the answers of its two calls to the shared `Answers`
 * interface.
 */
import type { ContentRecord } from '../../../core/components/course/activity/content/wire.ts'
import type {} from '../../../core/sites/wire.ts'

export interface UrlRecord extends ContentRecord {
  externalurl?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_url_get_urls_by_courses: { urls: UrlRecord[] }
    mod_url_view_url: { status: boolean }
  }
}
