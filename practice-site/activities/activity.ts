import type { ModuleContent } from '../../src/core/components/course/wire.ts'
import type { Call, Functions } from '../functions/define.ts'
import type { CourseModule, SiteState } from '../state.ts'

/** What one type of activity brings to the site. */
export interface Activity {
  /** The module type, such as "page". */
  type: string
  functions?: Functions
  /** Adds its sample modules, files and records to a new site. */
  seed?(state: SiteState, siteUrl: string): void
  /** The module's `contents` in the course, for the types that have any. */
  contents?(call: Call, module: CourseModule): ModuleContent[]
  /**
   * For the update check: the times at which its own records changed, by the name of the update, such
   * as `{ discussions: [...] }`. Changes of the module and its files are reported anyway. `false` for a
   * type that the site cannot check.
   */
  changes?: false | ((call: Call, module: CourseModule) => Record<string, number[]>)
}
