import { ContentService } from '@/core/components/course/activity/content/service'
import type { ContentRecord } from '@/core/components/course/activity/content/wire'
import type { ModuleContent } from '@/core/components/course/types'
import { isMainPage, mapPaths } from './files'

export const qxaModPageComponent = 'qxaModPage'

/** Pages: one HTML document each, with files of its own. */
export class Page extends ContentService<ContentRecord> {
  readonly component = qxaModPageComponent

  /** The page's markup, with the site's addresses in place of relative ones. */
  getPageHtml(contents: ModuleContent[], moduleId: number): Promise<string> {
    const page = contents.findLast(isMainPage)
    return page ? this.readHtml(page, moduleId, mapPaths(contents)) : Promise.reject()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModPage: Page
  }
}
