import { Job } from '@/kernel/job'
import { qxCoreDownloaded, qxCoreDownloading } from '@/core/constants'
import { concatenatePaths } from '@/core/files/paths'
import type { TransferProgress } from '@/core/sites/types'
import type { Filepool } from './filepool'
import { getPackageId, getRevisionFromFileList, getTimemodifiedFromFileList } from './ids'
import type { ComponentId, ContentFile, PackageProgress, PackageRecord } from './types'

export interface PackageRequest {
  siteId: string
  files: ContentFile[]
  component: string
  componentId: ComponentId | undefined
  revision: PackageRecord['revision'] | undefined
  timemodified: number | undefined
  /** The folder that the package has to itself, if any. */
  dirPath: string | undefined
}

type PackageDownload = Job<void, PackageProgress>

/** Gets one file; `path` is where it shall lie if not in the pool's folder. */
type GetFile = (file: ContentFile, path?: string) => Job<unknown, TransferProgress>

/** Downloads packages, each once at a time. */
export class PackageDownloads {
  readonly #running = new Map<string, PackageDownload>()

  constructor(private readonly pool: Filepool) {}

  find(siteId: string, component: string, componentId?: ComponentId): PackageDownload | undefined {
    return this.#running.get(keyOf(siteId, component, componentId))
  }

  /** Joins the download of the package that is under way, or begins one. */
  start(request: PackageRequest, getFile: GetFile): PackageDownload {
    const key = keyOf(request.siteId, request.component, request.componentId)
    const running = this.#running.get(key)
    if (running) return running
    const download: PackageDownload = new Job((report) =>
      this.#download(request, getFile, report).finally(() => this.#running.delete(key)),
    )
    this.#running.set(key, download)
    return download
  }

  async #download(
    { siteId, files, component, componentId, dirPath, ...request }: PackageRequest,
    getFile: GetFile,
    report: (progress: PackageProgress) => void,
  ): Promise<void> {
    const { pool } = this
    const revision = request.revision || getRevisionFromFileList(files)
    const timemodified = request.timemodified || getTimemodifiedFromFileList(files)
    const count = countTogether(report)
    const owner = [siteId, component, componentId] as const
    await pool.storePackageStatus(...owner, qxCoreDownloading)
    try {
      // The files that are under way when one fails arrive all the same, and the next try finds them.
      await Promise.all(
        files.map(async (file) => getFile(file, placeOf(file, dirPath)).onProgress(count())),
      )
      await pool.storePackageStatus(...owner, qxCoreDownloaded, revision, timemodified)
    } catch {
      await pool.setPackagePreviousStatus(...owner)
      return Promise.reject()
    }
  }
}

function keyOf(siteId: string, component: string, componentId?: ComponentId): string {
  return `${siteId}:${getPackageId(component, componentId)}`
}

/** Where a file of a package lies; a name that leads out of the package's folder is refused. */
function placeOf({ filepath = '/', filename = '' }: ContentFile, folder?: string) {
  if (!folder) return undefined
  const place = concatenatePaths(filepath, filename)
  if (place.split(/[/\\]/).includes('..')) throw new Error(`A package may not hold "${place}".`)
  return concatenatePaths(folder, place)
}

/** Gives each file a listener of its own, and reports what all of them have received. */
function countTogether(report: (progress: PackageProgress) => void) {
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
