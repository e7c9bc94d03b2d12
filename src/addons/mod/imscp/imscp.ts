import { findFrameAddress, resolveReference } from '@/core/components/course/activity/content/files'
import { ContentService } from '@/core/components/course/activity/content/service'
import type { ContentRecord } from '@/core/components/course/activity/content/wire'
import type { CourseModule } from '@/core/components/course/types'

export const qxaModImscpComponent = 'qxaModImscp'

/** Content packages: web pages with a table of contents. */
export class Imscp extends ContentService<ContentRecord> {
  readonly component = qxaModImscpComponent

  override async isPluginEnabled(siteId?: string): Promise<boolean> {
    const site = await this.site(siteId)
    return site.isVersionGreaterEqualThan('2.9') && site.canDownloadFiles()
  }

  /** The frame address of an item's page; nothing when it is neither downloaded nor reachable. */
  async getFileSrc(module: CourseModule, href: string): Promise<string | undefined> {
    const found = resolveReference(module.contents ?? [], href)
    return found && findFrameAddress(this.qx, module, found.file, found.rest)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModImscp: Imscp
  }
}
