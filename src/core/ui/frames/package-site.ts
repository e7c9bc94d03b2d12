import { ExpectedError } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getFileExtension, getMimeType } from '@/core/files/mime'
import { withCharset } from '@/core/util/charsets'
import { safeDecodeURIComponent } from '@/core/util/decoding'

/** Where a package's folder is served. This is never the application's origin. */
export interface PackageSite {
  folder: string
  /** The address of the wrapper pages; like `filesUrl` it ends with "/". */
  wrappersUrl: string
  filesUrl: string
  /** Whether the files have to come through a service worker. */
  needsWorker: boolean
}

export async function openPackageSite(qx: Services, folder: string): Promise<PackageSite> {
  if (qx.$qxApp.isDesktop()) {
    const filesUrl = await qx.$qxHost.call('contentAddress', folder)
    return { folder, wrappersUrl: `${filesUrl}qx-content/`, filesUrl, needsWorker: false }
  }
  // The application's own server, under a host name for this folder alone.
  const home = new URL(`${import.meta.env.BASE_URL}qx-content/`, document.baseURI)
  const host = /^(127\.0\.0\.1|\[::1\])$/.test(home.hostname) ? 'localhost' : home.hostname
  home.hostname = `${await labelOf(folder)}.content.${host}`
  if (home.origin === location.origin)
    throw new ExpectedError('A package needs an origin of its own.')
  return { folder, wrappersUrl: home.href, filesUrl: `${home}files/`, needsWorker: true }
}

/** The path of a file in its package. A folder's address leads to its first page, as on web servers. */
export const pathOfFile = (urlPath: string) =>
  safeDecodeURIComponent(urlPath).replace(/(^|\/)$/, '$1index.html')

/** Reads a file for the service worker. `urlPath` comes from the package and is not trusted. */
export async function readPackageFile(
  qx: Services,
  folder: string,
  urlPath: string,
): Promise<Blob> {
  const path = pathOfFile(urlPath)
  if (path.split(/[/\\]/).includes('..')) throw new ExpectedError('The path leaves the package.')
  const file = await (await qx.$qxFS.getFile(`${folder}/${path}`)).file()
  const type = typeOf(path, file)
  const served = isText(type) ? withCharset(type, new Uint8Array(await file.arrayBuffer())) : type
  return file.slice(0, file.size, served)
}

/** Types without data for scripts. `listDataFiles` skips them, since opening every file takes seconds. */
const isShown = (type: string) => /^(audio|font|image|video)\/|^text\/(css|html)$/.test(type)

/** The files from which a course may read its structure, by path. */
export async function listDataFiles(qx: Services, folder: string): Promise<Map<string, Blob>> {
  const files = new Map<string, Blob>()
  const collect = async (path: string): Promise<void> => {
    const entries = await qx.$qxFS.getDirectoryContents(`${folder}/${path}`)
    await Promise.all(
      entries.map(async (entry) => {
        const inner = path + entry.name
        if (entry.isDirectory) return collect(`${inner}/`)
        if (isShown(typeOf(inner))) return
        const file = await entry.file()
        files.set(inner, file.slice(0, file.size, typeOf(inner, file)))
      }),
    )
  }
  await collect('')
  return files
}

const typeOf = (path: string, file?: File) =>
  file?.type || getMimeType(getFileExtension(path)) || 'application/octet-stream'

const isText = (type: string) => /^text\/|(json|xml|javascript)$/.test(type)

async function labelOf(folder: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(folder))
  return `p${[...new BigUint64Array(digest, 0, 2)].map((part) => part.toString(36)).join('-')}`
}
