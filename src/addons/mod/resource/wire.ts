import type { ContentRecord } from '../../../core/components/course/activity/content/wire.ts'
import type {} from '../../../core/sites/wire.ts'

export interface ResourceRecord extends ContentRecord {
  /** How the teacher wants the file shown; see `display.ts`. */
  display?: number
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_resource_get_resources_by_courses: { resources: ResourceRecord[] }
    mod_resource_view_resource: { status: boolean }
  }
}
