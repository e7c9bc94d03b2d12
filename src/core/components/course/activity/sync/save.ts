import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { SyncResult } from '@/core/background/synchroniser'
import type { WaitingStore } from '@/core/background/waiting-store'
import type { ComponentId } from '@/core/filepool'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import { refuseWrite, toWriteFailure } from '@/core/util/failures'
import { promiseWorks } from '@/core/util/promises'
import { Keeper, noLog, type SaveContext, type SaveLog } from './keeper'

/** Uploads files to a new draft area and resolves with its id. */
export type Upload = (files: Attachment[], componentId?: ComponentId) => Promise<number>

/**
 * Copies files into a folder and resolves with what the record stores about them. Call it with an empty
 * list too: that deletes the files of an earlier version.
 */
export type CopyFiles = (folder: string, files: Attachment[]) => Promise<StoredFiles>

export type Shown<R extends object> = Partial<R> | 'nothing'

/** The two ways in which work can be saved. `R` is the waiting record, `A` the site's answer. */
export interface Save<R extends object, A> {
  store: WaitingStore<R>
  /** Matches the waiting records that are removed once this work is sent or stored. */
  replaces?: Partial<R> | Partial<R>[]
  /** Matches further records to remove like `replaces`, although the form has shown none of them. */
  outdates?: Partial<R>
  /**
   * The replaced record as the form was filled from it, or the fields that count; "nothing" for a form that
   * was filled from none. If something else waits there by now, such as from another window, the save is
   * refused and the form stays open. Only a step that takes no work away, such as an approval, has no need
   * of this.
   */
  shown?: Shown<R>
  /**
   * Whether the site gets a new thing that the form cannot change afterwards, such as a post. If the work
   * that was `shown` no longer waits, another window has sent it, and this save would double it.
   */
  creates?: boolean
  /**
   * Picks the waiting records that have to be sent before this work, because they may concern the same
   * thing on the site. As long as one of them is left, this work waits too.
   */
  follows?(record: R): boolean | Promise<boolean>
  /** Gets the outcome of sending what `follows` has picked. If it rejects, the save is refused. */
  onFollowed?(earlier: SyncResult): Promise<void>
  /** The key under which `send` uses `sendOnce`, if it does. */
  key?: string
  /** `logAgain` calls `toRecord` again, so that a crash does not lose what `send` has learned. */
  send(upload: Upload, logAgain: () => Promise<void>): Promise<A>
  /**
   * Builds the waiting record from the form: before the attempt to send, in case the application ends
   * meanwhile, and again after a failure. To refuse to wait it rejects, before it copies any files.
   */
  toRecord(copyFiles: CopyFiles): R | Promise<R>
  /** Rejects work that may not wait, because the site would refuse it later, such as for a used name. */
  mayWait?(): Promise<unknown>
  /**
   * When the work waits on the device:
   * - "if-needed" (the default): when the site cannot be reached
   * - "never": every failure is passed on
   * - "always": nothing is sent now
   */
  waits?: 'if-needed' | 'never' | 'always'
}

export type SaveResult<A> = { sent: true; answer: A } | { sent: false }

/** Refuses a form's save, as the site has something newer. The form stays open, and its next save replaces that. */
export function refuseForNewer({ $qxLang: language }: Services, reason: string): Promise<never> {
  return refuseWrite(language.instant('qx.core.errornewerversion', { reason }))
}

/** Runs `work` once nothing else sends or saves the item's work, and tells it whether earlier work still waits. */
export type TakeTurn = <T>(work: (mustWait: boolean) => Promise<T>) => Promise<T>

/**
 * The body of `ActivitySync.sendOrKeep`. Logs the work, waits for its turn, then sends it. If the site falls
 * silent meanwhile, `onKept` is called as soon as the work is on the device, so that the form can close. The
 * attempt keeps its turn until it ends, so that nothing else sends, changes or discards the work.
 */
export function sendOrKeep<R extends object, A>(
  context: SaveContext,
  save: Save<R, A>,
  takeTurn: TakeTurn,
  onKept: () => void,
): Promise<SaveResult<A>> {
  const { qx, siteId } = context
  const { store, waits } = save
  const keeper = new Keeper(context, save)
  const isOffline = waits !== 'never' && !qx.$qxApp.isOnline()
  const attempt = ({ logAgain, noteSent }: SaveLog) =>
    takeTurn(async (mustWait): Promise<SaveResult<A>> => {
      await keeper.listReplaced()
      if (mustWait || waits === 'always' || isOffline) {
        await keeper.keep()
        // If the connection came back before the work was stored, its synchronisation has missed the work.
        if (isOffline && qx.$qxApp.isOnline()) qx.$qxCronDelegate.catchUpSoon()
        return { sent: false }
      }
      // Logs the work again, since the records that it replaces may have changed before its turn.
      await logAgain()
      const sending = send(context, save, logAgain)
      const site = await qx.$qxSitesManager.getSite(siteId)
      const isSilent = waits !== 'never' && (await site.isSilentDuring(sending))
      const isKept = isSilent && (await promiseWorks(keeper.keep()))
      if (isKept) onKept()
      // No form is left to show a refusal: the next synchronisation is refused, too, and stores a warning.
      const result = await (isKept ? sending.catch(ignore('send what is kept', notSent)) : sending)
      if (!result.sent) {
        // Stores the record again, with what `send` has learned.
        await (isKept ? promiseWorks(keeper.keep()) : keeper.keep())
        // The device is online, so the failure may soon be over.
        qx.$qxCronDelegate.catchUpSoon()
        return result
      }
      await noteSent()
      for (const record of keeper.replaced) await store.remove(record, siteId)
      return result
    })
  return waits === 'never' ? attempt(noLog) : keeper.logDuring(attempt)
}

const notSent = () => ({ sent: false }) as const

/**
 * Sends the work. Resolves with `sent: false` after a failure that lets it wait, and after any failure once
 * the user has left the account: no form could show it, and the next synchronisation tries again.
 */
async function send<R extends object, A>(
  { files, qx, siteId }: SaveContext,
  save: Save<R, A>,
  logAgain: () => Promise<void>,
): Promise<SaveResult<A>> {
  const upload: Upload = (attachments, componentId) => files.upload(attachments, componentId)
  try {
    return { sent: true, answer: await save.send(upload, logAgain) }
  } catch (failure) {
    const { error, wserror } = toWriteFailure(failure)
    const isShown = save.waits === 'never' || (wserror && qx.$qxSitesManager.isCurrentSite(siteId))
    return isShown ? Promise.reject(error) : { sent: false }
  }
}
