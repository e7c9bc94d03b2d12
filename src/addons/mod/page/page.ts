import { ContentService } from '@/core/components/course/activity/content/service'
import type { ContentRecord } from '@/core/components/course/activity/content/wire'
import type { Reading } from '@/core/components/course/activity/service'
import type { ModuleContent } from '@/core/components/course/types'
import { isMainPage, mapPaths } from './files'

export const qxaModPageComponent = 'qxaModPage'

/** Pages: one HTML document each, with files of its own. */
export class Page extends ContentService<ContentRecord> {
  readonly component = qxaModPageComponent
  protected readonly listFunction = 'mod_page_get_pages_by_courses'

  /** The page's markup, with the site's addresses in place of relative ones. */
  getPageHtml(contents: ModuleContent[], moduleId: number): Promise<string> {
    const page = contents.findLast(isMainPage)
    return page ? this.readHtml(page, moduleId, mapPaths(contents)) : Promise.reject()
  }

  async logView(pageid: number): Promise<void> {
    if (!pageid) return Promise.reject()
    await this.report('mod_page_view_page', { pageid })
  }

  protected list(courseId: number, how?: Reading) {
    return this.readList(this.listFunction, 'pages', courseId, how)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModPage: Page
  }
}
