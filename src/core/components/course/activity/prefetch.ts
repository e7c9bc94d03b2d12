import { ignore } from '@/kernel/log'
import type { ContentFile } from '@/core/filepool'
import { uniqueArray } from '@/core/util/records'
import { ModulePrefetchHandler, type PackageVersion } from '../prefetch/handler'
import type { Place } from '../types'
import type { ActivityService } from './service'

/** The prefetch handler of an activity that is more than files: it fills the response cache too. */
export abstract class ActivityPrefetch extends ModulePrefetchHandler {
  protected abstract readonly service: ActivityService<object>

  /** Let it fail: the size is then unknown, and a download does not pass for complete. */
  abstract override getFiles(at: Place): Promise<ContentFile[]>

  /**
   * Reads all that the screens read, and queues the files. Only a `single` download, which the user
   * asked for by itself, may ask a question or start a timed attempt.
   */
  protected abstract fetch(at: Place, single: boolean): Promise<PackageVersion | void>

  override isEnabled(): Promise<boolean> {
    return this.service.isPluginEnabled()
  }

  override prefetch(at: Place, single = false): Promise<void> {
    return this.prefetchPackage(at, async () => (await this.fetch(at, single)) ?? {})
  }

  override download(at: Place): Promise<void> {
    return this.prefetch(at)
  }

  override invalidateContent({ module, courseId, site }: Place): Promise<void> {
    return this.service.invalidateContent(module.id, courseId, site.getId())
  }

  /** Downloads files as part of the module. */
  protected queueFiles({ module, site }: Place, files: ContentFile[]): Promise<void> {
    return this.qx.$qxFilepool.addFilesToQueueByUrl(site.getId(), files, this.component, module.id)
  }

  /** Fetches the profiles of the people whom the activity shows. Their pictures may fail. */
  protected async fetchPeople(
    { courseId, site }: Place,
    people: { userid?: number; picture?: string }[],
  ): Promise<void> {
    const { $qxFilepool: pool, $qxUser: users } = this.qx
    const userIds = people.flatMap(({ userid }) => userid || [])
    const pictures = uniqueArray(people.flatMap(({ picture }) => picture || []))
    await Promise.all([
      users.prefetchProfiles(userIds, courseId, site.getId()),
      ...pictures.map((url) =>
        pool.addToQueueByUrl(site.getId(), url).catch(ignore('download a picture')),
      ),
    ])
  }
}
