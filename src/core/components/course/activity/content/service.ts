import { ignore } from '@/kernel/log'
import type { ContentFile } from '@/core/filepool'
import { addressOf } from '@/core/filepool/ids'
import { restoreSourcesInHtml } from '@/core/util/html'
import { allPromises, promiseWorks } from '@/core/util/promises'
import type { CourseModule } from '../../types'
import { typeOf } from '../names'
import { ActivityService, type Reading } from '../service'
import type { ContentRecord } from './wire'

/**
 * The service of an activity that consists of its module's `contents`, such as a page or a book. The site's
 * names derive from the type: `mod_page_get_pages_by_courses` lists `pages`, and `mod_page_view_page` takes a
 * `pageid`.
 */
export abstract class ContentService<T extends ContentRecord> extends ActivityService<T> {
  async logView(instance: number): Promise<void> {
    if (!instance) return Promise.reject()
    const type = typeOf(this.component)
    await this.report(`mod_${type}_view_${type}`, { [`${type}id`]: instance })
  }

  override async isPluginEnabled(siteId?: string): Promise<boolean> {
    return (await this.site(siteId)).canDownloadFiles()
  }

  /** Whether the site has a record for each activity. Older sites do not. */
  hasRecords(siteId?: string): Promise<boolean> {
    return this.offers([this.#listFunction], siteId)
  }

  getRecord(courseId: number, moduleId: number, how?: Reading): Promise<T> {
    return this.find(courseId, 'coursemodule', moduleId, how)
  }

  /** The record, or on a site without records as much of it as the course module tells. */
  async describe(module: CourseModule, courseId: number): Promise<ContentRecord & Partial<T>> {
    if (await this.hasRecords()) return this.getRecord(courseId, module.id)
    return this.recordOf(await this.qx.$qxCourse.getModule(module.id, courseId))
  }

  recordOf({ id, instance, name, description }: CourseModule): ContentRecord & Partial<T> {
    const record: ContentRecord = { id: instance, coursemodule: id, name, intro: description }
    return record as ContentRecord & Partial<T>
  }

  /** Invalidates the record, and the module with its contents. */
  invalidateAnswers(moduleId: number, courseId: number, siteId?: string): Promise<void> {
    return allPromises([
      this.invalidate([this.listKeyOf(courseId)], siteId),
      this.qx.$qxCourse.invalidateModule(moduleId, siteId),
    ])
  }

  protected async list(courseId: number, how?: Reading): Promise<T[]> {
    const [data, key] = [{ courseids: [courseId] }, this.listKeyOf(courseId)]
    const member = `${typeOf(this.component)}s`
    const answer = await this.read(this.#listFunction, data, key, how)
    return (answer as Record<string, T[]>)[member]
  }

  get #listFunction(): string {
    const type = typeOf(this.component)
    return `mod_${type}_get_${type}s_by_courses`
  }

  /** Reads an HTML file through the file pool, with the site's addresses in place of relative ones. */
  protected async readHtml(
    page: ContentFile,
    moduleId: number,
    paths: Record<string, string>,
    onLink?: (link: HTMLAnchorElement, path: string) => void,
  ): Promise<string> {
    return restoreSourcesInHtml(await this.#readText(page, moduleId), paths, onLink)
  }

  async #readText(page: ContentFile, moduleId: number): Promise<string> {
    const { $qxFilepool: pool, $qxFS: files, $qxHttp: http } = this.qx
    const site = await this.site()
    const url = addressOf(page)
    if (!files.isAvailable()) {
      const { data } = await http.get(site.fixPluginfileURL(url), { responseType: 'text' })
      return typeof data === 'string' ? data : Promise.reject()
    }
    const owner = [this.component, moduleId] as const
    const arriving = pool.downloadUrl(
      site.getId(),
      url,
      false,
      ...owner,
      page.timemodified,
      undefined,
      page,
    )
    await site.unlessSilent(promiseWorks(arriving))
    const read = async () => files.readFile(await pool.getFilePathByUrl(site.getId(), url))
    // If the site is silent, an older copy will do. Without one, the text has to arrive first.
    return read().catch(ignore('read a text before it has arrived', () => arriving.then(read)))
  }
}
