import { ExpectedError, ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxFsSitesFolder } from '@/core/files'
import { encodePath, isOnlineAddress } from '@/core/files/addresses'
import { getFileExtension, getMimeType, guessExtensionFromUrl } from '@/core/files/mime'
import { qxFilepoolFolder } from '@/core/filepool/records'
import type { HttpRequest } from '@/core/http'
import { PackagePage, pageType } from './package-page'
import { openPackageSite, type PackageSite } from './package-site'

/** What a frame loads, and how far it is trusted. */
export interface FrameSource {
  address: string
  /** The iframe's sandbox attribute; absent for files that cannot run scripts. */
  sandbox?: string
  /** The folder of a downloaded package, whose pages may post requests. */
  folder?: string
  /** For a page of a package, which is shown inside a wrapper page; `assemble` stands in for the origin. */
  served?: { site: PackageSite; assemble(): Promise<FrameSource> }
  /** A blob: page with inline scripts, to be loaded by `navigateFrame` rather than by `src`. */
  isAssembled?: boolean
}

/** The permissions that embedded players need, and buttons that copy a text. `wrapper.ts` passes them on. */
export const frameFeatures =
  'autoplay; clipboard-write; encrypted-media; fullscreen; picture-in-picture'

/** No allow-top-navigation: a page must not replace the application. */
const baseSandbox =
  'allow-downloads allow-forms allow-modals allow-orientation-lock allow-pointer-lock allow-presentation allow-scripts'
export const ownOriginSandbox = `${baseSandbox} allow-same-origin`
export const webSandbox = `${ownOriginSandbox} allow-popups allow-popups-to-escape-sandbox allow-storage-access-by-user-activation`

/** Matches a file of a package, which has its own folder in the file pool. Other pages are single files. */
const packageFile = new RegExp(`^(${qxFsSitesFolder}/[^/]+/${qxFilepoolFolder}/[^/]+)/(.+)$`)

type Limits = Pick<HttpRequest, 'maxBytes' | 'timeout'>

/** Takes an http(s) URL or the URL of a local file. `limits` apply to a file that has to be fetched first. */
export async function findFrameSource(
  qx: Services,
  address: string,
  limits?: Limits,
): Promise<FrameSource> {
  const path = qx.$qxFS.removeBasePath(address)
  if (path === false) return webSource(qx, address, limits)
  const [, folder, inner] = path.match(packageFile) ?? []
  const [rest] = address.match(/[?#][^]*$/) ?? []
  if (folder && isPage(path)) return findPackagePage(qx, folder, inner, rest)
  const entry = await qx.$qxFS.getFile(path)
  // Chromium does not load filesystem: URLs in an iframe, so a plain browser gets a blob: URL.
  const shown = qx.$qxApp.isDesktop() ? entry.toURL() : URL.createObjectURL(await entry.file())
  return { address: shown, sandbox: isPage(path) ? '' : undefined }
}

/** Finds a page by its path in a package's folder; `rest` is the query and fragment of its URL. */
async function findPackagePage(
  qx: Services,
  folder: string,
  path: string,
  rest = '',
): Promise<FrameSource> {
  const assemble = () => assemblePage(qx, folder, path, rest)
  const site = await openPackageSite(qx, folder).catch(ignore('find an origin for a package'))
  if (!site) return assemble()
  const address = site.filesUrl + encodePath(path) + rest
  return { address, sandbox: ownOriginSandbox, folder, served: { site, assemble } }
}

/** Inlines the files of a page, for a sandbox that has no origin. What its scripts load is missing. */
export async function assemblePage(
  qx: Services,
  folder: string,
  path: string,
  rest = '',
): Promise<FrameSource> {
  const markup = await new PackagePage(qx.$qxFS, folder, await readFrameScript()).read(path)
  const page = URL.createObjectURL(new Blob([markup], { type: pageType }))
  const fragment = rest.match(/#[^]*$/)?.[0] ?? ''
  return { address: page + fragment, sandbox: baseSandbox, folder, isAssembled: true }
}

/** Reads the script to inline it. The service worker would not serve it to a sandboxed page offline. */
async function readFrameScript(): Promise<string> {
  const response = await fetch(`${import.meta.env.BASE_URL}frame-script.js`)
  if (!response.ok) throw new ExpectedError(`frame-script.js cannot be read (${response.status}).`)
  return response.text()
}

/** Whether a file could run scripts. */
export function isPage(path: string): boolean {
  return /(html|xml)$/.test(getMimeType(getFileExtension(path)) ?? '')
}

async function webSource(qx: Services, address: string, limits?: Limits): Promise<FrameSource> {
  // A javascript: URL, for one, would run on the application's origin.
  if (!isOnlineAddress(address)) throw new ExpectedError('A frame shows pages and files.')
  const [file, ...place] = address.split(/(?=#)/)
  if (guessExtensionFromUrl(file) !== 'pdf') return { address, sandbox: webSandbox }
  // Chromium's PDF viewer does not work in a sandbox. An HTML page named ".pdf" could then navigate
  // the top window unnoticed, as the desktop has no address bar. So there it is fetched and typed as
  // a PDF.
  if (!qx.$qxApp.isDesktop()) return { address }
  const { data } = await qx.$qxHttp.get<Blob>(address, { ...limits, responseType: 'blob' })
  const shown = URL.createObjectURL(data.slice(0, data.size, 'application/pdf'))
  return { address: shown + place.join('') }
}

/** Revokes the source's blob: URL. */
export function releaseFrameSource({ address }: FrameSource) {
  if (address.startsWith('blob:')) URL.revokeObjectURL(address.split('#')[0])
}
