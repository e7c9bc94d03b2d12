import { ignore } from '@/kernel/log'
import { SyncRun, type Sender } from '@/core/background/sync-run'
import { Synchroniser } from '@/core/background/synchroniser'
import { toWriteFailure } from '@/core/util/failures'
import { qxaMessagesAutomSyncedEvent, qxaMessagesComponent } from './constants'
import { sendOnce } from './delivery'
import { sortMessages, type QueuedMessage } from './records'

/** Milliseconds between two sends. The site orders messages by the second of their arrival. */
const pause = 1000

/** Sends the queued messages; an item is a recipient. */
export class MessagesSync extends Synchroniser {
  override readonly component = qxaMessagesComponent
  /**
   * Queued messages that the site cannot take as they are. An open conversation retries its queue every few
   * seconds, but should tell the user only once.
   */
  readonly #unsendable = new Set<string>()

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
        events.triggerEverywhere(qxaMessagesAutomSyncedEvent, { siteid, userid, warnings })
      }
      await Promise.all([...new Set(queued.map(({ touserid }) => touserid))].map(sync))
    })
  }

  /** Resolves with the warnings, which stay stored until a screen has shown them. */
  async syncDiscussion(userId: number, siteId?: string): Promise<string[]> {
    const { warnings } = await this.synchronise(userId, siteId, (run) =>
      this.#sendQueue(userId, run),
    )
    return warnings
  }

  /**
   * Sends a message that was just queued, unless older ones wait before it. Resolves with whether it
   * has left the queue; a refusal rejects with the site's text and stores no warning.
   */
  async sendIfFirst(message: QueuedMessage, siteId: string): Promise<boolean> {
    if (!this.qx.$qxApp.isOnline()) return false
    let refusal: string | undefined
    const run = new SyncRun(this.qx, siteId, async () => {})
    const deliver = sendOnce(this.qx, siteId)
    const isRead = () => this.qx.$qxSitesManager.isCurrentSite(siteId)
    const sender: Sender<QueuedMessage> = {
      warning: (_message, error) => (refusal = error),
      // What is refused goes back into the form, also when it only has to be changed. Once the user has
      // left, it stays queued, and the next synchronisation stores a warning.
      send: (...message) =>
        deliver(...message).catch((failure) =>
          Promise.reject(isRead() ? { ...toWriteFailure(failure), advice: undefined } : undefined),
        ),
    }
    const send = async () => {
      const queued = await this.#listSendable(message.touserid, siteId)
      const position = queued.findIndex(({ timecreated }) => timecreated === message.timecreated)
      // A synchronisation that held the lock before may have sent the message.
      if (position === 0) await this.#sendInOrder([message], run, sender)
      return position <= 0
    }
    const isGone = await this.inTurn(message.touserid, siteId, send).catch(ignore('send a message'))
    if (refusal !== undefined) return Promise.reject(refusal)
    if (!isGone) this.qx.$qxCronDelegate.catchUpSoon()
    return !!isGone
  }

  async #sendQueue(userId: number, run: SyncRun): Promise<void> {
    const { $qxLang: language, $qxUser: users } = this.qx
    const queued = await this.#listSendable(userId, run.siteId)
    if (!queued.length) return
    const recipient = await users
      .getProfile(userId, undefined, true, run.siteId)
      .catch(ignore('look up the recipient'))
    const user = recipient?.fullname || userId
    await this.#sendInOrder(queued, run, {
      warning: (_message, error) =>
        language.instant('qxa.messages.warningmessagenotsent', { user, error }),
      send: sendOnce(this.qx, run.siteId),
    })
  }

  async #listSendable(userId: number, siteId: string): Promise<QueuedMessage[]> {
    const queued = await this.qx.$qxaMessagesOffline.getMessages(userId, siteId)
    return sortMessages(queued.filter((message) => !this.#unsendable.has(keyOf(message, siteId))))
  }

  async #sendInOrder(
    queued: QueuedMessage[],
    run: SyncRun,
    sender: Sender<QueuedMessage>,
  ): Promise<void> {
    const { $qxApp: app, $qxaMessagesOffline: offline, $qxClock: clock } = this.qx
    try {
      for (const [index, message] of queued.entries()) {
        if (index) await new Promise<void>((resume) => clock.after(pause, resume))
        await run.send(offline.store, [message], sender).catch((failure) => {
          if (!toWriteFailure(failure).advice) throw failure
          this.#unsendable.add(keyOf(message, run.siteId))
        })
      }
    } catch (failure) {
      await offline
        .setMessagesDeviceOffline(queued, !app.isOnline(), run.siteId)
        .catch(ignore('flag the queued messages'))
      throw failure
    }
  }
}

const keyOf = ({ touserid, timecreated }: QueuedMessage, siteId: string) =>
  `${siteId}#${touserid}#${timecreated}`

declare module '@/kernel/services' {
  interface Services {
    $qxaMessagesSync: MessagesSync
  }
}
