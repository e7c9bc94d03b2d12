import { ignore } from '@/kernel/log'
import type { SyncRun } from '@/core/background/sync-run'
import { identifyFiles } from '@/core/components/course/activity/sync/file-identity'
import type { Shown } from '@/core/components/course/activity/sync/save'
import { ActivitySync, type Synced } from '@/core/components/course/activity/sync/sync'
import type { Attachment } from '@/core/files/attachments'
import { escapeHTML } from '@/core/text/markup'
import {
  forDisplay,
  isRefusal,
  refuseWrite,
  textOfFailure,
  toWriteFailure,
} from '@/core/util/failures'
import { within } from '@/core/util/promises'
import {
  qxaModGlossaryAutomSyncedEvent,
  qxaModGlossaryComponent,
  qxaModGlossarySyncTime,
} from '../constants'
import { standardLists } from '../lists'
import { isConceptUsed, searchEntry, type EntryVersion } from './duplicates'
import { filesFolder, getEntryFolder, type WaitingEntry } from './offline'

/** Milliseconds for which a save waits for pages of the list that the device may have to ask for. */
const listTimeout = 2000

/** One user's new entries in one glossary. */
export interface GlossaryItem {
  instance: number
  userid: number
}

function itemOf({ glossaryid, userid }: WaitingEntry): GlossaryItem {
  return { instance: glossaryid, userid }
}

/** Sends new entries, at once or when the site can be reached again. */
export class GlossarySync extends ActivitySync<GlossaryItem> {
  override readonly component = qxaModGlossaryComponent
  protected override readonly moduleName = 'glossary'
  protected override readonly filesFolder = filesFolder
  override readonly syncInterval = qxaModGlossarySyncTime

  idOf({ instance, userid }: GlossaryItem): string {
    return `glossary#${instance}#${userid}`
  }

  /**
   * Adds an entry. Resolves with its id, or with false when it waits. A waiting entry with the same
   * `timecreated` is replaced. With `checkDuplicates`, an entry that would have to wait is refused if its
   * concept is in use.
   */
  async addEntry(
    entry: WaitingEntry,
    files: Attachment[],
    {
      checkDuplicates = false,
      shown,
    }: { checkDuplicates?: boolean; shown?: Shown<WaitingEntry> } = {},
  ): Promise<number | false> {
    const { qx } = this
    const { glossaryid, userid, timecreated } = entry
    const siteId = qx.$qxSite.getId() ?? ''
    const result = await this.sendOrKeep(itemOf(entry), {
      store: qx.$qxaModGlossaryOffline,
      replaces: { glossaryid, userid, timecreated },
      shown,
      creates: true,
      key: this.#keyOf(entry),
      send: () => this.#send(entry, files, siteId),
      mayWait: async () => checkDuplicates && this.#refuseDuplicate(entry, siteId),
      async toRecord(copyFiles) {
        const attachments = await copyFiles(getEntryFolder(entry), files)
        return files.length ? { ...entry, attachments } : entry
      },
    })
    return result.sent && result.answer
  }

  protected async waitingItems(siteId: string): Promise<GlossaryItem[]> {
    return (await this.qx.$qxaModGlossaryOffline.list({}, siteId)).map(itemOf)
  }

  protected async work({ instance: glossaryid, userid }: GlossaryItem, run: SyncRun) {
    const { siteId } = run
    const store = this.qx.$qxaModGlossaryOffline
    await run.send(store, await store.list({ glossaryid, userid }, siteId), {
      send: async (entry) => {
        const stored = entry.attachments
        const files = stored
          ? await this.files(siteId).restoreAll(getEntryFolder(entry), stored)
          : []
        await this.#send(entry, files, siteId)
      },
      warning: ({ concept }, error) => this.deletedWarning(escapeHTML(concept), error),
    })
  }

  /** Reads the whole list, since a new entry moves those after it to other pages. */
  protected override readAgain({ instance }: GlossaryItem, siteId?: string) {
    const list = standardLists.letter_all
    return this.qx.$qxaModGlossary.fetchAllEntries(instance, list, { siteId })
  }

  protected announce({ instance, userid }: GlossaryItem, { siteId, warnings }: Synced) {
    const data = { siteid: siteId, glossaryid: instance, userid, warnings }
    this.qx.$qxEvents.trigger(qxaModGlossaryAutomSyncedEvent, data)
  }

  /** Rejects when another entry has the same concept. */
  async #refuseDuplicate(entry: WaitingEntry, siteId?: string): Promise<void> {
    const mayBeSent = await this.isUnconfirmed(this.#keyOf(entry), siteId)
    const search = isConceptUsed(this.qx, entry, mayBeSent, siteId)
    const looking = this.qx.$qxApp.isOnline() ? within(listTimeout, search) : search
    // If nobody knows, the entry may wait: the site decides when it is sent.
    if (await forDisplay('look for the concept', looking))
      await this.qx.$qxLang.translateAndReject('qxa.mod_glossary.errconceptalreadyexists')
  }

  async #send(entry: WaitingEntry, files: Attachment[], siteId: string) {
    const { qx } = this
    const { glossaryid, userid, timecreated, concept, definition, options } = entry
    const version: EntryVersion = {
      ...{ concept, definition, options },
      files: await identifyFiles(files),
    }
    const send = (draftId?: number) => qx.$qxaModGlossary.addEntryOnline(entry, draftId, siteId)
    const write = {
      key: this.#keyOf(entry),
      version,
      ...searchEntry(qx, entry, siteId),
      prepare: async () =>
        files.length ? this.files(siteId).upload(files, glossaryid) : undefined,
      send,
      // The site has no function that edits an entry. So the new version is sent as a second entry, which the
      // site may refuse because the concept is in use.
      amend: (_earlier: number, draftId?: number) =>
        send(draftId).catch((failure) => {
          if (!isRefusal(failure) || toWriteFailure(failure).advice) throw failure
          const error = textOfFailure(failure)
          return refuseWrite(qx.$qxLang.instant('qxa.mod_glossary.errorsentearlier', { error }))
        }),
      isWaiting: () => qx.$qxaModGlossaryOffline.has({ glossaryid, userid, timecreated }, siteId),
    }
    const id = await this.sendOnce(write, siteId)
    // Makes the entry readable offline. Not awaited: the list would meanwhile show it as sent and as waiting.
    qx.$qxaModGlossary.getEntry(id, { siteId }).catch(ignore('read the entry back'))
    return id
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
