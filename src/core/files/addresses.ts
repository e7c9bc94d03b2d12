import { safeDecodeURIComponent } from '@/core/text/decoding'

/** Where the desktop program shows the application's files to its own window. */
export const desktopFiles = `${location.origin}/files/`

/**
 * Whether an address names a file that the application keeps itself, in whichever form it was given:
 * by the browser's sandboxed file system, by the desktop program, or as a plain file.
 */
export function isLocalFile(address: string | undefined): boolean {
  if (!address) return false
  if (/^(filesystem|file):/i.test(address)) return true
  return 'qxHost' in window && address.startsWith(desktopFiles)
}

/** Whether an address leads to the network. */
export function isOnlineAddress(address: string | undefined): boolean {
  return !!address && /^https?:\/\//i.test(address) && !isLocalFile(address)
}

/** The path of an item whose address lies below that of a folder. */
export function pathOfAddress(address: string, folder: string): string | undefined {
  if (!address.startsWith(folder)) return undefined
  return safeDecodeURIComponent(address.slice(folder.length).replace(/[?#][^]*$/, ''))
}

/** What stands for a path in an address. */
export function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/')
}
