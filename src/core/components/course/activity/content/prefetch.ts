import { ignore } from '@/kernel/log'
import type { ContentFile } from '@/core/filepool'
import { addressOf } from '@/core/filepool/ids'
import { getFileExtension, getMimeType } from '@/core/files/mime'
import { extractDownloadableFilesFromHtmlAsFakeFileObjects } from '@/core/util/html'
import { ModulePrefetchHandler } from '../../prefetch/handler'
import type { Place } from '../../types'
import type { ContentService } from './service'
import type { ContentRecord } from './wire'

function isPage({ filename = '' }: ContentFile): boolean {
  return getMimeType(getFileExtension(filename)) === 'text/html'
}

/** Downloads an activity that consists of its module's `contents`. */
export abstract class ContentPrefetch extends ModulePrefetchHandler {
  override readonly isResource = true

  /** The activity's service, such as `$qxaModPage` for the component "qxaModPage". */
  get #service() {
    return this.qx.$qxInjector.get(`$${this.component}`) as ContentService<ContentRecord>
  }

  /** Whether the record lists the intro's files; otherwise they come from the module's description. */
  protected readonly listsIntroFiles: boolean = false

  override isEnabled(): Promise<boolean> | boolean {
    return this.qx.$qxSite.canDownloadFiles() && this.#service.isPluginEnabled()
  }

  /** Downloads what the pages show from elsewhere on the site. By now, the pages are on the device. */
  protected override async downloadBorrowedFiles({ module, site }: Place) {
    const { $qxFilepool: pool, $qxFS: files } = this.qx
    const siteId = site.getId()
    const download = (listed: ContentFile[]) =>
      pool.downloadOrPrefetchFiles(siteId, listed, false, false, this.component, module.id)
    const read = async (page: ContentFile) =>
      files.readFile(await pool.getFilePathByUrl(siteId, addressOf(page)))
    for (const page of this.getContentDownloadableFiles(module).filter(isPage)) {
      const html = await read(page).catch(ignore('read a page that is gone from the site'))
      await download(extractDownloadableFilesFromHtmlAsFakeFileObjects(html ?? ''))
    }
  }

  override async getIntroFiles(at: Place): Promise<ContentFile[]> {
    const record = this.listsIntroFiles ? await this.readRecord(at) : undefined
    return this.getIntroFilesFromInstance(at.module, record)
  }

  override invalidateModule({ module, courseId, site }: Place): Promise<void> {
    return this.#service.invalidateAnswers(module.id, courseId, site.getId())
  }

  /** Reads the record, which the screen needs for its description and settings. */
  protected override async readRecord({ module, courseId, site }: Place) {
    const siteId = site.getId()
    if (!(await this.#service.hasRecords(siteId))) return undefined
    const reading = this.#service.getRecord(courseId, module.id, { siteId })
    return reading.catch(ignore('read the record'))
  }
}
