import type { Services } from '@/kernel/services'
import { WaitingStore } from '@/core/background/waiting-store'
import type { StoreSchema } from '@/core/database'
import { qxaMessagesOfflineMessagesStore } from './constants'
import { siteTime } from '@/core/sites/time'
import type { QueuedMessage } from './records'

export const offlineMessagesStore: StoreSchema = {
  name: qxaMessagesOfflineMessagesStore,
  keyPath: ['touserid', 'smallmessage', 'timecreated'],
  indexes: ['touserid', 'useridfrom', 'smallmessage', 'timecreated', 'deviceoffline'].map(
    (name) => ({ name }),
  ),
}

/** Ids come as strings from addresses, and IndexedDB keeps 5 and "5" apart. */
type Id = number | string

const keyOf = (to: Id, smallmessage: string, timecreated: number) => ({
  touserid: Number(to),
  smallmessage,
  timecreated,
})

/** The queue of messages that wait to be sent. A missing site id means the current site. */
export class MessagesOffline {
  readonly store: WaitingStore<QueuedMessage>

  constructor(private readonly qx: Services) {
    this.store = new WaitingStore(qx, offlineMessagesStore, {
      textsOf: ({ smallmessage }) => [smallmessage],
    })
  }

  /** Queues a message: one at a time, so that they keep the order of the calls. */
  async saveMessage(to: Id, message: string, siteId?: string): Promise<QueuedMessage> {
    const id = siteId || this.qx.$qxSite.getId()
    return navigator.locks.request(`queue message ${id}`, async () => {
      const site = await this.qx.$qxSitesManager.getSite(id)
      const queued = await this.getMessages(to, id)
      // `timecreated` orders the queue and is part of the key, so it always increases.
      const time = Math.max(
        siteTime(this.qx, site) * 1000,
        ...queued.map(({ timecreated }) => timecreated + 1),
      )
      const record: QueuedMessage = {
        ...keyOf(to, message, time),
        useridfrom: site.getUserId(),
        textformat: 1,
        deviceoffline: this.qx.$qxApp.isOnline() ? 0 : 1,
      }
      return this.store.put(record, id)
    })
  }

  async deleteMessage(to: Id, message: string, timecreated: number, siteId?: string) {
    const record = await this.store.find(keyOf(to, message, timecreated), siteId)
    if (record) await this.store.remove(record, siteId)
  }

  async getMessage(to: Id, message: string, timecreated: number, siteId?: string) {
    return (await this.store.find(keyOf(to, message, timecreated), siteId)) ?? Promise.reject()
  }

  getMessages(to: Id, siteId?: string): Promise<QueuedMessage[]> {
    return this.store.list({ touserid: Number(to) }, siteId)
  }

  getAllMessages(siteId?: string): Promise<QueuedMessage[]> {
    return this.store.list({}, siteId)
  }

  getAllDeviceOfflineMessages(siteId?: string): Promise<QueuedMessage[]> {
    return this.store.list({ deviceoffline: 1 }, siteId)
  }

  hasMessages(to: Id, siteId?: string): Promise<boolean> {
    return this.store.has({ touserid: Number(to) }, siteId)
  }

  async setMessageDeviceOffline(
    to: Id,
    message: string,
    timecreated: number,
    value: boolean,
    siteId?: string,
  ): Promise<void> {
    const record = await this.getMessage(to, message, timecreated, siteId)
    await this.setMessagesDeviceOffline([record], value, siteId)
  }

  /** Flags those of the messages that are still queued; a deleted one does not come back. */
  async setMessagesDeviceOffline(messages: QueuedMessage[], value: boolean, siteId?: string) {
    const flag = async (message: QueuedMessage) => {
      const stored = await this.store.reread(message, siteId)
      if (!stored) return
      await this.store.replaceUnchanged(stored, { ...stored, deviceoffline: value ? 1 : 0 }, siteId)
    }
    await Promise.all(messages.map(flag))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMessagesOffline: MessagesOffline
  }
}
