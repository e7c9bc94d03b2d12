import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { Redirect } from '@/core/redirect/storage'
import { promiseWorks } from '@/core/util/promises'
import { deviceTime } from '@/core/util/times'

/** Milliseconds for which a redirect stored before a reload stays valid. */
const redirectTime = 20000

function isPending({ siteid, timemodified }: Redirect, now: number): boolean {
  return !!siteid && now - Number(timemodified) < redirectTime
}

/**
 * Opens the first screen after start-up: the stored redirect, the last account's initial page, the
 * list of accounts, or the screen that adds one.
 */
export async function openFirstScreen(qx: Services): Promise<void> {
  const { $qxApp: app, $qxLoginHelper: login, $qxSitesManager: sites } = qx
  // Fetch the side menu's chunk, and with it the shared components, while the session is restored.
  qx.$qxNavigation.states.get('site')?.screen?.().catch(ignore('preload the side menu'))
  // Wait for the language, so that no screen flashes in another one.
  await Promise.all([app.ready(), qx.$qxLang.start()])
  if (await followStoredRedirect(qx)) return
  if (sites.getCurrentSite()) {
    if (!login.isSiteLoggedOut()) await login.goToSiteInitialPage()
    return
  }
  const accounts = await sites.getSitesIds().catch(ignore('list the accounts'))
  // Only an empty list is a new installation. If it cannot be read, the list of accounts tells the user.
  if (accounts?.length === 0) await login.goToAddSite({ root: true })
  else await qx.$qxNavigation.go('qx_login.sites', {}, { root: true })
}

async function followStoredRedirect({ $qxApp: app, $qxLoginHelper: login }: Services) {
  const redirect = app.getRedirect()
  const { siteid, state, params } = redirect
  if (!siteid) return false
  app.storeRedirect('', '', '')
  return (
    isPending(redirect, deviceTime()) &&
    promiseWorks(login.openInAccount(siteid, state ?? '', params || {}))
  )
}
