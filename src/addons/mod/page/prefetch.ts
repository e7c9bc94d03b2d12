/*
 * Downloads pages for offline use, with the behaviour inherited from `ContentPrefetch`.
 */
import { ContentPrefetch } from '@/core/components/course/activity/content/prefetch'
import { qxaModPageComponent } from './page'

export class PagePrefetch extends ContentPrefetch {
  override readonly component = qxaModPageComponent
  /**
   * Matches whole names: "configuration", or whatever ends in "files", such as "contentfiles".
   */
  override readonly updatesNames = /^(configuration|.*files)$/
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModPagePrefetchHandler: PagePrefetch
  }
}
