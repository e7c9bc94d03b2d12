/*
 * Ties the folder activity together: its seed, its file contents and two web service functions
 * built by the shared module helpers.
 */
import type { Activity } from '../activity.ts'
import { defineList, defineView, describeInstance, fileContents } from '../modules.ts'
import { seedFolders } from './content.ts'

export const folder: Activity = {
  type: 'folder',
  seed: seedFolders,
  contents: fileContents,
  functions: {
    mod_folder_get_folders_by_courses: defineList('folder', 'folders', describeInstance),
    mod_folder_view_folder: defineView('folder', 'folderid'),
  },
}
