import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { orNone } from '@/core/util/failures'
import { rejectNotListed } from '@/core/util/refusal'

export const frontpageFeature = '$qxSideMenuDelegate_qxaFrontpage'

/** Whether a site has a site home. The current site counts when none is named. */
export class Frontpage {
  constructor(private readonly qx: Services) {}

  isPluginEnabled(): boolean {
    return this.qx.$qxSite.isLoggedIn()
  }

  isDisabledInSite(site?: Site): boolean {
    return (site ?? this.qx.$qxSite).isFeatureDisabled(frontpageFeature)
  }

  async isDisabled(siteId?: string): Promise<boolean> {
    return this.isDisabledInSite(await this.qx.$qxSitesManager.getSite(siteId))
  }

  /** Resolves if the site home has something to show. Otherwise rejects. */
  async isFrontpageAvailable(siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    // A site home with items has something to show, so the sections need not be read.
    if (site.getStoredConfig('frontpageloggedin')) return
    const reading = this.qx.$qxCourse.getSections(
      site.getSiteHomeId(),
      false,
      true,
      {},
      site.getId(),
    )
    const sections = await orNone(reading, [])
    if (!sections.some(({ summary, modules }) => summary || modules?.length)) {
      return rejectNotListed()
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaFrontpage: Frontpage
  }
}
