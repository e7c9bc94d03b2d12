/*
 * Describes the page activity to the site: its seeding, its files and the web service functions
 * that answer for it.
 */
import type { Activity } from '../activity.ts'
import { defineList, defineView, describeInstance, fileContents } from '../modules.ts'
import { seedPages } from './content.ts'

export const page: Activity = {
  type: 'page',
  seed: seedPages,
  contents: fileContents,
  functions: {
    mod_page_get_pages_by_courses: defineList('page', 'pages', describeInstance),
    mod_page_view_page: defineView('page', 'pageid'),
  },
}
