import { ignore } from '@/kernel/log'
import type { Sender, SyncRun } from '@/core/background/sync-run'
import { Synchroniser } from '@/core/background/synchroniser'
import { forDisplay, textOfFailure, toWriteFailure } from '@/core/util/failures'
import { qxaMessagesAutomSyncedEvent, qxaMessagesComponent } from './constants'
import { sendUnlessArrived } from './delivery'
import { sortMessages, type QueuedMessage } from './records'

/** Milliseconds between two messages, since the site orders them by the second of their arrival. */
const pause = 1000

/** Sends the queued messages. Each recipient's queue is an item of its own. */
export class MessagesSync extends Synchroniser {
  override readonly component = qxaMessagesComponent
  /**
   * Queued messages that the site cannot take as they are. An open conversation retries its queue every few
   * seconds, but should tell the user only once.
   */
  readonly #unsendable = new Set<string>()
  /** The new messages whose conversations, in this window, wait to learn whether they were sent. */
  readonly #writers = new Map<string, PromiseWithResolvers<boolean>>()
  /** When the next message to a recipient may leave. */
  readonly #due = new Map<string, Promise<void>>()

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
      if (queued.length) await this.qx.$qxSitesManager.refreshOnce(siteid)
      const sync = async (userid: number) => {
        const warnings = await this.syncDiscussion(userid, siteid)
        events.triggerEverywhere(qxaMessagesAutomSyncedEvent, { siteid, userid, warnings })
      }
      await Promise.all([...new Set(queued.map(({ touserid }) => touserid))].map(sync))
    })
  }

  /** Sends what waits for one recipient. The warnings stay stored until a screen has shown them. */
  async syncDiscussion(userId: number, siteId?: string): Promise<string[]> {
    const { warnings } = await this.synchronise(userId, siteId, (run) =>
      this.#sendQueue(userId, run),
    )
    return warnings
  }

  /**
   * Sends a message that was just queued, behind older ones. Resolves with whether it has left the queue; a
   * refusal rejects with the site's text and stores no warning.
   */
  async sendNow(message: QueuedMessage, siteId: string): Promise<boolean> {
    if (!this.qx.$qxApp.isOnline()) return false
    const key = keyOf(message, siteId)
    const writer = Promise.withResolvers<boolean>()
    this.#writers.set(key, writer)
    const send = async () => {
      await this.syncDiscussion(message.touserid, siteId)
      // A run that was about to end may have missed the message, so another one follows.
      if (this.#writers.has(key)) await this.syncDiscussion(message.touserid, siteId)
    }
    // If the message is gone from the queue, another window may have sent it.
    const isStored = () => this.qx.$qxaMessagesOffline.store.reread(message, siteId)
    send()
      .catch(ignore('send a message'))
      .then(isStored)
      .then(
        (stored) => writer.resolve(!stored),
        () => writer.resolve(false),
      )
    const isGone = await writer.promise.finally(() => this.#writers.delete(key))
    const sent = { siteid: siteId, userid: message.touserid, warnings: [] }
    if (isGone) this.qx.$qxEvents.triggerElsewhere(qxaMessagesAutomSyncedEvent, sent)
    else this.qx.$qxCronDelegate.catchUpSoon()
    return isGone
  }

  /** Sends what waits for a recipient, in order, and what is written meanwhile. */
  async #sendQueue(userId: number, run: SyncRun): Promise<void> {
    const { $qxApp: app, $qxaMessagesOffline: offline, $qxClock: clock } = this.qx
    const send = sendUnlessArrived(this.qx, run.siteId)
    const recipient = `${run.siteId}#${userId}`
    try {
      for (;;) {
        const [message] = await this.#listSendable(userId, run.siteId)
        if (!message) return
        await this.#due.get(recipient)
        await this.#sendOne(message, run, send)
        const isDue = new Promise<void>((resume) => void clock.after(pause, resume))
        this.#due.set(recipient, isDue)
      }
    } catch (failure) {
      await this.#listSendable(userId, run.siteId)
        .then((queued) => offline.setMessagesDeviceOffline(queued, !app.isOnline(), run.siteId))
        .catch(ignore('flag the queued messages'))
      throw failure
    }
  }

  async #sendOne(message: QueuedMessage, run: SyncRun, send: Sender<QueuedMessage>['send']) {
    const { $qxaMessagesOffline: offline, $qxSitesManager: sites } = this.qx
    const key = keyOf(message, run.siteId)
    const writer = this.#writers.get(key)
    let refusal: string | undefined
    const sender: Sender<QueuedMessage> = {
      warning: (_message, error) => this.#warningOf(message, error, run.siteId),
      send: (...args) =>
        send(...args).catch((failure) => {
          const { wserror, error } = toWriteFailure(failure)
          // A refused message goes back into its conversation's field, unless the user has left the account.
          if (!writer || !wserror || !sites.isCurrentSite(run.siteId)) throw failure
          refusal = textOfFailure(error)
        }),
    }
    try {
      await run.send(offline.store, [message], sender)
    } catch (failure) {
      if (!toWriteFailure(failure).advice) throw failure
      this.#unsendable.add(key)
      return
    }
    if (refusal === undefined) writer?.resolve(true)
    else writer?.reject(refusal)
  }

  async #warningOf({ touserid }: QueuedMessage, error: string, siteId: string): Promise<string> {
    const reading = this.qx.$qxUser.getProfile(touserid, undefined, true, siteId)
    const recipient = await forDisplay('name the recipient', reading)
    const user = recipient?.fullname || touserid
    return this.qx.$qxLang.instant('qxa.messages.warningmessagenotsent', { user, error })
  }

  async #listSendable(userId: number, siteId: string): Promise<QueuedMessage[]> {
    const queued = await this.qx.$qxaMessagesOffline.getMessages(userId, siteId)
    return sortMessages(queued.filter((message) => !this.#unsendable.has(keyOf(message, siteId))))
  }
}

const keyOf = ({ touserid, timecreated }: QueuedMessage, siteId: string) =>
  `${siteId}#${touserid}#${timecreated}`

declare module '@/kernel/services' {
  interface Services {
    $qxaMessagesSync: MessagesSync
  }
}
