import type { Services } from '@/kernel/services'
import { isOnlineAddress } from '@/core/files/addresses'
import type { ComponentId } from '@/core/filepool'
import type { Site } from '@/core/sites/site'
import { isPluginFileUrl, removeUrlParams } from '@/core/util/urls'

export interface ExternalContentOptions {
  /** The current site unless told otherwise. */
  siteId?: string
  /** Who the files belong to. */
  component?: string
  componentId?: ComponentId
}

/** Images show as they come, pictures once they are there whole. */
export type FileUse = 'image' | 'link' | 'medium' | 'picture' | 'subtitles'

/**
 * The address from which a file is to be shown or opened; none when its site does not give it away.
 * An address that nothing better is known for stays as it is.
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
    // A token must not get into the log.
    const names = [chosen, address].map(removeUrlParams).join(' for ')
    log.debug(`Using URL ${names}`)
    return chosen
  } catch (error) {
    log.debug('The pool cannot help with a file.', error)
    return address
  }
}

async function askPool(
  { $qxFilepool: pool }: Services,
  site: Site,
  address: string,
  use: FileUse,
  { component, componentId }: ExternalContentOptions,
): Promise<string> {
  const siteId = site.getId()
  if (use !== 'subtitles' && use !== 'picture') {
    return pool.getUrlByUrl(siteId, address, component, componentId, 0, true, use === 'image')
  }
  // Players take subtitles from nowhere but the application itself. Pictures come with one request
  // then, and leave no address with a token in the browser's cache.
  const download = pool.downloadUrl(siteId, address, false, component, componentId)
  return download.catch(() => site.fixPluginfileURL(address))
}

/** Has the device get a file that is being used online, whatever its size, unless that costs money. */
export async function keepFile(
  { $qxApp: app, $qxFilepool: pool, $qxSitesManager: sites }: Services,
  address: string,
  { siteId, component, componentId }: ExternalContentOptions,
): Promise<void> {
  if (app.isNetworkAccessLimited()) return
  try {
    const site = await sites.getSite(siteId)
    await pool.getUrlByUrl(site.getId(), address, component, componentId, 0, false)
  } catch {
    // The file is being used all the same.
  }
}
