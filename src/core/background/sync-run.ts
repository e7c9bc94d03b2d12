import type { Services } from '@/kernel/services'
import { withUnsentText } from '@/core/text/markup'
import {
  isRefusal,
  isWriteFailure,
  textOfFailure,
  toWriteFailure,
  type WriteFailure,
} from '@/core/util/failures'
import { completeAll } from '@/core/util/promises'
import { copy } from '@/core/util/records'
import type { RecordPlace } from './record-version'
import type { WaitingStore } from './waiting-store'

/** How the records of one store are sent. */
export interface Sender<R> {
  /**
   * Sends the record, just read from the store. Only a `WriteFailure` with `wserror` and without `advice`
   * gives the record up; every other failure keeps it, and the user is told of a plain `Refusal`. A record that
   * takes two calls notes the first with `saveProgress`.
   */
  send(record: R, saveProgress: (changes: Partial<R>) => Promise<void>): Promise<unknown>
  /** What the user is told when the site has refused the record. `error` may be empty. */
  warning(record: R, error: string): string | Promise<string>
  /**
   * Records of one lane are sent one after the other. If one does not arrive, the later ones wait, unless
   * `saveProgress` has moved it to another lane.
   */
  lane?(record: R): string | number | undefined
}

/** One synchronisation of one item. Waiting work leaves the device only through its methods. */
export class SyncRun {
  #updated = false

  constructor(
    private readonly qx: Services,
    readonly siteId: string,
    /**
     * Stores a warning until the user has seen it. For work that still waits, `waiting` names the record, and
     * the warning ends earlier if that is changed or removed.
     */
    readonly warn: (warning: string, waiting?: RecordPlace) => Promise<void>,
  ) {}

  /** Whether anything was sent or given up so far. */
  get updated(): boolean {
    return this.#updated
  }

  /** Sets `updated`, for work that was sent in another way than by `send`. */
  changed() {
    this.#updated = true
  }

  /** Removes a record that the site has taken. Resolves to false, and keeps it, if it was edited since. */
  sent<R extends object>(store: WaitingStore<R>, record: R): Promise<boolean> {
    this.changed()
    return store.removeUnchanged(record, this.siteId)
  }

  /**
   * Gives a record up. Resolves to false, and keeps it, if it was edited meanwhile. The warning is stored
   * first, with what the user has typed, and where their files are now.
   */
  async discard<R extends object>(
    store: WaitingStore<R>,
    record: R,
    warning: string,
  ): Promise<boolean> {
    if (!(await store.isUnchanged(record, this.siteId))) return false
    await this.warn(await this.#withUnsentWork(store, record, warning))
    this.changed()
    return store.removeUnchanged(record, this.siteId)
  }

  /** Warns that part of a record is given up, if the user has put anything there. The caller removes it. */
  async discardPart<R extends object>(store: WaitingStore<R>, part: R, warning: string) {
    const full = await this.#withUnsentWork(store, part, warning)
    if (full !== warning) await this.warn(full)
  }

  async #withUnsentWork<R extends object>(store: WaitingStore<R>, record: R, warning: string) {
    const files = await store.restoreFiles(record, this.siteId)
    const place = files.length && (await this.qx.$qxSharedFiles.keepUnsent(files, this.siteId))
    const words = withUnsentText(warning, ...store.textsOf(record))
    return place ? `${words} <br>${place}` : words
  }

  /**
   * Sends records, the lanes side by side, and removes each once the site has taken or refused it.
   * When all lanes have ended, rejects with the first failure that kept a record waiting.
   */
  async send<R extends object>(
    store: WaitingStore<R>,
    records: R[],
    sender: Sender<R>,
  ): Promise<void> {
    if (!records.length) return
    if (!this.qx.$qxApp.isOnline()) return Promise.reject()
    const lanes = Map.groupBy(records, (record) => sender.lane?.(record) ?? record)
    const hasLeftLane = async (listed: R) => {
      const stored = await store.reread(listed, this.siteId)
      return !!stored && sender.lane?.(stored) !== sender.lane?.(listed)
    }
    const sendLane = async ([listed, ...later]: R[]): Promise<void> => {
      if (!listed) return
      const sending = this.#sendOne(store, listed, sender)
      const goesOn = await sending.catch(() => hasLeftLane(listed))
      await completeAll([sending, goesOn && sendLane(later)])
    }
    await completeAll([...lanes.values()].map(sendLane))
  }

  /** Sends one record. Resolves to whether it has left the device, so that its lane may go on. */
  async #sendOne<R extends object>(store: WaitingStore<R>, listed: R, sender: Sender<R>) {
    const fresh = await store.reread(listed, this.siteId)
    if (!fresh) return true
    let record = fresh
    const saveProgress = async (changes: Partial<R>) => {
      this.changed()
      const next = copy({ ...record, ...changes })
      if (await store.noteAttempt(record, next, this.siteId)) record = next
    }
    const refusal = await refusalOf(() => sender.send(copy(record), saveProgress))
    if (!refusal) return this.sent(store, record)
    if (refusal.advice) return this.#keepForChange(store, record, refusal.advice, refusal.error)
    return this.discard(store, record, await sender.warning(record, textOfFailure(refusal.error)))
  }

  /** Keeps a refused record that the user can still change, and stores a warning. */
  async #keepForChange<R extends object>(
    store: WaitingStore<R>,
    record: R,
    advice: string,
    failure: unknown,
  ): Promise<never> {
    const warning = this.qx.$qxLang.instant(advice, { error: textOfFailure(failure) })
    if (await store.isUnchanged(record, this.siteId))
      await this.warn(warning, store.placeOf(record))
    return Promise.reject(failure)
  }
}

/** Resolves to the site's refusal, or to undefined after a success. Rejects with any other failure. */
async function refusalOf(send: () => Promise<unknown>): Promise<WriteFailure | undefined> {
  try {
    await send()
    return undefined
  } catch (failure) {
    if (isWriteFailure(failure)) return failure.wserror ? failure : Promise.reject(failure.error)
    // A plain `Refusal` may be that of a read, so the work waits.
    if (!isRefusal(failure)) throw failure
    return { advice: 'qx.core.warningtextrefused', ...toWriteFailure(failure) }
  }
}
