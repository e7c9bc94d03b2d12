/*
 * Adds the answers to two folder requests to the site's shared `Answers` interface.
 */
import type { ContentRecord } from '../../../core/components/course/activity/content/wire.ts'
import type {} from '../../../core/sites/wire.ts'

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_folder_get_folders_by_courses: { folders: ContentRecord[] }
    mod_folder_view_folder: { status: boolean }
  }
}
