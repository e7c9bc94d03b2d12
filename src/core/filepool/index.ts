import { ignore } from '@/kernel/log'
import type { Module } from '@/kernel/module'
import { qxCoreEventLogin, qxCoreEventOnlineStatusChanged } from '@/core/events'
import { Filepool } from './filepool'
import { queueStore } from './queue-items'
import { siteStores } from './records'

export type * from './types'

/** Milliseconds after start-up or a reconnect before the queue resumes. */
const queueDelay = 1000

/** Runs the download queue whenever there is a connection, and looks for lost files at each login. */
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
      // Any connection loss stops the queue, even one too short to trigger the status event.
      addEventListener('online', startSoon)
    })
    qx.$qxEvents.on(qxCoreEventLogin, () => {
      const siteId = qx.$qxSitesManager.getCurrentSite()?.getId()
      if (siteId) qx.$qxFilepool.checkFiles(siteId).catch(ignore('look for lost files'))
    })
    qx.$qxEvents.on(qxCoreEventOnlineStatusChanged, (isOnline) => {
      if (isOnline) start()
    })
  },
}
