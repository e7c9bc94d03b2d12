import { Log } from '@/kernel/log'
import { boot } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { background } from '@/core/background'
import { Clock } from '@/core/background/clock'
import { Databases, type DatabaseSchema, type StoreSchema } from '@/core/database'
import { Events } from '@/core/events'
import { Language } from '@/core/language'
import { Settings, qxCoreConfigStore } from '@/core/settings'

interface Wait {
  at: number
  callback: () => void
}

/** A clock that stands still until a test moves it. */
class TestClock extends Clock {
  /** Waits for the work that is under way to get as far as it can without the clock. */
  settle: () => Promise<void> = async () => {}
  #now = Date.UTC(2026, 0, 1)
  readonly #waits = new Set<Wait>()

  override now(): number {
    return this.#now
  }

  override after(ms: number, callback: () => void): () => void {
    const wait = { at: this.#now + Math.max(0, ms), callback }
    this.#waits.add(wait)
    return () => this.#waits.delete(wait)
  }

  /** Ends every wait, as the end of the program does. */
  stopAll() {
    this.#waits.clear()
  }

  /** Lets time pass: what comes due on the way happens at its own moment. */
  async advance(ms: number) {
    const end = this.#now + ms
    await this.settle()
    for (let next = this.#next(end); next; next = this.#next(end)) {
      this.#waits.delete(next)
      this.#now = next.at
      next.callback()
      await this.settle()
    }
    this.#now = end
  }

  #next(end: number): Wait | undefined {
    const due = [...this.#waits].filter(({ at }) => at <= end)
    return due.sort((a, b) => a.at - b.at)[0]
  }
}

/** The machine around the application, for a test to change at any time. */
export interface TestMachine {
  clock: TestClock
  isOnline: boolean
  isOnMobileData: boolean
  isDesktop: boolean
  /** Settles when the start-up processes are through. */
  ready: Promise<void>
  /** What the application has stored; a second start with the same name finds it again. */
  storage: string
}

/** Starts the background services on a machine of the test's own. Every site id is a stored site. */
export function startOn(machine: TestMachine, services: Record<string, unknown> = {}): Services {
  const schemas: Record<'app' | 'site', DatabaseSchema> = {
    app: { stores: [{ name: qxCoreConfigStore, keyPath: 'name' }] },
    site: { stores: [] },
  }
  const registerStores = (schema: DatabaseSchema) => (stores: StoreSchema[]) =>
    void schema.stores.push(...stores)
  const qx = boot(
    [
      background,
      {
        name: 'test',
        services: {
          $qxConfig: Settings,
          $qxDB: Databases,
          $qxEvents: Events,
          $qxLang: Language,
          $qxLog: Log,
        },
      },
    ],
    {
      $qxApp: {
        getDB: () => qx.$qxDB.getDB(machine.storage, schemas.app),
        isDesktop: () => machine.isDesktop,
        isDevice: () => false,
        isNetworkAccessLimited: () => machine.isOnMobileData,
        isOnline: () => machine.isOnline,
        ready: () => machine.ready,
        registerStores: registerStores(schemas.app),
      },
      $qxClock: machine.clock,
      $qxSite: { getId: () => 'current' },
      $qxSitesFactory: { registerStores: registerStores(schemas.site) },
      $qxSitesManager: {
        getSiteDb: async (id: string) => qx.$qxDB.getDB(`${machine.storage}-${id}`, schemas.site),
        getSitesIds: async () => ['current', 'other'],
      },
      ...services,
    },
  )
  // Each step of the background work waits for at most a few answers of the database.
  machine.clock.settle = async () => {
    for (let i = 0; i < 5; i++) await qx.$qxApp.getDB().getAll(qxCoreConfigStore)
  }
  return qx
}

export function makeMachine(): TestMachine {
  return {
    clock: new TestClock(),
    isOnline: true,
    isOnMobileData: false,
    isDesktop: false,
    ready: Promise.resolve(),
    storage: crypto.randomUUID(),
  }
}
