import type {} from '../../../core/sites/wire.ts'

export interface FolderRecord {
  id: number
  coursemodule: number
  name: string
  intro?: string
}

declare module '../../../core/sites/wire.ts' {
  interface Answers {
    mod_folder_get_folders_by_courses: { folders?: FolderRecord[] }
    mod_folder_view_folder: { status: boolean }
  }
}
