import type { Module } from '@/kernel/module'
import { qxCoreEventOnlineStatusChanged } from '@/core/events'
import { Filepool } from './filepool'
import { queueStore } from './queue-items'
import { siteStores } from './records'

export type * from './types'

/** Milliseconds after the start, or the return of the connection, before the queue takes up its work. */
const queueDelay = 1000

/** Has the queue work whenever there is a connection. */
export const filepool: Module = {
  name: 'qx.core.filepool',
  services: { $qxFilepool: Filepool },
  configure(qx) {
    qx.$qxApp.registerStore(queueStore)
    qx.$qxSitesFactory.registerStores(siteStores)
  },
  run(qx) {
    const start = () => qx.$qxFilepool.checkQueueProcessing()
    const startSoon = () => qx.$qxClock.after(queueDelay, start)
    void qx.$qxApp.ready().then(() => {
      startSoon()
      // Every gap in the connection stops the queue, also one that is too short to be announced.
      addEventListener('online', startSoon)
    })
    qx.$qxEvents.on(qxCoreEventOnlineStatusChanged, (isOnline) => {
      if (isOnline) start()
    })
  },
}
