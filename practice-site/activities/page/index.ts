import type { Activity } from '../activity.ts'
import { defineByCourses, defineView, describeInstance, fileContents } from '../modules.ts'
import { seedPages } from './content.ts'

export const page: Activity = {
  type: 'page',
  seed: seedPages,
  contents: fileContents,
  functions: {
    mod_page_get_pages_by_courses: defineByCourses('page', (call, modules) => ({
      pages: modules.map((module) => describeInstance(call, module)),
      warnings: [],
    })),
    mod_page_view_page: defineView('page', 'pageid'),
  },
}
