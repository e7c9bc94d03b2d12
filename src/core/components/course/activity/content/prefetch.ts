import { ignore } from '@/kernel/log'
import type { ContentFile } from '@/core/filepool'
import { ModulePrefetchHandler } from '../../prefetch/handler'
import type { Place } from '../../types'
import type { ContentService } from './service'
import type { ContentRecord } from './wire'

/** Downloads an activity that consists of its module's `contents`. */
export abstract class ContentPrefetch extends ModulePrefetchHandler {
  override readonly isResource = true

  protected abstract readonly service: Pick<
    ContentService<ContentRecord>,
    'isPluginEnabled' | 'hasRecords' | 'getRecord' | 'invalidateAnswers'
  >

  /** Whether the record lists the intro's files; otherwise they come from the module's description. */
  protected readonly listsIntroFiles: boolean = false

  override isEnabled(): Promise<boolean> | boolean {
    return this.qx.$qxSite.canDownloadFiles() && this.service.isPluginEnabled()
  }

  /** Also caches the record, which the screen needs for its description and settings. */
  override async downloadOrPrefetch(at: Place, prefetch: boolean, dirPath?: string) {
    await super.downloadOrPrefetch(at, prefetch, dirPath)
    await this.#findRecord(at)
  }

  override async getIntroFiles(at: Place): Promise<ContentFile[]> {
    const record = this.listsIntroFiles ? await this.#findRecord(at) : undefined
    return this.getIntroFilesFromInstance(at.module, record)
  }

  override async invalidateContent(at: Place): Promise<void> {
    await Promise.all([this.invalidateModule(at), super.invalidateContent(at)])
  }

  override invalidateModule({ module, courseId, site }: Place): Promise<void> {
    return this.service.invalidateAnswers(module.id, courseId, site.getId())
  }

  async #findRecord({ module, courseId, site }: Place): Promise<ContentRecord | undefined> {
    const siteId = site.getId()
    if (!(await this.service.hasRecords(siteId))) return undefined
    return this.service.getRecord(courseId, module.id, { siteId }).catch(ignore('read the record'))
  }
}
