import type { Services } from '@/kernel/services'
import { Synchroniser, qxCoreSyncInterval } from './synchroniser'

/** What all synchronisers share. */
export class Sync {
  /** The synchronisations that are running, by site, component and item. */
  readonly ongoing = new Map<string, Promise<unknown>>()

  constructor(private readonly qx: Services) {}

  /** A plain synchroniser, for add-ons that a site brings: they cannot extend the class. */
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
