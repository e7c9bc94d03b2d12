/*
 * Defines the folder activity: its services, a screen that is loaded on demand, and a row whose
 * action opens that screen with the module, course and section.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Folder } from './folder'
import { FolderPrefetch } from './prefetch'

export const folder = defineActivity({
  type: 'folder',
  services: { $qxaModFolder: Folder, $qxaModFolderPrefetchHandler: FolderPrefetch },
  screens: { index: () => import('./screens/index.vue') },
  row: {
    extend(row, { qx, module, courseId: courseid, sectionId: sectionid }) {
      row.action = () => qx.$qxNavigation.go('site.mod_folder', { module, courseid, sectionid })
    },
  },
})
