import { ModulePrefetchHandler } from '@/core/components/course/prefetch/handler'
import type { Place } from '@/core/components/course/types'
import { qxaModPageComponent } from './page'

export class PagePrefetch extends ModulePrefetchHandler {
  override readonly component = qxaModPageComponent
  override readonly isResource = true
  override readonly updatesNames = /^configuration$|^.*files$/

  override invalidateContent({ module, courseId, site }: Place): Promise<void> {
    return this.qx.$qxaModPage.invalidateContent(module.id, courseId, site.getId())
  }

  override invalidateModule({ module, courseId, site }: Place): Promise<void> {
    return this.qx.$qxaModPage.invalidateAnswers(module.id, courseId, site.getId())
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModPagePrefetchHandler: PagePrefetch
  }
}
