import { safeDecodeURIComponent } from '@/core/util/decoding'

/** The URL under which the desktop main process serves local files. */
export const desktopFiles = `${location.origin}/files/`

/**
 * Whether a URL names a local file: a filesystem: or file: URL, or one served by the main process.
 */
export function isLocalFile(address: string | undefined): boolean {
  if (!address) return false
  if (/^(filesystem|file):/i.test(address)) return true
  return 'qxHost' in window && address.startsWith(desktopFiles)
}

export function isOnlineAddress(address: string | undefined): boolean {
  return !!address && /^https?:\/\//i.test(address) && !isLocalFile(address)
}

/** The decoded path of a URL relative to a folder URL; undefined when it lies outside. */
export function pathOfAddress(address: string, folder: string): string | undefined {
  if (!address.startsWith(folder)) return undefined
  return safeDecodeURIComponent(address.slice(folder.length).replace(/[?#][^]*$/, ''))
}

/** Percent-encodes each segment of a path. */
export function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/')
}
