import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Params, ViewState } from '@/kernel/navigation/states'

export interface RedirectTarget {
  /** The account; the current one when empty, `qxCoreNoSiteId` for screens that need none. */
  siteid?: string
  /** The site's first page when empty. */
  state?: string
  params?: Params | ''
}

/** Opens a screen of any stored account, switching accounts if necessary. */
export const redirectState: ViewState = {
  name: 'redirect',
  path: '/redirect',
  openedBy: 'application',
  // Closes the open screens first, so that their leave guards run while their account is signed in.
  clearsHistory: true,
  screen: () => import('./redirect.vue'),
}

export async function followRedirect(qx: Services, target: RedirectTarget): Promise<void> {
  const { siteid = '', state = '', params } = target
  const { $qxLoginHelper: login, $qxNavigation: navigation, $qxSitesManager: sites } = qx
  const current = sites.getCurrentSite()?.getId()
  const toSites = () => navigation.go('qx_login.sites', {}, { root: true })
  if (current && (!siteid || siteid === current)) {
    if (login.isSiteLoggedOut(state, params || {})) return
    // The state may no longer exist, such as one stored with an old reminder.
    await login
      .openState(state, params || {})
      .catch(ignore('open the stored state', () => login.goToSiteInitialPage()))
    return
  }
  if (!siteid) {
    await toSites()
    return
  }
  if (current) {
    const reloads = qx.$qxAddonManager.hasRemoteAddonsLoaded() > 0
    if (reloads) qx.$qxApp.storeRedirect(siteid, state, params || {})
    // A logout that cannot be stored still ends the session in this window.
    await sites.logout().catch(ignore('store the logout'))
    if (reloads) return
  }
  await login.openInAccount(siteid, state, params || {}).catch(ignore('open the account', toSites))
}
