import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { logSave, type NoteChange } from '@/core/background/unfinished-saves'
import type { Attachment, StoredFiles } from '@/core/files/attachments'
import type { KeepFiles, Save } from './save'
import type { OnceOnlySender } from './send-once'
import type { WaitingFiles } from './waiting-files'

export interface SaveContext {
  qx: Services
  siteId: string
  files: WaitingFiles
  onceOnly: OnceOnlySender
}

/** What an attempt notes about itself, in case the application ends. */
export interface SaveLog {
  /** The work as it is now. */
  keepNow(): Promise<void>
  /** The work has arrived, so that only its remains are to be removed. */
  noteSent(): Promise<void>
}

export const noLog: SaveLog = { keepNow: async () => {}, noteSent: async () => {} }

/** Stores what one save leaves on the device. */
export class Keeper<R extends object> {
  /** What has been copied so far, by folder: `keep` is called more than once. */
  readonly #copies = new Map<string, { files: Attachment[]; stored: StoredFiles }>()

  constructor(
    private readonly context: SaveContext,
    private readonly save: Save<R, unknown>,
    private readonly replaced: R[],
  ) {}

  /** Puts the work among what waits. */
  async keep(): Promise<void> {
    const { siteId, files } = this.context
    const record = await this.#build()
    await this.#prepareNote()
    await this.save.store.put(record, siteId, this.replaced)
    for (const [folder, { stored }] of this.#copies) await files.prune(folder, stored)
  }

  /**
   * Runs an attempt to send the work, and sees to it that this waits if the application ends meanwhile.
   * After a failure nothing has changed on the device.
   */
  async logDuring<T>(attempt: (log: SaveLog) => Promise<T>): Promise<T> {
    const { qx, siteId, onceOnly } = this.context
    const { store } = this.save
    const key = this.save.key && `${siteId}#${this.save.key}`
    const database = await qx.$qxSitesManager.getSiteDb(siteId)
    let logged: R | undefined
    const log = async (note: NoteChange) => {
      logged = await this.#build()
      await note(store.replacement(logged, this.replaced))
      if (key) onceOnly.logged.add(key)
    }
    return logSave(database, async (note) => {
      const keepNow = () => log(note).catch(ignore('log a save'))
      // Files go before the log does: a record without its files would wait for ever.
      const dropLogged = (replaced: R[]) =>
        note(store.removal(replaced)).catch(ignore('take a save out of the log'))
      const restoreNote = await this.#prepareNote()
      await keepNow()
      try {
        return await attempt({ keepNow, noteSent: () => dropLogged(this.replaced) })
      } catch (failure) {
        await dropLogged([])
        await restoreNote?.().catch(ignore('restore the note of earlier attempts'))
        throw failure
      } finally {
        if (key) onceOnly.logged.delete(key)
        if (logged) await store.removeUnusedFolder(logged, siteId)
      }
    })
  }

  async #build(): Promise<R> {
    const keepFiles: KeepFiles = async (folder, files) => {
      const earlier = this.#copies.get(folder)
      if (earlier && isSameList(earlier.files, files)) return earlier.stored
      const stored = await this.context.files.store(folder, files)
      this.#copies.set(folder, { files: [...files], stored })
      return stored
    }
    return this.save.keep(keepFiles)
  }

  /** From here on the attempts of `sendOnce` are no newer than the record. */
  async #prepareNote() {
    const { onceOnly, siteId } = this.context
    const { key } = this.save
    return key ? onceOnly.beforeKeep(key, this.replaced.length > 0, siteId) : undefined
  }
}

const isSameList = (a: unknown[], b: unknown[]) =>
  a.length === b.length && a.every((each, index) => each === b[index])
