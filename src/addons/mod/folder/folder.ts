import { ContentService } from '@/core/components/course/activity/content/service'
import type { ContentRecord } from '@/core/components/course/activity/content/wire'
import type { CourseModule } from '@/core/components/course/types'
import { formatContents, type Entry } from './tree'

export const qxaModFolderComponent = 'qxaModFolder'

/** Folders: files, possibly in subfolders. */
export class Folder extends ContentService<ContentRecord> {
  readonly component = qxaModFolderComponent

  override async isPluginEnabled(): Promise<boolean> {
    return true
  }

  /** The entries of the top level. Offline, they are those that came with the module. */
  async getEntries(module: CourseModule, courseId: number, sectionId?: number): Promise<Entry[]> {
    const { $qxApp: app, $qxCourse: course } = this.qx
    if (!app.isOnline() || (await this.hasRecords())) {
      return course.useContents(module, courseId, async (files) => formatContents(files))
    }
    module.contents = (await course.getModule(module.id, courseId, sectionId)).contents
    return formatContents(module.contents)
  }

  /** Leaves the downloaded files valid, since the row of each file compares the times itself. */
  override invalidateContent(moduleId: number, courseId: number, siteId?: string): Promise<void> {
    return this.invalidateAnswers(moduleId, courseId, siteId)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFolder: Folder
  }
}
