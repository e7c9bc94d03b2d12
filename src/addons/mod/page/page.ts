import { ActivityService, type Reading } from '@/core/components/course/activity/service'
import type { ModuleContent } from '@/core/components/course/types'
import { restoreSourcesInHtml } from '@/core/util/html'
import { allPromises } from '@/core/util/promises'
import { isMainPage, mapPaths } from './files'
import type { PageRecord } from './wire'

export const qxaModPageComponent = 'qxaModPage'

const listFunction = 'mod_page_get_pages_by_courses'
const cacheKeyOf = (courseId: number) => `qxaModPage:page:${courseId}`

/** Pages: one HTML document each, with files of its own. */
export class Page extends ActivityService<PageRecord> {
  readonly component = qxaModPageComponent

  override async isPluginEnabled(siteId?: string): Promise<boolean> {
    return (await this.site(siteId)).canDownloadFiles()
  }

  isGetPageWSAvailable(): boolean {
    return this.qx.$qxSite.wsAvailable(listFunction)
  }

  getPageData(courseId: number, moduleId: number, how?: Reading): Promise<PageRecord> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  /** The page's markup, with the site's addresses in place of relative ones. */
  async getPageHtml(contents: ModuleContent[], moduleId: number): Promise<string> {
    const url = contents.findLast(isMainPage)?.fileurl
    if (!url) return Promise.reject()
    return restoreSourcesInHtml(await this.#readMainFile(url, moduleId), mapPaths(contents))
  }

  async logView(pageid: number): Promise<void> {
    if (!pageid) return Promise.reject()
    await this.write('mod_page_view_page', { pageid })
  }

  invalidatePageData(courseId: number, siteId?: string): Promise<void> {
    return this.invalidate([cacheKeyOf(courseId)], siteId)
  }

  /** The page's record, and the module with its contents. */
  invalidateAnswers(moduleId: number, courseId: number, siteId: string): Promise<void> {
    return allPromises([
      this.invalidatePageData(courseId, siteId),
      this.qx.$qxCourse.invalidateModule(moduleId, siteId),
    ])
  }

  protected async list(courseId: number, how?: Reading) {
    const data = { courseids: [courseId] }
    return (await this.read(listFunction, data, cacheKeyOf(courseId), how)).pages
  }

  async #readMainFile(url: string, moduleId: number): Promise<string> {
    const { $qxFilepool: pool, $qxFS: files } = this.qx
    const site = await this.site()
    if (!files.isAvailable()) {
      const { data } = await this.qx.$qxHttp.get(site.fixPluginfileURL(url), {
        responseType: 'text',
      })
      return typeof data === 'string' ? data : Promise.reject()
    }
    await pool.downloadUrl(site.getId(), url, false, qxaModPageComponent, moduleId)
    return files.readFile(await pool.getFilePathByUrl(site.getId(), url))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModPage: Page
  }
}
