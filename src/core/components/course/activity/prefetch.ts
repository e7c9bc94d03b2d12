import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { ContentFile } from '@/core/filepool'
import {
  extractDownloadableFilesFromHtml,
  extractDownloadableFilesFromHtmlAsFakeFileObjects,
} from '@/core/util/html'
import {
  ModulePrefetchHandler,
  versionOfFiles,
  type PackageVersion,
  type SingleDownload,
} from '../prefetch/handler'
import type { Place } from '../types'
import type { ActivityService } from './service'

/** The prefetch handler of an activity that is more than files: it fills the response cache too. */
export abstract class ActivityPrefetch extends ModulePrefetchHandler {
  protected abstract readonly service: ActivityService<object>

  /** Has to reject if files cannot be listed: a download without them would count as complete. */
  abstract override getFiles(at: Place): Promise<ContentFile[]>

  /**
   * Reads all that the screens read, and queues the files. Only a `single` download, which the user
   * asked for by itself, may ask a question or start a timed attempt. Unless it resolves with a version,
   * the download is stored under `getRevision` and `getTimemodified`.
   */
  protected abstract fetch(at: Place, single: SingleDownload): Promise<PackageVersion | void>

  override isEnabled(): Promise<boolean> {
    return this.service.isPluginEnabled()
  }

  override prefetch(at: Place, single: SingleDownload = false): Promise<void> {
    return this.prefetchPackage(at, async (fresh) => {
      const version = await this.fetch(fresh, single)
      if (version) return version
      return { revision: await this.getRevision(fresh), timemod: await this.getTimemodified(fresh) }
    })
  }

  override async getRevisionAndTimemodified(at: Place): Promise<Required<PackageVersion>> {
    return versionOfFiles(await this.getFiles(at))
  }

  override download(at: Place): Promise<void> {
    return this.prefetch(at)
  }

  /** Adds a digest of the intro's URLs if its files are not listed: only that tells if they have changed. */
  protected withIntroDigest(
    revision: string,
    { intro, introfiles }: { intro?: string; introfiles?: unknown },
  ): string {
    if (introfiles || !intro) return revision
    return `${revision}#${md5(JSON.stringify(extractDownloadableFilesFromHtml(intro).sort()))}`
  }

  /** Dates a download after the attempt that it has begun, which would otherwise count as a later change. */
  protected noteNewAttempt({ module, site }: Place): Promise<void> {
    return this.qx.$qxFilepool
      .updatePackageDownloadTime(site.getId(), this.component, module.id)
      .catch(ignore('update the download time'))
  }

  /** Downloads files as part of the module, except what is gone from the site. */
  protected queueFiles({ module, site }: Place, files: ContentFile[]): Promise<void> {
    return this.qx.$qxFilepool.addFilesToQueueByUrl(site.getId(), files, this.component, module.id)
  }

  /** Downloads what texts show, such as pictures of the course, which the site does not list with them. */
  protected queueFilesOfTexts(at: Place, texts: (string | null | undefined)[]): Promise<void> {
    const shown = texts.map((text) => extractDownloadableFilesFromHtmlAsFakeFileObjects(text ?? ''))
    return this.queueFiles(at, shown.flat())
  }

  /** Fetches the profiles and pictures of the people whom the activity shows, as far as the site has them. */
  protected async fetchPeople(
    { courseId, site }: Place,
    people: { userid?: number; picture?: string }[],
  ): Promise<void> {
    const { $qxUser: users } = this.qx
    const userIds = people.flatMap(({ userid }) => userid || [])
    const pictures = people.flatMap(({ picture }) => picture || [])
    await Promise.all([
      users.prefetchProfiles(userIds, courseId, site.getId()),
      users.prefetchPictures(pictures, site.getId()),
    ])
  }
}
