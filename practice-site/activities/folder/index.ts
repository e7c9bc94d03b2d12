import type { Activity } from '../activity.ts'
import { defineByCourses, defineView, describeInstance, fileContents } from '../modules.ts'
import { seedFolders } from './content.ts'

export const folder: Activity = {
  type: 'folder',
  seed: seedFolders,
  contents: fileContents,
  functions: {
    mod_folder_get_folders_by_courses: defineByCourses('folder', (call, modules) => ({
      folders: modules.map((module) => describeInstance(call, module)),
      warnings: [],
    })),
    mod_folder_view_folder: defineView('folder', 'folderid'),
  },
}
