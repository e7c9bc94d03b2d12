import { ref, shallowRef } from 'vue'
import { useServices } from '@/kernel/vue'
import { qxCoreEventLanguageChanged, qxCoreEventLogin, qxCoreEventSiteUpdated } from '@/core/events'
import type { SiteInfo } from '@/core/sites/types'
import { useEvent } from '@/core/ui/events'
import type { CustomMenuItem } from './custom-items'

/** The signed-in user and the site's menu options. */
export interface Account {
  siteId: string
  infos: SiteInfo
  hasWebsite: boolean
  hasHelp: boolean
  /** The site forces a logout when the user leaves it. */
  mustSignInAgain: boolean
}

/** The menu's data for the current site, reloaded when the site or the language changes. */
export function useSiteMenu() {
  const { $qxSideMenu: sideMenu, $qxSitesManager: sites } = useServices()
  const account = shallowRef<Account>()
  const helpUrl = ref<string>()
  const customItems = shallowRef<CustomMenuItem[]>([])

  async function read() {
    const site = sites.getCurrentSite()
    const infos = site?.getInfo()
    if (!site || !infos) return
    const siteId = site.getId()
    const items = await sideMenu
      .getCustomMenuItems(siteId)
      .then(withIcons)
      .catch(() => [])
    if (!sites.isCurrentSite(siteId)) return
    // Set everything together, so that no row shifts under the pointer.
    customItems.value = items
    account.value = {
      siteId,
      infos,
      hasWebsite: !site.isFeatureDisabled('$qxSideMenuDelegate_website'),
      hasHelp: !site.isFeatureDisabled('$qxSideMenuDelegate_help'),
      mustSignInAgain: site.getStoredConfig('tool_mobile_forcelogout') === '1',
    }
    const url = await site.getDocsUrl()
    if (sites.isCurrentSite(siteId)) helpUrl.value = url
  }

  void read()
  useEvent(qxCoreEventLogin, read)
  useEvent(qxCoreEventLanguageChanged, read)
  useEvent(qxCoreEventSiteUpdated, (siteId) => void (sites.isCurrentSite(siteId) && read()))

  return { account, helpUrl, customItems }
}

/** Replaces icon names with SVG data URLs. */
async function withIcons(items: CustomMenuItem[]): Promise<CustomMenuItem[]> {
  if (!items.length) return items
  const { findIcon } = await import('./custom-icons')
  return items.map((item) => ({ ...item, icon: findIcon(item.icon) }))
}
