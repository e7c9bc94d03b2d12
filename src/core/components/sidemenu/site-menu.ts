import { computed, ref, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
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
  const namedItems = shallowRef<CustomMenuItem[]>([])
  const findIcon = shallowRef<(name: string) => string>()
  /** The custom menu items with their icons as data URLs, which are empty until the icon set has loaded. */
  const customItems = computed(() =>
    namedItems.value.map((item) => ({ ...item, icon: findIcon.value?.(item.icon) ?? '' })),
  )

  async function read() {
    const site = sites.getCurrentSite()
    const infos = site?.getInfo()
    if (!site || !infos) return
    const siteId = site.getId()
    const items = await sideMenu
      .getCustomMenuItems(siteId)
      .catch(ignore('read the custom menu items'))
    if (!sites.isCurrentSite(siteId)) return
    // Set everything together, so that no row shifts under the pointer.
    namedItems.value = items ?? []
    account.value = {
      siteId,
      infos,
      hasWebsite: !site.isFeatureDisabled('$qxSideMenuDelegate_website'),
      hasHelp: !site.isFeatureDisabled('$qxSideMenuDelegate_help'),
      mustSignInAgain: site.getStoredConfig('tool_mobile_forcelogout') === '1',
    }
    if (items?.length) loadIcons().catch(ignore('load the icons of custom menu items'))
    const url = await site.getDocsUrl()
    if (sites.isCurrentSite(siteId)) helpUrl.value = url
  }

  /** The icon set is large, so it waits until the first screen has been drawn. */
  async function loadIcons() {
    await new Promise((resolve) => {
      if ('requestIdleCallback' in window) requestIdleCallback(resolve, { timeout: 1000 })
      else setTimeout(resolve)
    })
    findIcon.value = (await import('@/core/ui/named-icons')).findIcon
  }

  void read()
  useEvent(qxCoreEventLogin, read)
  useEvent(qxCoreEventLanguageChanged, read)
  useEvent(qxCoreEventSiteUpdated, (siteId) => void (sites.isCurrentSite(siteId) && read()))

  return { account, helpUrl, customItems }
}
