import type { Services } from '@/kernel/services'
import type { Params, ViewState } from '@/kernel/navigation/states'

export interface RedirectTarget {
  /** The account; the current one when empty, `qxCoreNoSiteId` for screens that need none. */
  siteid?: string
  /** The site's first page when empty. */
  state?: string
  params?: Params | ''
}

/** Opens a screen of any stored account, changing over to it when it is not the current one. */
export const redirectState: ViewState = {
  name: 'redirect',
  path: '/redirect',
  // Screens with open work are asked, and closed, while their own account is still signed in.
  clearsHistory: true,
  screen: () => import('./redirect.vue'),
}

export async function followRedirect(qx: Services, target: RedirectTarget): Promise<void> {
  const { siteid = '', state = '', params } = target
  const { $qxLoginHelper: login, $qxNavigation: navigation, $qxSitesManager: sites } = qx
  const current = sites.getCurrentSite()?.getId()
  const toSites = () => navigation.go('qx_login.sites', {}, { root: true })
  if (current && (!siteid || siteid === current)) {
    // Such as a reminder's screen that the application no longer has.
    await login.openState(state, params || {}).catch(() => login.goToSiteInitialPage())
    return
  }
  if (!siteid) {
    await toSites()
    return
  }
  if (current) {
    const reloads = qx.$qxAddonManager.hasRemoteAddonsLoaded() > 0
    if (reloads) qx.$qxApp.storeRedirect(siteid, state, params || {})
    // Whatever could not be written, the site is no longer current.
    await sites.logout().catch(() => {})
    if (reloads) return
  }
  await login.openInAccount(siteid, state, params || {}).catch(toSites)
}
