import { ignore } from '@/kernel/log'
import type { Sender, SyncRun } from '@/core/background/sync-run'
import { Synchroniser } from '@/core/background/synchroniser'
import { qxaMessagesAutomSyncedEvent, qxaMessagesComponent } from './constants'
import { hasArrived, makeMark, readSent } from './delivery'
import { sortMessages, type QueuedMessage } from './records'

/** Milliseconds between two sends. The site orders messages by the second of their arrival. */
const pause = 1000

/** Sends the queued messages; an item is a recipient. */
export class MessagesSync extends Synchroniser {
  override readonly component = qxaMessagesComponent

  /**
   * Sends the queues of one site or of all. `onlyDeviceOffline` picks the recipients with a message
   * that was queued offline.
   */
  syncAllDiscussions(siteId?: string, onlyDeviceOffline = false): Promise<void> {
    const { $qxaMessagesOffline: offline, $qxEvents: events } = this.qx
    return this.onEachSite(siteId, async (siteid) => {
      const queued = await (onlyDeviceOffline
        ? offline.getAllDeviceOfflineMessages(siteid)
        : offline.getAllMessages(siteid))
      const sync = async (userid: number) => {
        const warnings = await this.syncDiscussion(userid, siteid)
        events.trigger(qxaMessagesAutomSyncedEvent, { siteid, userid, warnings })
      }
      await Promise.all([...new Set(queued.map(({ touserid }) => touserid))].map(sync))
    })
  }

  /** Resolves with the warnings, which stay stored until the conversation has shown them. */
  async syncDiscussion(userId: number, siteId?: string): Promise<string[]> {
    const { warnings } = await this.synchronise(userId, siteId, (run) => this.#send(userId, run))
    return warnings
  }

  async #send(userId: number, run: SyncRun): Promise<void> {
    const { $qxApp: app, $qxaMessagesOffline: offline, $qxClock: clock } = this.qx
    const queued = sortMessages(await offline.getMessages(userId, run.siteId))
    if (!queued.length) return
    const sender = await this.#makeSender(userId, run.siteId)
    try {
      for (const [index, message] of queued.entries()) {
        if (index) await new Promise<void>((resume) => clock.after(pause, resume))
        await run.send(offline.store, [message], sender)
      }
    } catch (failure) {
      await offline
        .setMessagesDeviceOffline(queued, !app.isOnline(), run.siteId)
        .catch(ignore('flag the queued messages'))
      throw failure
    }
  }

  async #makeSender(userId: number, siteId: string): Promise<Sender<QueuedMessage>> {
    const { $qxaMessages: messages, $qxaMessagesOffline: offline, $qxLang: language } = this.qx
    const recipient = await this.qx.$qxUser
      .getProfile(userId, undefined, true, siteId)
      .catch(ignore('look up the recipient'))
    const user = recipient?.fullname || userId
    return {
      warning: (_message, error) =>
        language.instant('qxa.messages.warningmessagenotsent', { user, error }),
      send: async (message, saveProgress) => {
        const { smallmessage: text, mark } = message
        const sent = await readSent(this.qx, userId, siteId)
        if (sent && mark && hasArrived(sent, text, mark)) return
        if (sent) await saveProgress({ mark: makeMark(sent, text) })
        const isDeleted = !(await offline.store.reread(message, siteId))
        if (!isDeleted) await messages.sendMessageOnline(userId, text, siteId)
      },
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaMessagesSync: MessagesSync
  }
}
