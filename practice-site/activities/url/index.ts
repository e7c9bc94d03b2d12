/*
 * Connects links to the practice site through the shared module helpers.
 */
import type { Activity } from '../activity.ts'
import { defineList, defineView, describeInstance } from '../modules.ts'
import { seedUrls } from './content.ts'

export const url: Activity = {
  type: 'url',
  seed: seedUrls,
  // A link has no stored file, so its address is the only content and the module's name stands in
  // as file name.
  contents: (_call, { name, externalurl }) => [
    { type: 'url', filename: name, fileurl: externalurl },
  ],
  functions: {
    mod_url_get_urls_by_courses: defineList('url', 'urls', (call, module) => ({
      ...describeInstance(call, module),
      externalurl: module.externalurl,
    })),
    mod_url_view_url: defineView('url', 'urlid'),
  },
}
