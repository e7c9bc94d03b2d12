import type {} from '../../../core/sites/wire.ts'

export interface LtiRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
  icon?: string
  secureicon?: string
}

export interface LaunchParameter {
  name: string
  value: string
}

/** Signed by the site, for a single use and a short time. */
export interface LaunchData {
  endpoint: string
  /** In the order in which they are posted. */
  parameters: LaunchParameter[]
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_lti_get_ltis_by_courses: { ltis: LtiRecord[] }
    mod_lti_get_tool_launch_data: LaunchData
    mod_lti_view_lti: { status: boolean }
  }
}
