import type { Services } from '@/kernel/services'
import type { Redirect } from '@/core/redirect/storage'
import { promiseWorks } from '@/core/util/promises'

/** Milliseconds for which the screen that was asked for before a reload is still wanted. */
const redirectTime = 20000

function isWanted({ siteid, timemodified }: Redirect, now: number): boolean {
  return !!siteid && now - Number(timemodified) < redirectTime
}

/**
 * Opens the first real screen: the one asked for before a reload, that of the account that was
 * signed in last, the list of accounts, or the way to add one.
 */
export async function openFirstScreen(qx: Services): Promise<void> {
  const { $qxApp: app, $qxLoginHelper: login, $qxSitesManager: sites } = qx
  // No screen shall show in another language first.
  await Promise.all([app.ready(), qx.$qxLang.start()])
  if (await followStoredRedirect(qx)) return
  if (sites.getCurrentSite()) {
    if (!login.isSiteLoggedOut()) await login.goToSiteInitialPage()
  } else if (await promiseWorks(sites.hasSites())) {
    await qx.$qxNavigation.go('qx_login.sites', {}, { root: true })
  } else {
    await login.goToAddSite({ root: true })
  }
}

async function followStoredRedirect({ $qxApp: app, $qxLoginHelper: login }: Services) {
  const redirect = app.getRedirect()
  const { siteid, state, params } = redirect
  if (!siteid) return false
  app.storeRedirect('', '', '')
  return (
    isWanted(redirect, Date.now()) &&
    promiseWorks(login.openInAccount(siteid, state ?? '', params || {}))
  )
}
