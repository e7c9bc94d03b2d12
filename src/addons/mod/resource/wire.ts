import type {} from '../../../core/sites/wire.ts'

export interface ResourceRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  /** How the teacher wants the file shown; see `display.ts`. */
  display?: number
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_resource_get_resources_by_courses: { resources?: ResourceRecord[] }
    mod_resource_view_resource: { status: boolean }
  }
}
