import { ignore } from '@/kernel/log'
import type { PackageStatus } from '@/core/constants'
import type { DownloadSize } from '@/core/util/sizes'

/** Milliseconds for which a value is fresh. */
const lifetime = 300_000

export interface CachedValues {
  status: PackageStatus
  /** The section in whose status the module last took part. */
  sectionid: number
  downloadable: boolean
  downloadSize: DownloadSize | number
  downloadedSize: number
  revision: number | string
  timemodified: number
}

type Name = keyof CachedValues

/** What is known of one module's download. An expired value still serves when a new one cannot be had. */
export class ModuleCache {
  readonly #entries = new Map<Name, { value: unknown; lastupdate: number }>()

  /** Counts the statuses that the file pool has announced, so that slow work can tell it was overtaken. */
  announcements = 0

  /** Whether an interrupted download is being started again. */
  isRestarting = false

  fresh<N extends Name>(name: N): CachedValues[N] | undefined {
    const lastupdate = this.#entries.get(name)?.lastupdate ?? -Infinity
    return lastupdate + lifetime >= performance.now() ? this.stale(name) : undefined
  }

  stale<N extends Name>(name: N): CachedValues[N] | undefined {
    return this.#entries.get(name)?.value as CachedValues[N] | undefined
  }

  set<N extends Name>(name: N, value: CachedValues[N]): CachedValues[N] {
    this.#entries.set(name, { value, lastupdate: performance.now() })
    return value
  }

  /** The fresh value, else a newly computed one, else the stale one. */
  async remember<N extends Name>(
    name: N,
    compute: () => CachedValues[N] | Promise<CachedValues[N]>,
  ): Promise<CachedValues[N] | undefined> {
    try {
      return this.fresh(name) ?? this.set(name, await compute())
    } catch (failure) {
      ignore(`compute ${name} anew`)(failure)
      return this.stale(name)
    }
  }

  invalidate() {
    for (const entry of this.#entries.values()) entry.lastupdate = -Infinity
  }
}

/** The modules' caches. The site is part of the key because work may outlast a change of site. */
export class StatusCache {
  readonly #modules = new Map<string, ModuleCache>()

  of(siteId: string, component: string, moduleId: string | number): ModuleCache {
    const key = `${siteId}:${component}#${moduleId}`
    const cache = this.#modules.get(key) ?? new ModuleCache()
    this.#modules.set(key, cache)
    return cache
  }

  clear() {
    this.#modules.clear()
  }
}
