import { Log } from '@/kernel/log'
import { boot } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { background } from '@/core/background'
import { Clock } from '@/core/background/clock'
import { Databases, type DatabaseSchema, type StoreSchema } from '@/core/database'
import { Events } from '@/core/events'
import { Language } from '@/core/language'
import { Settings, qxCoreConfigStore } from '@/core/settings'

interface Timer {
  at: number
  callback: () => void
}

/** A fake clock that only the test advances. */
class TestClock extends Clock {
  /** Waits until running work is blocked on the clock. */
  settle: () => Promise<void> = async () => {}
  #now = Date.UTC(2026, 0, 1)
  readonly #timers = new Set<Timer>()

  override now(): number {
    return this.#now
  }

  override after(ms: number, callback: () => void): () => void {
    const timer = { at: this.#now + Math.max(0, ms), callback }
    this.#timers.add(timer)
    return () => this.#timers.delete(timer)
  }

  /** Cancels all timers, as quitting the application does. */
  stopAll() {
    this.#timers.clear()
  }

  /** Advances the time, firing each timer at its due time. */
  async advance(ms: number) {
    const end = this.#now + ms
    await this.settle()
    for (let next = this.#next(end); next; next = this.#next(end)) {
      this.#timers.delete(next)
      this.#now = next.at
      next.callback()
      await this.settle()
    }
    this.#now = end
  }

  #next(end: number): Timer | undefined {
    const due = [...this.#timers].filter(({ at }) => at <= end)
    return due.sort((a, b) => a.at - b.at)[0]
  }
}

/** The simulated environment; a test may change it at any time. */
export interface TestMachine {
  clock: TestClock
  isOnline: boolean
  isOnMobileData: boolean
  isDesktop: boolean
  /** Settles when the start-up processes are through. */
  ready: Promise<void>
  /** The database name; starting again with the same name simulates a restart. */
  storage: string
}

/** Boots the background services in a simulated environment. Every site id counts as stored. */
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
        getSite: async () => ({ isLoggedOut: () => false }),
        getSiteDb: async (id: string) =>
          qx.$qxDB.getDB(`${machine.storage}-${id}`, schemas.site, {
            beforeWork: () => qx.$qxIdleAccounts.use(id),
          }),
        getSitesIds: async () => ['current', 'other'],
        isCurrentSite: (id: string) => id === 'current',
      },
      ...services,
    },
  )
  // Each step of background work awaits at most a few database round trips.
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
