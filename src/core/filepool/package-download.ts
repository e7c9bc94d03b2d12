import { Job } from '@/kernel/job'
import { ExpectedError, ignore } from '@/kernel/log'
import { qxCoreDownloaded, qxCoreDownloading } from '@/core/constants'
import { ignoreLost } from '@/core/files/errors'
import { concatenatePaths } from '@/core/files/paths'
import type { TransferProgress } from '@/core/sites/types'
import { InFlight } from '@/core/util/in-flight'
import { getPackageId, getRevisionFromFileList, getTimemodifiedFromFileList } from './ids'
import type { PackageStatuses } from './package-status'
import type { ComponentId, ContentFile, PackageProgress, PackageRecord } from './types'

export interface PackageRequest {
  siteId: string
  files: ContentFile[]
  component: string
  componentId: ComponentId | undefined
  revision: PackageRecord['revision'] | undefined
  timemodified: number | undefined
  /** The package's own folder, if any. */
  dirPath: string | undefined
}

type PackageDownload = Job<void, PackageProgress>

/** Downloads one file, to `path` if given or else into the pool's folder. */
type GetFile = (file: ContentFile, path?: string) => Job<unknown, TransferProgress>

/** Downloads packages, deduplicating concurrent requests. */
export class PackageDownloads {
  readonly #running = new InFlight<PackageDownload>()

  constructor(private readonly statuses: PackageStatuses) {}

  find(siteId: string, component: string, componentId?: ComponentId): PackageDownload | undefined {
    return this.#running.get(keyOf(siteId, component, componentId))
  }

  /** Joins the download of the package that is under way, or begins one. */
  start(request: PackageRequest, getFile: GetFile): PackageDownload {
    const key = keyOf(request.siteId, request.component, request.componentId)
    return this.#running.join(
      key,
      () => new Job((report) => this.#download(request, getFile, report)),
    )
  }

  async #download(
    { siteId, files, component, componentId, dirPath, ...request }: PackageRequest,
    getFile: GetFile,
    report: (progress: PackageProgress) => void,
  ): Promise<void> {
    const revision = request.revision || getRevisionFromFileList(files)
    const timemodified = request.timemodified || getTimemodifiedFromFileList(files)
    const count = aggregateProgress(report)
    const owner = [siteId, component, componentId] as const
    await this.statuses.storePackageStatus(...owner, qxCoreDownloading)
    try {
      // When one file fails, the others still finish, and a retry reuses them.
      const arrivals = files.map(async (file) => {
        await getFile(file, pathOf(file, dirPath)).onProgress(count())
        return true
      })
      const arrived = await Promise.all(arrivals.map((arrival) => arrival.catch(ignoreLost)))
      // Files that the site has lost are left out, unless that leaves nothing.
      if (files.length && !arrived.some(Boolean)) await Promise.all(arrivals)
      await this.statuses.storePackageStatus(...owner, qxCoreDownloaded, revision, timemodified)
    } catch (failure) {
      ignore('download a package')(failure)
      await this.statuses.setPackagePreviousStatus(...owner)
      return Promise.reject()
    }
  }
}

function keyOf(siteId: string, component: string, componentId?: ComponentId): string {
  return `${siteId}:${getPackageId(component, componentId)}`
}

/** The path of a package's file. Throws on path traversal. */
function pathOf({ filepath, filename = '' }: ContentFile, folder?: string) {
  if (!folder) return undefined
  const path = concatenatePaths(filepath ?? '/', filename)
  if (path.split(/[/\\]/).includes('..'))
    throw new ExpectedError(`A package may not hold "${path}".`)
  return concatenatePaths(folder, path)
}

/** Makes a progress listener per file, and reports the total bytes received. */
function aggregateProgress(report: (progress: PackageProgress) => void) {
  let total = 0
  return () => {
    let last = 0
    return (fileProgress: TransferProgress) => {
      if (!fileProgress.loaded) return
      total += fileProgress.loaded - last
      last = fileProgress.loaded
      report({ packageDownload: true, loaded: total, fileProgress })
    }
  }
}
