import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloadable,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import { qxCoreEventPackageStatusChanged } from '@/core/events'
import { deviceTime } from '@/core/util/times'
import { fixComponentId, getPackageId } from './ids'
import { qxFilepoolPackagesStore } from './records'
import type { ComponentId, PackageRecord } from './types'

type Revision = PackageRecord['revision']

/** When the statuses of several packages are combined, the one that stands last in this list counts. */
const statusesByWeight: PackageStatus[] = [
  qxCoreNotDownloadable,
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreOutdated,
  qxCoreNotDownloaded,
]

/**
 * Stores the download status of packages (all files of one component instance). Storing a status
 * always triggers the event, even when it is unchanged.
 */
export class PackageStatuses {
  constructor(private readonly qx: Services) {}

  /**
   * An omitted revision or time keeps its stored value. An unchanged status is not written again.
   */
  async storePackageStatus(
    siteId: string,
    component: string,
    componentId: ComponentId | undefined,
    status: PackageStatus,
    revision?: Revision,
    timemodified?: number,
  ): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const stored = await this.#find(siteId, component, componentId)
    const record: PackageRecord = {
      id: getPackageId(component, componentId),
      component,
      componentId: fixComponentId(componentId),
      status,
      previous: stored?.status,
      revision: revision ?? stored?.revision ?? 0,
      timemodified: timemodified ?? stored?.timemodified ?? 0,
      updated: deviceTime(),
      ...(status === qxCoreDownloading
        ? {
            downloadtime: await this.#siteTime(siteId),
            previousdownloadtime: stored?.downloadtime,
          }
        : {
            downloadtime: stored?.downloadtime,
            previousdownloadtime: stored?.previousdownloadtime,
          }),
    }
    if (stored?.status !== status) await db.insert(qxFilepoolPackagesStore, record)
    this.#announce(siteId, record)
  }

  /** The status, compared against the site's current revision and modification time. */
  async getPackageStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
    revision: Revision = 0,
    timemodified = 0,
  ): Promise<PackageStatus> {
    const stored = await this.#find(siteId, component, componentId)
    if (!stored) return qxCoreNotDownloaded
    const status = compareWithSite(stored, revision, timemodified)
    if (status !== stored.status) {
      // Store the new status only if no download has begun since the record was read.
      const isUnchanged = (record: PackageRecord) => record.status === stored.status
      this.#change(siteId, component, componentId, (record) =>
        isUnchanged(record) ? { ...record, status } : record,
      ).catch(ignore('store the package status'))
    }
    return status
  }

  /**
   * Restores and returns the status from before a failed download, unless another status has been
   * stored since the download began.
   */
  async setPackagePreviousStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageStatus> {
    const { status } = await this.#change(siteId, component, componentId, (record) => {
      if (record.status !== qxCoreDownloading) return record
      const { previous = qxCoreNotDownloaded, previousdownloadtime } = record
      return { ...record, status: previous, downloadtime: previousdownloadtime }
    })
    return status
  }

  /** What is stored about a package. Rejects with undefined when it was never downloaded. */
  async getPackageData(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageRecord> {
    return (await this.#find(siteId, component, componentId)) ?? Promise.reject()
  }

  /** The status before the current one; "not downloaded" if it cannot be read. */
  async getPackagePreviousStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageStatus> {
    const record = await this.#find(siteId, component, componentId).catch(ignore('find the site'))
    return record?.previous ?? qxCoreNotDownloaded
  }

  /** The status as it is stored. Never fails. */
  async getPackageCurrentStatus(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<PackageStatus> {
    const record = await this.#find(siteId, component, componentId).catch(ignore('find the site'))
    return record?.status ?? qxCoreNotDownloaded
  }

  async getPackageRevision(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<Revision> {
    return (await this.getPackageData(siteId, component, componentId)).revision
  }

  /** The time of the package's latest change on the site, in seconds; -1 when it is not known. */
  async getPackageTimemodified(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<number> {
    const record = await this.#find(siteId, component, componentId).catch(ignore('find the site'))
    return record?.timemodified ?? -1
  }

  /**
   * Sets the package's download time to now, so that what the site has just done, such as begin an attempt,
   * does not make the download outdated. Adds a second, by which a browser may be behind the site.
   */
  async updatePackageDownloadTime(
    siteId: string,
    component: string,
    componentId?: ComponentId,
  ): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const id = getPackageId(component, componentId)
    const downloadtime = (await this.#siteTime(siteId)) + 1
    await db.change<PackageRecord>(qxFilepoolPackagesStore, id, (record) => ({
      ...record,
      downloadtime,
    }))
  }

  async clearAllPackagesStatus(siteId: string): Promise<void> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const records = await db.getAll<PackageRecord>(qxFilepoolPackagesStore)
    const clear = async (record: PackageRecord) => {
      await db.remove(qxFilepoolPackagesStore, record.id)
      this.#announce(siteId, { ...record, status: qxCoreNotDownloaded })
    }
    await Promise.all(records.map(clear))
  }

  /** Combines the status of one more package with that of the packages before. */
  determinePackagesStatus(current: PackageStatus | undefined, added: PackageStatus): PackageStatus {
    const weights = [current ?? qxCoreNotDownloadable, added].map((status) =>
      statusesByWeight.indexOf(status),
    )
    return statusesByWeight[Math.max(...weights)]
  }

  /** The time by the site's clock, since the update check compares it with other times of the site. */
  async #siteTime(siteId: string): Promise<number> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    return this.qx.$qxWS.getSiteTime(site.getURL())
  }

  /** What is stored about a package, if it can be read. Rejects if the account has been deleted. */
  async #find(
    siteId: string,
    component: string,
    componentId: ComponentId | undefined,
  ): Promise<PackageRecord | undefined> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const id = getPackageId(component, componentId)
    return db.find<PackageRecord>(qxFilepoolPackagesStore, id).catch(ignore('read a package'))
  }

  async #change(
    siteId: string,
    component: string,
    componentId: ComponentId | undefined,
    change: (record: PackageRecord) => PackageRecord,
  ): Promise<PackageRecord> {
    const db = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const id = getPackageId(component, componentId)
    const record = await db.change<PackageRecord>(qxFilepoolPackagesStore, id, (record) => ({
      ...change(record),
      updated: deviceTime(),
    }))
    this.#announce(siteId, record)
    return record
  }

  #announce(siteId: string, { component, componentId, status }: PackageRecord) {
    this.qx.$qxEvents.triggerEverywhere(qxCoreEventPackageStatusChanged, {
      siteid: siteId,
      component,
      componentId,
      status,
    })
  }
}

/**
 * A change on the site makes a download outdated; reverting it makes the download current again.
 */
function compareWithSite(
  record: PackageRecord,
  revision: Revision,
  timemodified: number,
): PackageStatus {
  const { status } = record
  if (status === qxCoreDownloaded) {
    const isSame = revision === record.revision && timemodified <= record.timemodified
    return isSame ? status : qxCoreOutdated
  }
  const isBack = revision === record.revision && timemodified === record.timemodified
  return status === qxCoreOutdated && isBack ? qxCoreDownloaded : status
}
