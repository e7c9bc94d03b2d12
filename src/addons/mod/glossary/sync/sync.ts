import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import { identifyFiles } from '@/core/components/course/activity/sync/file-identity'
import { clockTolerance } from '@/core/components/course/activity/sync/send-once'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import type { Attachment } from '@/core/files/attachments'
import { isRefusal, refuseWrite, textOfFailure, type WriteFailure } from '@/core/util/failures'
import {
  qxaModGlossaryAutomSyncedEvent,
  qxaModGlossaryComponent,
  qxaModGlossarySyncTime,
} from '../constants'
import { findSentEntry, isConceptUsed, type Attempt } from './duplicates'
import { filesFolder, getEntryFolder, type WaitingEntry } from './offline'

/** One user's new entries in one glossary. */
export interface GlossaryItem {
  instance: number
  userid: number
}

function itemOf({ glossaryid, userid }: WaitingEntry): GlossaryItem {
  return { instance: glossaryid, userid }
}

/** Sends new entries: at once if it can, and otherwise later. */
export class GlossarySync extends ActivitySync<GlossaryItem> {
  override readonly component = qxaModGlossaryComponent
  protected override readonly moduleName = 'glossary'
  protected override readonly filesFolder = filesFolder
  override readonly syncInterval = qxaModGlossarySyncTime

  idOf({ instance, userid }: GlossaryItem): string {
    return `glossary#${instance}#${userid}`
  }

  /**
   * Resolves with the entry's id, or with false when it waits. It replaces the waiting entry of the
   * same `timecreated`. With `checkDuplicates` an entry whose concept is in use may not wait.
   */
  async addEntry(
    entry: WaitingEntry,
    files: Attachment[],
    { checkDuplicates = false } = {},
  ): Promise<number | false> {
    const { qx } = this
    const { glossaryid, userid, timecreated } = entry
    const siteId = qx.$qxSite.getId()
    let attempt: Attempt | undefined
    const isDuplicate = () =>
      isConceptUsed(qx, entry, attempt, siteId).catch(ignore('look for the concept'))

    const result = await this.sendOrKeep(itemOf(entry), {
      store: qx.$qxaModGlossaryOffline,
      replaces: { glossaryid, userid, timecreated },
      key: this.#keyOf(entry),
      waits: 'until-uploaded',
      send: (upload) => {
        attempt = { entry, fileCount: files.length, since: Date.now() / 1000 - clockTolerance }
        return this.#send(entry, files, () => upload(files, glossaryid), siteId)
      },
      async keep(keepFiles) {
        if (checkDuplicates && (await isDuplicate())) {
          return qx.$qxLang.translateAndReject('qxa.mod_glossary.errconceptalreadyexists')
        }
        const attachments = await keepFiles(getEntryFolder(entry), files)
        return files.length ? { ...entry, attachments } : entry
      },
    })
    if (!result.sent) return false
    await this.invalidate(itemOf(entry), siteId).catch(ignore('invalidate the lists'))
    return result.answer
  }

  /** The attachments of a waiting entry. */
  async getStoredFiles(entry: WaitingEntry, siteId?: string): Promise<Attachment[]> {
    const { attachments } = entry
    return attachments ? this.files(siteId).restore(getEntryFolder(entry), attachments) : []
  }

  protected async waitingItems(siteId: string): Promise<GlossaryItem[]> {
    return (await this.qx.$qxaModGlossaryOffline.list({}, siteId)).map(itemOf)
  }

  protected async work({ instance: glossaryid, userid }: GlossaryItem, run: SyncRun) {
    const { siteId } = run
    const store = this.qx.$qxaModGlossaryOffline
    await run.send(store, await store.list({ glossaryid, userid }, siteId), {
      send: async (entry) => {
        const files = await this.getStoredFiles(entry, siteId)
        // A refused file keeps the entry waiting: the user can still remove it and save the text.
        const upload = () =>
          this.files(siteId)
            .upload(files, glossaryid)
            .catch(({ error }: WriteFailure) => Promise.reject(error))
        await this.#send(entry, files, upload, siteId)
      },
      warning: ({ concept }, error) => this.deletedWarning(concept, error),
    })
  }

  protected invalidate({ instance }: GlossaryItem, siteId?: string) {
    return this.qx.$qxaModGlossary.invalidateStandardLists(instance, siteId)
  }

  protected announce({ instance, userid }: GlossaryItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, glossaryid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModGlossaryAutomSyncedEvent, data)
  }

  async #send(
    entry: WaitingEntry,
    files: Attachment[],
    upload: () => Promise<number>,
    siteId?: string,
  ) {
    const { qx } = this
    const { glossaryid, userid, timecreated, concept, definition, options } = entry
    const version = { concept, definition, options, files: await identifyFiles(files) }
    const send = async () =>
      qx.$qxaModGlossary.addEntryOnline(entry, files.length ? await upload() : undefined, siteId)
    const findSent = (since: number, { files, ...texts }: typeof version) =>
      findSentEntry(qx, { entry: { ...entry, ...texts }, fileCount: files.length, since }, siteId)
    // The site has no function that edits an entry, and may refuse a second one of the concept.
    const amend = () =>
      send().catch((failure) => {
        if (!isRefusal(failure)) throw failure
        const error = textOfFailure(failure)
        return refuseWrite(qx.$qxLang.instant('qxa.mod_glossary.errorsentearlier', { error }))
      })
    const isWaiting = () =>
      qx.$qxaModGlossaryOffline.has({ glossaryid, userid, timecreated }, siteId)
    const key = this.#keyOf(entry)
    return this.sendOnce({ key, version, send, findSent, amend, isWaiting }, siteId)
  }

  #keyOf(entry: WaitingEntry): string {
    return `${this.idOf(itemOf(entry))}#${entry.timecreated}`
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModGlossarySync: GlossarySync
  }
}
