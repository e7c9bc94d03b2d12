import { ContentPrefetch } from '@/core/components/course/activity/content/prefetch'
import { qxaModBookComponent } from './book'

export class BookPrefetch extends ContentPrefetch {
  override readonly component = qxaModBookComponent
  override readonly updatesNames = /^(configuration|.*files|entries)$/
  protected override readonly outdatedUnlessChecked = true
  protected override readonly listsIntroFiles = true

  /** Always the same, as a book's files do not tell when its chapters changed. */
  override async getRevisionAndTimemodified() {
    return { revision: '0', timemod: 0 }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModBookPrefetchHandler: BookPrefetch
  }
}
