/*
 * Prefetches folders entirely by the inherited means, under the same component name as the
 * `Folder` service.
 */
import { ContentPrefetch } from '@/core/components/course/activity/content/prefetch'
import { qxaModFolderComponent } from './folder'

export class FolderPrefetch extends ContentPrefetch {
  override readonly component = qxaModFolderComponent
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFolderPrefetchHandler: FolderPrefetch
  }
}
