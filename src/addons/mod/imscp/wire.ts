/*
 * Adds the answers of two web service functions to the shared `Answers` interface by declaration
 * merging.
 */
import type { ContentRecord } from '../../../core/components/course/activity/content/wire.ts'
import type {} from '../../../core/sites/wire.ts'

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_imscp_get_imscps_by_courses: { imscps: ContentRecord[] }
    mod_imscp_view_imscp: { status: boolean }
  }
}
