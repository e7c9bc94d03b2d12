import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { allPromises, settleAll } from '@/core/util/promises'

/** The setting with the version code whose migrations were last completed. */
export const qxCoreVersionApplied = 'version_applied'

export type SiteMigration = (qx: Services, site: Site) => Promise<unknown>

/**
 * One change of the data model. All due steps run again after any has failed, so a step must be
 * idempotent and leave data in the current format alone.
 */
export interface MigrationStep {
  /** The version code that made the change. */
  version: number
  /** For data of no particular account. `siteIds` are the accounts stored before any step ran. */
  app?(qx: Services, siteIds: string[]): Promise<unknown>
  /** Loads what converts one account's data. Not called when there is no account. */
  site?(): Promise<{ migrateSite: SiteMigration }>
  /** Start-up waits for the current account only. */
  othersInBackground?: boolean
}

/** Brings stored data up to the running version. Each feature registers the steps for its own data. */
export class UpdateManager {
  readonly #steps: MigrationStep[] = []

  constructor(private readonly qx: Services) {}

  registerStep(step: MigrationStep) {
    this.#steps.push(step)
  }

  /** Runs the due steps. Never rejects: after a failure they are due again at the next start. */
  async check(): Promise<void> {
    const { versioncode } = this.qx.qxCoreConfigConstants
    const running = Number(versioncode)
    const applied = await this.#readAppliedVersion()
    if (Number.isNaN(applied)) return this.#log.error('Cannot read the applied version.')
    if (applied >= running) return

    const report = () => this.#log.error(`Error applying update from ${applied} to ${versioncode}`)
    const due = this.#steps.filter(({ version }) => applied < version && version <= running)
    const work = await this.#start(due).catch(report)
    if (!work) return
    const recorded = allPromises([...work.blocking, ...work.background])
      .then(() => this.qx.$qxConfig.set(qxCoreVersionApplied, versioncode))
      .catch(report)
    await (work.background.length ? settleAll(work.blocking) : recorded)
  }

  /** The version whose steps ran last. NaN if unreadable: then none run, since the oldest delete files. */
  async #readAppliedVersion(): Promise<number> {
    try {
      const stored = await this.qx.$qxConfig.find(qxCoreVersionApplied)
      return stored === undefined ? 0 : parseInt(String(stored), 10)
    } catch {
      return NaN
    }
  }

  async #start(steps: MigrationStep[]) {
    const { $qxSitesManager: sites } = this.qx
    const [siteIds, currentId] = await Promise.all([
      sites.getSitesIds(),
      sites.getStoredCurrentSiteId().catch(ignore('find a current site')),
    ])
    const blocking: Promise<unknown>[] = []
    const background: Promise<unknown>[] = []
    for (const { app, site, othersInBackground } of steps) {
      if (app) blocking.push(app(this.qx, siteIds))
      if (!site) continue
      for (const siteId of siteIds) {
        const list = othersInBackground && siteId !== currentId ? background : blocking
        list.push(
          Promise.all([site(), sites.getSite(siteId)]).then(([{ migrateSite }, account]) =>
            migrateSite(this.qx, account),
          ),
        )
      }
    }
    return { blocking, background }
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxUpdateManager')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxUpdateManager: UpdateManager
  }
}
