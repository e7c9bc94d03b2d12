import { shallowRef } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { DBHandle } from '@/core/database'
import { qxCoreEventLogout, qxCoreEventSyncWarningsStored } from '@/core/events'
import { buildMessage } from '@/core/text/markup'
import { isSameJson } from '@/core/util/records'
import { readVersion, type RecordPlace, type RecordVersion } from './record-version'
import type { SyncItemId } from './synchroniser'

export const qxCoreSynchronizationWarningsStore = 'sync_warnings'

/** A synchronised item, under whose id its warnings are stored. */
export interface WarnedItem {
  component: string
  id: SyncItemId
}

/** Selects the warnings about one item or, without an id, about all items of a component. */
type Wanted = Pick<WarnedItem, 'component'> & Partial<WarnedItem>

export interface SyncWarning extends WarnedItem {
  siteId: string
  text: string
}

interface WaitingWarning extends RecordVersion {
  warning: string
  /** A seen warning stays stored, so that the next attempt with the same outcome does not warn again. */
  isSeen?: boolean
}

interface WarningsRecord extends WarnedItem {
  warnings: string[]
  /** The warnings about work that still waits. Each ends when that work is changed, sent or discarded. */
  waiting?: WaitingWarning[]
}

type Change = (record: WarningsRecord) => Partial<WarningsRecord>

/**
 * What the users have to be told of their waiting work. A warning stays stored until its user has closed
 * the place that showed it, and only one place at a time shows it: the notice in the frame around all
 * screens or, taking over from that, a dialog of the activity's own screen.
 */
export class SyncWarnings {
  /** The warnings in the notice that stands in the frame around all screens. */
  readonly notice = shallowRef<SyncWarning[]>([])
  readonly #latestNotice = new Latest()
  readonly #inDialogs = new Set<string>()
  /** The warnings that the next dialog shows. */
  readonly #queue: SyncWarning[] = []
  #isShowing = false

  constructor(private readonly qx: Services) {}

