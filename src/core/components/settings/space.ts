import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { SiteSummary } from '@/core/sites/accounts/manager'
import { settleAll } from '@/core/util/promises'

export interface SiteSpace extends SiteSummary {
  /** Bytes of the files that were downloaded from the site. */
  spaceusage: number
}

export interface SpaceUsage {
  sites: SiteSpace[]
  totalusage: number
  /** Bytes. */
  freespace: number
}

/** What the downloads of every stored account take up, and what is left. */
export async function measureSpace(qx: Services): Promise<SpaceUsage> {
  const { $qxFilepool: pool, $qxFS: files, $qxSitesManager: manager } = qx
  const measure = async (site: SiteSummary): Promise<SiteSpace> => {
    const folder = pool.getFilepoolFolderPath(site.id)
    // Before the first download there is no folder.
    return {
      ...site,
      spaceusage: await files.getDirectorySize(folder).catch(ignore('measure a folder', () => 0)),
    }
  }
  const [sites, freespace] = await Promise.all([
    manager.getSites().then((stored) => Promise.all(stored.map(measure))),
    files.calculateFreeSpace().catch(ignore('measure the free space', () => 0)),
  ])
  const totalusage = sites.reduce((sum, { spaceusage }) => sum + spaceusage, 0)
  return { sites, totalusage, freespace }
}

/**
 * Deletes what can be downloaded from a site again, and nothing else: files that wait to be sent and
 * shared files lie elsewhere in the site's folder.
 */
export async function deleteDownloads(qx: Services, siteId: string): Promise<void> {
  const { $qxAddonManager: addons, $qxFilepool: pool } = qx
  await pool.removeAllFiles(siteId)
  if (!qx.$qxSitesManager.isCurrentSite(siteId)) return
  // The current site's add-ons and styles are in use, so download their files again.
  const styles = addons.get('$qxaRemoteStyles')
  void settleAll([addons.downloadRemoteAddons(), styles?.load(siteId)])
}
