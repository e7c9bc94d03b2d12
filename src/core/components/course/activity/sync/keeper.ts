import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { logSave } from '@/core/background/unfinished-saves'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import { promiseWorks } from '@/core/util/promises'
import { isSameJson } from '@/core/util/records'
import type { CopyFiles, Save } from './save'
import type { OnceOnlySender } from './send-once'
import type { WaitingFiles } from './waiting-files'

export interface SaveContext {
  qx: Services
  siteId: string
  files: WaitingFiles
  onceOnly: OnceOnlySender
}

/** What a save notes about itself, in case the application ends. */
export interface SaveLog {
  /** Logs the work as it is now. */
  logAgain(): Promise<void>
  /** Notes that the work has arrived, so that a restart only removes what it has replaced. */
  noteSent(): Promise<void>
}

export const noLog: SaveLog = { logAgain: async () => {}, noteSent: async () => {} }

/** Stores what one save leaves on the device. */
export class Keeper<R extends object> {
  /** What has been copied so far, by folder: `toRecord` is called more than once. */
  readonly #copies = new Map<string, { files: Attachment[]; stored: StoredFiles }>()
  /** The waiting records to remove once the work has arrived, or has a new record. */
  replaced: R[] = []

  constructor(
    private readonly context: SaveContext,
    private readonly save: Save<R, unknown>,
  ) {}

  /** Finds the waiting records that the save replaces. Rejects when the form has shown others. */
  async listReplaced(): Promise<void> {
    const { qx, siteId } = this.context
    const { store, replaces = [], outdates, shown, creates } = this.save
    const matches = [replaces].flat() as Partial<R>[]
    const replaced = (await Promise.all(matches.map((each) => store.list(each, siteId)))).flat()
    if (creates && shown && shown !== 'nothing' && !replaced.length) {
      return qx.$qxLang.translateAndReject('qx.core.errorshownworkgone')
    }
    const isShown = (record: R) => !shown || (shown !== 'nothing' && hasFields(record, shown))
    if (!replaced.every(isShown))
      return qx.$qxLang.translateAndReject('qx.core.errorotherworkwaits')
    this.replaced = [...replaced, ...(outdates ? await store.list(outdates, siteId) : [])]
  }

  /** Puts the work among what waits. */
  async keep(): Promise<void> {
    const { qx, siteId, files } = this.context
    // Once the user has left the account, no form could show why work may not wait: the site decides later.
    if (qx.$qxSitesManager.isCurrentSite(siteId)) await this.save.mayWait?.()
    const record = await this.#build()
    await this.#forgetFinished()
    await this.save.store.put(record, siteId, this.replaced)
    this.replaced = [record]
    for (const [folder, { stored }] of this.#copies) await files.prune(folder, stored)
  }

  /**
   * Logs the work before `attempt` waits for its turn and sends it, so that it waits if the application ends
   * meanwhile. After a failure nothing has changed on the device.
   */
  async logDuring<T>(attempt: (log: SaveLog) => Promise<T>): Promise<T> {
    const { qx, siteId, onceOnly } = this.context
    const { store } = this.save
    const key = this.save.key && `${siteId}#${this.save.key}`
    const database = await qx.$qxSitesManager.getSiteDb(siteId)
    let logged: R | undefined
    return logSave(database, async (note) => {
      const log = async () => {
        logged = await this.#build()
        await this.#forgetFinished()
        await note(store.replacement(logged, this.replaced))
        if (key) onceOnly.logged.add(key)
      }
      const tryToLog = () => log().catch(ignore('log a save'))
      // Called before the record's files are deleted: if the application ended soon after, the log would
      // bring the record back without them.
      const dropLogged = (replaced: R[]) =>
        note(store.removal(replaced)).catch(ignore('take a save out of the log'))
      // Rejects if other work waits that the form has not shown. This save is then logged only in its turn, or
      // refused if that work still waits.
      if (await promiseWorks(this.listReplaced())) await tryToLog()
      try {
        return await attempt({ logAgain: tryToLog, noteSent: () => dropLogged(this.replaced) })
      } catch (failure) {
        await dropLogged([])
        throw failure
      } finally {
        if (key) onceOnly.logged.delete(key)
        if (logged) await store.removeUnusedFolder(logged, siteId)
      }
    })
  }

  async #build(): Promise<R> {
    const copyFiles: CopyFiles = async (folder, files) => {
      const earlier = this.#copies.get(folder)
      const { files: waiting } = this.context
      // Copies again if files are missing: a synchronisation that sends earlier work deletes their folder.
      const isStored = earlier && isSameList(earlier.files, files)
      if (isStored && (await waiting.hasAll(folder, earlier.stored))) return earlier.stored
      const stored = await waiting.store(folder, files)
      this.#copies.set(folder, { files: [...files], stored })
      return stored
    }
    return this.save.toRecord(copyFiles)
  }

  async #forgetFinished() {
    const { onceOnly, siteId } = this.context
    const { key } = this.save
    if (key && !this.replaced.length) await onceOnly.forgetFinished(key, siteId)
  }
}

const isSameList = (a: unknown[], b: unknown[]) =>
  a.length === b.length && a.every((each, index) => each === b[index])

function hasFields<R extends object>(record: R, fields: Partial<R>): boolean {
  return Object.entries(fields).every(([name, value]) =>
    isSameJson(Reflect.get(record, name), value),
  )
}