  /**
   * Adds a warning, unless a stored one says the same or more. A warning about work that still waits gives
   * the `place` of its record, for which only the newest one is kept.
   */
  async add(item: WarnedItem, siteId: string, warning: string, place?: RecordPlace): Promise<void> {
    if (!place) {
      return this.#change(item, siteId, ({ warnings }) => {
        if (warnings.some((each) => each.startsWith(warning))) return {}
        return { warnings: [...warnings.filter((each) => !warning.startsWith(each)), warning] }
      })
    }
    const added = { ...(await readVersion(await this.#database(siteId), place)), warning }
    await this.#change(item, siteId, ({ waiting = [] }) => {
      const isOther = ({ store, key }: RecordPlace) =>
        !isSameJson([store, key], [place.store, place.key])
      const isKnown = waiting.some((each) => isSameJson({ ...each, isSeen: undefined }, added))
      return isKnown ? {} : { waiting: [...waiting.filter(isOther), added] }
    })
  }

  replace(item: WarnedItem, siteId: string, warnings: string[]): Promise<void> {
    return this.#change(item, siteId, () => ({ warnings, waiting: [] }))
  }

  /** The texts about one item, each once, without those about work that has been changed or is gone. */
  async list({ component, id }: WarnedItem, siteId: string): Promise<string[]> {
    const database = await this.#database(siteId)
    const record = await database.find<WarningsRecord>(qxCoreSynchronizationWarningsStore, [
      component,
      id,
    ])
    return record ? textsOf(await withoutOutdated(record, database)) : []
  }

  async hasUnseen(siteId: string): Promise<boolean> {
    return (await this.#listUnseen(siteId)).length > 0
  }

  /** Shows an account's unseen warnings in the notice, or empties it when no account is given. */
  async updateNotice(siteId?: string): Promise<void> {
    const isLatest = this.#latestNotice.begin()
    const unseen = siteId ? await this.#listUnseen(siteId) : []
    if (isLatest()) this.notice.value = unseen.filter((each) => !this.#isInDialog(each))
  }

  /**
   * Takes the unseen warnings, of the given items or of all, for a dialog. Whoever shows them calls
   * `markSeen` when the user has closed them, or else `release`.
   */
  async claim(siteId: string, items?: Wanted[]): Promise<SyncWarning[]> {
    const unseen = await this.#listUnseen(siteId, items)
    const claimed = unseen.filter((warning) => !this.#isInDialog(warning))
    this.#hold(claimed)
    return claimed
  }

  release(claimed: SyncWarning[]) {
    for (const warning of claimed) this.#inDialogs.delete(JSON.stringify(warning))
  }

  async markSeen(claimed: SyncWarning[]): Promise<void> {
    this.#hold(claimed)
    const mark = ({ siteId, text, ...item }: SyncWarning) =>
      this.#change(item, siteId, ({ warnings, waiting = [] }) => ({
        warnings: warnings.filter((warning) => warning !== text),
        waiting: waiting.map((each) => (each.warning === text ? { ...each, isSeen: true } : each)),
      }))
    await Promise.all(claimed.map(mark)).finally(() => {
      // Cancels an update of the notice that has read these warnings while they were still unseen.
      this.#latestNotice.cancel()
      this.release(claimed)
    })
    // The other windows remove the warnings from their notices, too.
    for (const siteid of new Set(claimed.map(({ siteId }) => siteId)))
      this.qx.$qxEvents.triggerElsewhere(qxCoreEventSyncWarningsStored, { siteid })
  }

  /** Lets waiting work warn again when the user asks for a synchronisation, to tell what prevents it. */
  async forgetSeen(siteId: string, items?: Wanted[]): Promise<void> {
    for (const record of await this.#read(siteId, items)) {
      await this.#change(record, siteId, ({ waiting = [] }) => ({
        waiting: waiting.map(({ isSeen: _, ...unseen }) => unseen),
      }))
    }
  }

  /** Shows the unseen warnings, about the items or all, in a dialog. Resolves to whether there were any. */
  async show(siteId: string, items?: Wanted[]): Promise<boolean> {
    const claimed = await this.claim(siteId, items).catch(ignore('read the warnings', () => []))
    this.#queue.push(...claimed)
    this.#showQueue().catch(ignore('note that the warnings were seen'))
    return claimed.length > 0
  }

  /** Shows one dialog at a time, with all warnings that have come until then. */
  async #showQueue(): Promise<void> {
    if (this.#isShowing) return
    this.#isShowing = true
    try {
      while (this.#queue.length) await this.#showDialog(this.#queue.splice(0))
    } finally {
      this.#isShowing = false
    }
  }

  /** Shows a dialog only to the user of the current account, and closes it at logout. */
  async #showDialog(claimed: SyncWarning[]): Promise<void> {
    const { $qxEvents: events, $qxLang: language, $qxOverlays: overlays } = this.qx
    const { $qxSitesManager: sites } = this.qx
    const listCurrent = () => claimed.filter(({ siteId }) => sites.isCurrentSite(siteId))
    const shown = listCurrent()
    if (shown.length) {
      const popup = overlays.openPopup({
        title: language.instant('qx.core.error'),
        body: buildMessage(shown.map(({ text }) => text)),
      })
      const observer = events.on(qxCoreEventLogout, () => popup.close())
      await popup
      observer.off()
      await this.markSeen(listCurrent())
    }
    this.release(claimed)
  }

  /** Tells the frame, in every window, that a run has left warnings. */
  announce(siteid: string) {
    this.qx.$qxEvents.triggerEverywhere(qxCoreEventSyncWarningsStored, { siteid })
  }

  /** Marks warnings that a dialog is about to show, so that nothing else shows them at the same time. */
  #hold(claimed: SyncWarning[]) {
    for (const warning of claimed) this.#inDialogs.add(JSON.stringify(warning))
    this.notice.value = this.notice.value.filter((each) => !this.#isInDialog(each))
  }

  #isInDialog(warning: SyncWarning): boolean {
    return this.#inDialogs.has(JSON.stringify(warning))
  }

  async #listUnseen(siteId: string, items?: Wanted[]): Promise<SyncWarning[]> {
    const database = await this.#database(siteId)
    const current = (await this.#read(siteId, items)).map(async (record) => {
      const { component, id, warnings, waiting } = await withoutOutdated(record, database)
      const unseen = { component, id, warnings, waiting: waiting?.filter(({ isSeen }) => !isSeen) }
      return textsOf(unseen).map((text) => ({ siteId, component, id, text }))
    })
    return (await Promise.all(current)).flat()
  }

  async #read(siteId: string, items?: Wanted[]): Promise<WarningsRecord[]> {
    const database = await this.#database(siteId)
    const stored = await database.getAll<WarningsRecord>(qxCoreSynchronizationWarningsStore)
    const isWanted = (record: WarnedItem) =>
      !items ||
      items.some(
        ({ component, id = record.id }) => component === record.component && id === record.id,
      )
    return stored.filter(isWanted)
  }

  /** Changes an item's record in one transaction. */
  async #change(item: WarnedItem, siteId: string, change: Change): Promise<void> {
    const { component, id } = item
    const store = qxCoreSynchronizationWarningsStore
    const database = await this.#database(siteId)
    database.useStrictDurability(store)
    await database.modify<WarningsRecord>(store, [component, id], (stored) => {
      const record = stored ?? { component, id, warnings: [] }
      const next = { ...record, ...change(record) }
      return next.warnings.length || next.waiting?.length ? next : undefined
    })
  }

  #database(siteId: string): Promise<DBHandle> {
    return this.qx.$qxSitesManager.getSiteDb(siteId)
  }
}

const textsOf = ({ warnings, waiting = [] }: WarningsRecord) => [
  ...new Set([...warnings, ...waiting.map(({ warning }) => warning)]),
]

async function withoutOutdated(
  record: WarningsRecord,
  database: DBHandle,
): Promise<WarningsRecord> {
  const { waiting = [] } = record
  const isCurrent = async ({ store, key, digest }: WaitingWarning) =>
    (await readVersion(database, { store, key })).digest === digest
  const areCurrent = await Promise.all(
    waiting.map((each) => isCurrent(each).catch(ignore('read the waiting work', () => true))),
  )
  return { ...record, waiting: waiting.filter((_, index) => areCurrent[index]) }
}

declare module '@/kernel/services' {
  interface Services {
    $qxSyncWarnings: SyncWarnings
  }
}
