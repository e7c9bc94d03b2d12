import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { within } from '@/core/util/promises'

/** Milliseconds. A slow site must not delay access to the offline data. */
const configTimeout = 3000

/** Reads the site's configuration for an account that an earlier version has stored without it. */
export async function migrateSite(qx: Services, site: Site): Promise<void> {
  if (site.getStoredConfig() || !site.wsAvailable('tool_mobile_get_config')) return
  const stored = site
    .getConfig()
    .then((config) => qx.$qxSitesManager.setSiteConfig(site.getId(), config))
    .catch(ignore('store the site configuration'))
  await within(configTimeout, stored)
}
