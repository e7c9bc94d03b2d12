import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreNoSiteId } from '@/core/constants'
import { getUsernameFromUrl } from '@/core/text/addresses'
import { userConfirms } from '@/core/util-service/confirm'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { isSameSite, restoreScheme } from '@/core/util/urls'

/** A deep link to a page of a site. */
export interface LaunchLink {
  url: string
  /** Whose account to use, when the link names somebody. */
  username?: string
}

/**
 * Links to the enrolment page enrol the user without asking, and any web page can launch one. So they are
 * replaced by links to the course, which ask first.
 */
const enrolmentPage = /\/enrol\/index\.php|\/course\/enrol\.php/g

/**
 * Parses a URL such as "variruzududa://link=https://user@school.example/course/view.php?id=5".
 * Returns undefined for any other kind of URL.
 */
export function readLaunchLink(launchUrl: string, scheme: string): LaunchLink | undefined {
  if (!launchUrl.includes(`${scheme}://link`)) return undefined
  const link = restoreScheme(decodeExceptPasswords(launchUrl).replace(`${scheme}://link=`, ''))
  const url = link.replace(enrolmentPage, '/course/view.php')
  const username = getUsernameFromUrl(url)
  if (!username) return { url }
  return { url: url.replace(`${username}@`, ''), username: safeDecodeURIComponent(username) }
}

/**
 * Decodes a URL, but no password that it names in plain sight: decoding a "%26" of the password to "&" would
 * cut the password, and leave its end in the URL.
 */
function decodeExceptPasswords(url: string): string {
  return url
    .split(/([?&]\w*password=[^&#]*)/i)
    .map((part, index) => (index % 2 ? part : safeDecodeURIComponent(part)))
    .join('')
}

/** Opens the page in a stored account, or leads to the sign-in of its site. */
export async function openLaunchLink(qx: Services, { url, username }: LaunchLink): Promise<void> {
  const { $qxContentLinksDelegate: links, $qxSitesManager: sites, $qxUtil: util } = qx
  const loading = util.showModalLoading()
  try {
    await qx.$qxApp.ready()
    if ((await links.getAccountsOf(url, false, username)).length) {
      loading.dismiss()
      const isHandled = await qx.$qxContentLinksHelper.handleLink(url, username)
      if (!isHandled) util.showErrorModal('qx.contentlinks.errornoactions', true)
      return
    }
    const siteUrl = links.getSiteUrl(url)
    if (!siteUrl) return util.showErrorModal('qx.login.invalidsite', true)
    const check = await sites.checkSite(siteUrl)
    loading.dismiss()
    await signInFor(qx, check, { url, username })
  } catch (error) {
    util.showErrorModalDefault(error, 'qx.login.invalidsite')
  } finally {
    loading.dismiss()
  }
}

type Check = Awaited<ReturnType<Services['$qxSitesManager']['checkSite']>>

async function signInFor(qx: Services, check: Check, { url, username }: LaunchLink): Promise<void> {
  const { $qxLoginHelper: login, $qxSitesManager: sites } = qx
  const { siteurl, code, service, config } = check
  const params = { siteurl, username, urltoopen: url }
  const current = sites.getCurrentSite()
  // A browser login at the current account's own site would renew its token, and add no other account.
  const usesBrowser =
    login.isSSOLoginNeeded(code) && !(current && isSameSite(siteurl, current.getURL()))
  if (current) {
    if (!(await confirmOtherSite(qx))) return
    if (!usesBrowser) {
      if (!(await qx.$qxNavigation.mayLeave())) return
      const reloads = qx.$qxAddonManager.hasRemoteAddonsLoaded() > 0
      if (reloads) qx.$qxApp.storeRedirect(qxCoreNoSiteId, 'qx_login.credentials', params)
      await sites.logout().catch(ignore('store the logout'))
      if (reloads) return
    }
  }
  if (usesBrowser) {
    await login.confirmAndOpenBrowserForSSOLogin(siteurl, code, service, config?.launchurl)
  } else {
    // This screen opens the browser login, if the site has one.
    await qx.$qxNavigation.go('qx_login.credentials', params, { force: true })
  }
}

/** Asks before a link takes the user to another account. */
export function confirmOtherSite(qx: Services): Promise<boolean> {
  return userConfirms(qx, 'qx.contentlinks.confirmurlothersite')
}
