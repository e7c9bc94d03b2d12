import type { Services } from '@/kernel/services'
import { Synchroniser, qxCoreSyncInterval } from './synchroniser'

/** The state that all synchronisers share. */
export class Sync {
  /** The synchronisations that are running, by site, component and item. */
  readonly ongoing = new Map<string, Promise<unknown>>()

  constructor(private readonly qx: Services) {}

  /** A plain synchroniser, for remote add-ons, which cannot import and extend the class. */
  createChild(component: string, syncInterval = qxCoreSyncInterval): Synchroniser {
    const Child = class extends Synchroniser {
      override readonly component = component
      override readonly syncInterval = syncInterval
    }
    return new Child(this.qx)
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSync: Sync
  }
}
