/*
 * Hands files, addresses and pages to the native shell of a phone, through functions that the
 * shell adds to `window`. Whether `startActivity` exists decides the path of a file or address:
 * with it, they go out as a view intent together with a MIME type; without it, a local file is
 * previewed and an address goes to `window.open`. A failed intent is logged and then rejects with
 * a translated message.
 */
import { isPlatform } from '@ionic/vue'
import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { InAppWindow } from './in-app-window'
import { getFileExtension, getMimeType } from '@/core/files/mime'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { promiseWorks } from '@/core/util/promises'

/** What the native mobile shell adds to `window` for opening files in other apps. */
interface PhoneWindow {
  /** Android: starts an intent. */
  startActivity?(intent: { action: string; url: string; type?: string }): Promise<unknown>
  /** iOS: previews a file, given as a percent-encoded URL. */
  openDocument?(address: string): Promise<unknown>
}

const phone = window as PhoneWindow

export async function openFileOnPhone(qx: Services, path: string): Promise<void> {
  if (phone.startActivity) {
    const extension = getFileExtension(path)
    const type = getMimeType(extension)
    // Chosen before the attempt but used only if it fails: without an extension there is no type
    // to find a program by.
    const problem = extension ? 'erroropenfilenoapp' : 'erroropenfilenoextension'
    return startView(qx, path, type, `qx.core.${problem}`)
  }
  // Without `openDocument` the optional call skips its arguments too, so the base path is not even
  // asked for.
  const opening = phone.openDocument?.(encodeBelow(await qx.$qxFS.getBasePath(), path))
  if (!opening || !(await promiseWorks(opening))) window.open(path, '_system')
}

export async function openOnlineFileOnPhone(qx: Services, url: string): Promise<void> {
  if (!phone.startActivity) return void window.open(url, '_blank')
  const type = await qx.$qxUtil
    .getMimeTypeFromUrl(url)
    .catch(ignore('ask for the type of a file', () => ''))
  if (!type) return qx.$qxLang.translateAndReject('qx.core.erroropenfilenoextension')
  return startView(qx, url, type, 'qx.core.erroropenfilenoapp')
}

/** The native shell overrides `window.open` and reads its options from the features string. */
export function openInAppOnPhone(url: string, options: Record<string, string>): InAppWindow {
  const hidesLocation = isPlatform('ios') && url.startsWith('file://')
  // Later entries win, so a caller's `location` replaces the `no` that local files get on iOS.
  const all = { enableViewPortScale: 'yes', ...(hidesLocation && { location: 'no' }), ...options }
  const features = Object.entries(all).map(([name, value]) => `${name}=${value}`)
  return window.open(url, '_blank', features.join(',')) as unknown as InAppWindow
}

async function startView(
  qx: Services,
  url: string,
  type: string | undefined,
  problem: string,
): Promise<void> {
  try {
    await phone.startActivity?.({ action: 'android.intent.action.VIEW', url, type })
  } catch (error) {
    logFailure('Could not open another program', error)
    return qx.$qxLang.translateAndReject(problem)
  }
}

/** Percent-encodes the part after the folder, slashes included, as iOS requires. */
function encodeBelow(folder: string, path: string): string {
  if (!path.startsWith(folder)) return path
  // Decoding comes first so that an encoded path is not encoded twice: below the folder, `a%20b/c`
  // becomes `a b/c` and then `a%20b%2Fc`.
  return folder + encodeURIComponent(safeDecodeURIComponent(path.slice(folder.length)))
}
