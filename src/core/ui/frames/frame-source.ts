import type { Services } from '@/kernel/services'
import { qxFsSitesFolder } from '@/core/files'
import { encodePath, isOnlineAddress } from '@/core/files/addresses'
import { getFileExtension, getMimeType, guessExtensionFromUrl } from '@/core/files/mime'
import { qxFilepoolFolder } from '@/core/filepool/records'
import { PackagePage, pageType } from './package-page'

/** What a frame loads, and how far it is trusted. */
export interface FrameSource {
  address: string
  /** The rights of the pages there; plain files have no use for any. */
  sandbox?: string
  /** The folder of a downloaded package, whose pages can ask the application for things. */
  folder?: string
}

/** Not among them: to send the window with the whole application to another address. */
const rights =
  'allow-downloads allow-forms allow-modals allow-orientation-lock allow-pointer-lock allow-presentation allow-scripts'
const ownOriginRights = `${rights} allow-same-origin`
const webRights = `${ownOriginRights} allow-popups allow-popups-to-escape-sandbox allow-storage-access-by-user-activation`

/** A package has a folder of the pool for itself; a page outside of one stands alone. */
const packageFile = new RegExp(`^(${qxFsSitesFolder}/[^/]+/${qxFilepoolFolder}/[^/]+)/(.+)$`)

/** Takes addresses of the web and of the application's own files. */
export async function findFrameSource(qx: Services, address: string): Promise<FrameSource> {
  const path = qx.$qxFS.removeBasePath(address)
  if (path === false) return webSource(qx, address)
  const [, folder, inner] = path.match(packageFile) ?? []
  const [rest] = address.match(/[?#][^]*$/) ?? []
  if (folder && isPage(path)) return findPackagePage(qx, folder, inner, rest)
  const entry = await qx.$qxFS.getFile(path)
  // A plain browser shows its own files in no frame, but copies of them.
  const shown = qx.$qxApp.isDesktop() ? entry.toURL() : URL.createObjectURL(await entry.file())
  return { address: shown, sandbox: isPage(path) ? '' : undefined }
}

/** A page by its path from the package's folder on; `rest` is what its address has after that. */
export async function findPackagePage(
  qx: Services,
  folder: string,
  path: string,
  rest = '',
): Promise<FrameSource> {
  if (qx.$qxApp.isDesktop()) {
    const home = await qx.$qxHost.call('contentAddress', folder)
    return { address: home + encodePath(path) + rest, sandbox: ownOriginRights, folder }
  }
  const script = new URL(`${import.meta.env.BASE_URL}frame-script.js`, document.baseURI).href
  const markup = await new PackagePage(qx.$qxFS, folder, script).read(path)
  const page = URL.createObjectURL(new Blob([markup], { type: pageType }))
  return { address: page + (rest.match(/#[^]*$/)?.[0] ?? ''), sandbox: rights, folder }
}

/** Whether a file could run scripts. */
export function isPage(path: string): boolean {
  return /(html|xml)$/.test(getMimeType(getFileExtension(path)) ?? '')
}

async function webSource(qx: Services, address: string): Promise<FrameSource> {
  // Anything else, such as a script, would run in the name of the application.
  if (!isOnlineAddress(address)) throw new Error('A frame shows pages and files.')
  const [file, ...place] = address.split(/(?=#)/)
  if (guessExtensionFromUrl(file) !== 'pdf') return { address, sandbox: webRights }
  // The browser shows these only without a sandbox. A page under such a name could then put itself in
  // the application's place, which nobody would notice in a window without an address bar.
  if (!qx.$qxApp.isDesktop()) return { address }
  const { data } = await qx.$qxHttp.get<Blob>(address, { responseType: 'blob' })
  const shown = URL.createObjectURL(data.slice(0, data.size, 'application/pdf'))
  return { address: shown + place.join('') }
}

/** Gives back what the source holds, when nothing shows it any more. */
export function releaseFrameSource({ address }: FrameSource) {
  if (address.startsWith('blob:')) URL.revokeObjectURL(address.split('#')[0])
}
