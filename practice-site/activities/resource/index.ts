/*
 * Connects file resources to the practice site through the shared module helpers, adding only
 * `display` to the description, with 0 for a module that sets none.
 */
import type { Activity } from '../activity.ts'
import { defineList, defineView, describeInstance, fileContents } from '../modules.ts'
import { seedResources } from './content.ts'

export const resource: Activity = {
  type: 'resource',
  seed: seedResources,
  contents: fileContents,
  functions: {
    mod_resource_get_resources_by_courses: defineList('resource', 'resources', (call, module) => ({
      ...describeInstance(call, module),
      display: module.display ?? 0,
    })),
    mod_resource_view_resource: defineView('resource', 'resourceid'),
  },
}
