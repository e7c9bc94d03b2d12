import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { InFlight } from '@/core/util/in-flight'

export const qxCoreIdleAccountsStore = 'idle_accounts'

/** A shared Web Lock, which tells that this window may write waiting work of an account. */
interface Use {
  /** Resolves when the lock is held and the window may write; absent from then on. */
  beginning?: Promise<void>
  end(): Promise<unknown>
}

/**
 * Knows in which accounts nothing waits, so that the others can be found without opening every account's
 * database. A note in the application's database says that all stores which can hold work were empty.
 *
 * Before a window writes to such a store it removes the note, and it holds a shared Web Lock from then on.
 * Whoever looks for work and then writes the note needs the exclusive lock, so that no work comes in between.
 */
export class IdleAccounts {
  /** The locks of this window, by account. */
  readonly #uses = new Map<string, Use>()
  readonly #looks = new InFlight<Promise<string[]>>()

  constructor(private readonly qx: Services) {}

  /** The accounts that may have waiting work. Synchronisers ask side by side, and share one look. */
  listOthers(): Promise<string[]> {
    return this.#looks.join('accounts', () => this.#findOthers())
  }

  async #findOthers(): Promise<string[]> {
    const [siteIds, idle] = await Promise.all([
      this.qx.$qxSitesManager.getSitesIds(),
      this.#notes
        .keys(qxCoreIdleAccountsStore)
        .catch(ignore('list the idle accounts', (): IDBValidKey[] => [])),
    ])
    const others = siteIds.filter((siteId) => !idle.includes(siteId))
    const haveWork = await Promise.all(
      others.map((siteId) => this.#mayHaveWork(siteId).catch(ignore('look for work', () => true))),
    )
    return others.filter((_, index) => haveWork[index])
  }

  /**
   * Call it before a write to a store that can hold work. The write waits for the promise, if there is one.
   */
  use(siteId: string): Promise<void> | undefined {
    const use = this.#uses.get(siteId) ?? this.#begin(siteId)
    return use.beginning
  }

  async forget(siteId: string): Promise<void> {
    // Otherwise a power failure could undo the removal, and the note would hide work that is on the disk.
    this.#notes.useStrictDurability(qxCoreIdleAccountsStore)
    const isNoted = await this.#notes.find(qxCoreIdleAccountsStore, siteId)
    if (isNoted) await this.#notes.remove(qxCoreIdleAccountsStore, siteId)
  }

  #begin(siteId: string): Use {
    const begun = Promise.withResolvers<void>()
    const ended = Promise.withResolvers<void>()
    const lock = navigator.locks.request(lockOf(siteId), { mode: 'shared' }, async () => {
      await this.forget(siteId)
      use.beginning = undefined
      begun.resolve()
      await ended.promise
    })
    lock.catch((failure: unknown) => {
      // The next write tries again.
      if (this.#uses.get(siteId) === use) this.#uses.delete(siteId)
      begun.reject(failure)
    })
    const use: Use = {
      beginning: begun.promise,
      end: () => {
        ended.resolve()
        return lock
      },
    }
    this.#uses.set(siteId, use)
    return use
  }

  async #mayHaveWork(siteId: string): Promise<boolean> {
    const { $qxSitesManager: sites } = this.qx
    if (sites.isCurrentSite(siteId)) return true
    const use = this.#uses.get(siteId)
    this.#uses.delete(siteId)
    await use?.end()
    return navigator.locks.request(lockOf(siteId), { ifAvailable: true }, async (lock) => {
      if (!lock || (await (await sites.getSiteDb(siteId)).hasWork())) return true
      const note = this.#notes.insert(qxCoreIdleAccountsStore, { id: siteId })
      await note.catch(ignore('note that nothing waits'))
      return false
    })
  }

  get #notes() {
    return this.qx.$qxApp.getDB()
  }
}

const lockOf = (siteId: string) => `waiting work ${siteId}`

declare module '@/kernel/services' {
  interface Services {
    $qxIdleAccounts: IdleAccounts
  }
}
