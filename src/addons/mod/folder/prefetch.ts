import { ContentPrefetch } from '@/core/components/course/activity/content/prefetch'
import { qxaModFolderComponent } from './folder'

export class FolderPrefetch extends ContentPrefetch {
  override readonly component = qxaModFolderComponent

  protected get service() {
    return this.qx.$qxaModFolder
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModFolderPrefetchHandler: FolderPrefetch
  }
}
