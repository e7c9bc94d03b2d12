/*
 * Fits the shared download of content modules to packages: every download goes through `prefetch`,
 * and the manifest is left out.
 */
import { ContentPrefetch } from '@/core/components/course/activity/content/prefetch'
import type { Place } from '@/core/components/course/types'
import type { ContentFile } from '@/core/filepool'
import { qxaModImscpComponent } from './imscp'

export class ImscpPrefetch extends ContentPrefetch {
  override readonly component = qxaModImscpComponent
  protected override readonly listsIntroFiles = true

  /** Uses the queue in any case, since a package may have hundreds of files. */
  override download(at: Place): Promise<void> {
    return this.prefetch(at)
  }

  /**
   * The manifest is excluded on top of whatever the base class rules out, as the reader gets the
   * pages without it.
   */
  override isFileDownloadable(file: ContentFile): boolean {
    return super.isFileDownloadable(file) && file.filename !== 'imsmanifest.xml'
  }

  protected override hasOwnFolder(): boolean {
    return true
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModImscpPrefetchHandler: ImscpPrefetch
  }
}
