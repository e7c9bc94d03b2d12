import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { isOnlineAddress } from '@/core/files/addresses'
import type { ComponentId } from '@/core/filepool'
import type { Site } from '@/core/sites/site'
import { promiseWorks } from '@/core/util/promises'
import { isPluginFileUrl, removeUrlParams } from '@/core/util/urls'

export interface ExternalContentOptions {
  /** The current site by default. */
  siteId?: string
  /** The component that the file pool links the files to. */
  component?: string
  componentId?: ComponentId
  /** The file's time, in seconds, if it is known: a file may be replaced under the same URL. */
  timemodified?: number
}

/**
 * An `image` may load from the site, unless a download of it is under way; a `picture` always waits for the
 * download. A `page` is a file in an iframe.
 */
export type FileUse = 'css' | 'image' | 'link' | 'medium' | 'page' | 'picture' | 'subtitles'

/**
 * The URL to load a file from: the pool's copy, the site's, or the given one on failure. Nothing
 * when the site forbids downloads, or for a file that needs a copy and has none.
 */
export async function chooseAddress(
  qx: Services,
  address: string,
  use: FileUse,
  options: ExternalContentOptions = {},
): Promise<string | undefined> {
  if (!isOnlineAddress(address)) return address
  const log = qx.$qxLog.getInstance('qxExternalContent')
  try {
    const site = await qx.$qxSitesManager.getSite(options.siteId)
    if (isPluginFileUrl(address) && !site.canDownloadFiles()) return undefined
    const chosen = await askPool(qx, site, address, use, options)
    if (chosen === undefined) return undefined
    // A token must not get into the log.
    const names = [chosen, address].map(removeUrlParams).join(' for ')
    log.debug(`Using URL ${names}`)
    return chosen
  } catch (error) {
    ignore('get a file from the pool')(error)
    return address
  }
}

async function askPool(
  { $qxFilepool: pool }: Services,
  site: Site,
  address: string,
  use: FileUse,
  { component, componentId, timemodified = 0 }: ExternalContentOptions,
): Promise<string | undefined> {
  const siteId = site.getId()
  // CSS can render its own source as text and measure it, and a page's scripts can read its URL, so they
  // never get one with the token.
  const readsItsUrl = use === 'css' || use === 'page'
  const isProtected = site.fixPluginfileURL(address) !== address
  // A track must be same-origin: Chromium refuses the site's URL, and logs it with the token.
  if (use === 'subtitles' || (readsItsUrl && isProtected)) {
    const download = pool.downloadSmallUrl(siteId, address, component, componentId)
    return download.catch(ignore(`download a file for ${use}`))
  }
  const isComing =
    use === 'image' && (await promiseWorks(pool.isFileDownloadingByUrl(siteId, address)))
  // A download takes a single request, and leaves no token in the HTTP cache.
  if (use === 'picture' || isComing) {
    const download = pool.downloadUrl(siteId, address, false, component, componentId, timemodified)
    const findCopy = () => pool.getInternalUrlByUrl(siteId, address)
    return download
      .catch(ignore('download a picture', findCopy))
      .catch(ignore('find an older copy', () => site.fixPluginfileURL(address)))
  }
  const downloadsUnknownSize = use === 'image' || use === 'css'
  return pool.getUrlByUrl(siteId, address, component, componentId, 0, true, downloadsUnknownSize)
}

/** Queues a file that is being used online, whatever its size, unless the connection is metered. */
export async function keepFile(
  { $qxApp: app, $qxFilepool: pool, $qxSitesManager: sites }: Services,
  address: string,
  { siteId, component, componentId }: ExternalContentOptions,
): Promise<void> {
  if (app.isNetworkAccessLimited()) return
  try {
    const site = await sites.getSite(siteId)
    await pool.getUrlByUrl(site.getId(), address, component, componentId, 0, false)
  } catch (error) {
    ignore('queue a file that is in use')(error)
  }
}
