import type { Services } from '@/kernel/services'
import type { WaitingStore } from '@/core/background/waiting-store'
import type { ComponentId } from '@/core/filepool'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import { toWriteFailure } from '@/core/util/failures'
import type { OnceOnlySender } from './send-once'
import type { WaitingFiles } from './waiting-files'

/** Uploads files to a new draft area and resolves with its id. */
export type Upload = (files: Attachment[], componentId?: ComponentId) => Promise<number>

/**
 * Copies files into a folder and resolves with what the record stores about them. Call it with an empty
 * list too: that deletes the files of an earlier version.
 */
export type KeepFiles = (folder: string, files: Attachment[]) => Promise<StoredFiles>

/** The two ways in which work can be saved. `R` is the waiting record, `A` the site's answer. */
export interface Save<R extends object, A> {
  store: WaitingStore<R>
  /** Matches the waiting records that are removed once this work is sent or stored. */
  replaces?: Partial<R> | Partial<R>[]
  /**
   * Picks the waiting records that have to be sent before this work, because they may concern the same
   * thing on the site. As long as one of them is left, this work waits too.
   */
  follows?(record: R): boolean | Promise<boolean>
  /** The key under which `send` uses `sendOnce`, if it does. */
  key?: string
  send(upload: Upload): Promise<A>
  /** Builds the waiting record from the form. To refuse to wait it rejects, before it keeps any files. */
  keep(keepFiles: KeepFiles): R | Promise<R>
  /**
   * When the work waits on the device:
   * - "if-needed" (the default): when the site cannot be reached
   * - "until-uploaded": the same, but a failure after its files have been uploaded is passed on
   * - "never": every failure is passed on
   * - "always": nothing is sent now
   */
  waits?: 'if-needed' | 'until-uploaded' | 'never' | 'always'
}

export type SaveResult<A> = { sent: true; answer: A } | { sent: false }

interface SaveContext {
  qx: Services
  siteId: string
  files: WaitingFiles
  onceOnly: OnceOnlySender
}

/** The body of `ActivitySync.sendOrKeep`, which runs it under the item's lock. */
export async function sendOrKeep<R extends object, A>(
  context: SaveContext,
  save: Save<R, A>,
): Promise<SaveResult<A>> {
  const { qx, siteId } = context
  const { store, waits } = save
  const matches = [save.replaces ?? []].flat() as Partial<R>[]
  const replaced = (await Promise.all(matches.map((each) => store.list(each, siteId)))).flat()
  const triesSite = waits === 'never' || (waits !== 'always' && qx.$qxApp.isOnline())
  const result: SaveResult<A> = triesSite ? await send(context, save) : { sent: false }
  if (result.sent) for (const record of replaced) await store.remove(record, siteId)
  else await keep(context, save, replaced)
  return result
}

/** Resolves with `sent: false` after a failure that lets the work wait. */
async function send<R extends object, A>(
  { files }: SaveContext,
  save: Save<R, A>,
): Promise<SaveResult<A>> {
  let mayWait = save.waits !== 'never'
  const upload: Upload = async (attachments, componentId) => {
    const draftId = await files.upload(attachments, componentId)
    if (attachments.length && save.waits === 'until-uploaded') mayWait = false
    return draftId
  }
  try {
    return { sent: true, answer: await save.send(upload) }
  } catch (failure) {
    const { error, wserror } = toWriteFailure(failure)
    return mayWait && !wserror ? { sent: false } : Promise.reject(error)
  }
}

async function keep<R extends object>(
  { siteId, files, onceOnly }: SaveContext,
  save: Save<R, unknown>,
  replaced: R[],
): Promise<void> {
  const folders = new Map<string, StoredFiles>()
  const record = await save.keep(async (folder, attachments) => {
    const stored = await files.store(folder, attachments)
    folders.set(folder, stored)
    return stored
  })
  if (save.key) await onceOnly.beforeKeep(save.key, replaced.length > 0, siteId)
  await save.store.put(record, siteId, replaced)
  for (const [folder, stored] of folders) await files.prune(folder, stored)
}
