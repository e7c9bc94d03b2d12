/*
 * Adds the answers to the page activity's two calls to the shared `Answers` interface by
 * declaration merging.
 */
import type { ContentRecord } from '../../../core/components/course/activity/content/wire.ts'
import type {} from '../../../core/sites/wire.ts'

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_page_get_pages_by_courses: { pages: ContentRecord[] }
    mod_page_view_page: { status: boolean }
  }
}
