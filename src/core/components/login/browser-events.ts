import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { getUrlProtocol } from '@/core/text/addresses'
import { wordsFor } from '@/core/util/failures'
import {
  qxCoreEventInAppBrowserExit,
  qxCoreEventInAppBrowserLoadStart,
} from '@/core/util-service/opening'
import { isSameSite } from '@/core/util/urls'
import type { AccountEvents } from './account-events'
import type { BrowserLogin } from './browser-login'

/** Milliseconds to wait for the SSO callback after the application resumes. */
const callbackTimeout = 1000

/** Schemes that the mobile in-app browser handles itself, besides http and https. */
const localSchemes = ['file', 'cdvfile']

/** Handles the SSO callback and the events of the in-app browser. */
export class BrowserEvents {
  /** The URL that the mobile in-app browser loaded last. */
  #lastUrl = ''

  constructor(
    private readonly qx: Services,
    private readonly account: AccountEvents,
  ) {}

  listen() {
    const { $qxEvents: events, $qxHost: host, $qxURLDelegate: launches } = this.qx
    launches.register('qxLoginSSO', (url) => this.#handleCallback(url))
    events.on(qxCoreEventInAppBrowserLoadStart, ({ url }) => this.#onLoadStart(url))
    events.on(qxCoreEventInAppBrowserExit, () => {
      this.#lastUrl = ''
      this.#endWait()
    })
    const resume = () => void setTimeout(() => this.#endWait(), callbackTimeout)
    host.on('resume', resume)
    document.addEventListener('resume', resume)
  }

  /** Handles an SSO callback URL. Returns whether the URL was one. */
  #handleCallback(url: string): boolean {
    const { $qxApp: app, $qxLog: log, $qxUtil: util } = this.qx
    const start = `${this.qx.qxCoreConfigConstants.customurlscheme}://token=`
    if (!url.includes(start)) return false
    if (app.isSSOAuthenticationOngoing()) return true
    if (app.isDesktop()) util.closeInAppBrowser(true)
    app.startSSOAuthentication()
    const answer = decode(url.replace(start, '').replace(/\/?#?\/?$/, ''))
    if (answer === undefined) {
      log.getInstance('qxLogin').error('Error decoding parameter received for login SSO')
      return false
    }
    void this.#signIn(answer)
    return true
  }

  async #signIn(answer: string): Promise<void> {
    const { $qxApp: app, $qxLoginHelper: login, $qxSitesManager: sites, $qxUtil: util } = this.qx
    const loading = util.showModalLoading('qx.login.authenticating', true)
    try {
      await app.ready()
      const user = sites.getCurrentSite()
      const back = await login.validateBrowserSSOLogin(answer)
      const { siteurl, token, privateToken } = back
      const siteId = await login.handleSSOLoginAuthentication(siteurl, token, privateToken)
      // The in-app browser may be signed in as this user from now on.
      util.browserAccounts.set(siteurl, siteId)
      // If the user has opened another account during the login, that one stays open.
      const hasStayed = sites.getCurrentSite() === user || sites.isCurrentSite(siteId)
      // The screen that one user has asked for must not open for another.
      const isOther = !!user && isSameSite(siteurl, user.getURL()) && siteId !== user.getId()
      const target = isOther ? { ...back, statename: '', stateparams: {} } : back
      if (hasStayed) await this.#continueAfterLogin(siteId, target)
    } catch (error) {
      logFailure('Could not finish an SSO login', error)
      if (wordsFor(error)) util.showErrorModal(error)
    } finally {
      loading.dismiss()
      app.finishSSOAuthentication()
      // The account on the screen is still logged out if the login has failed, or was that of another user.
      this.#leaveLoggedOut()
    }
  }

  async #continueAfterLogin(
    siteId: string,
    { statename, stateparams }: BrowserLogin,
  ): Promise<void> {
    if (this.qx.$qxSitesManager.isCurrentSite(siteId)) {
      await this.qx.$qxLoginHelper.returnToSite(statename, stateparams)
    } else {
      const params = { siteid: siteId, state: statename, params: stateparams }
      await this.qx.$qxNavigation.go('redirect', params)
    }
  }

  #onLoadStart(url: string) {
    const { $qxApp: app, $qxUtil: util } = this.qx
    // Some in-app browsers put "http://" before a custom scheme.
    const address = url.replace(/^https?:\/\//, '')
    if (this.#handleCallback(address)) return util.closeInAppBrowser()
    if (!app.isDevice() || !navigator.userAgent.includes('Android')) return
    const scheme = getUrlProtocol(address)
    if (!scheme || localSchemes.includes(scheme)) {
      this.#lastUrl = url
      return
    }
    // Android's in-app browser cannot open other programs, and shows an error in place of the page.
    util.openInBrowser(url)
    if (this.#lastUrl) util.openInApp(this.#lastUrl)
    else util.closeInAppBrowser()
  }

  #endWait() {
    this.account.endWait()
    this.#leaveLoggedOut()
  }

  /** Leaves a logged-out account when the user returns from the browser without logging in. */
  #leaveLoggedOut() {
    const { $qxApp: app, $qxLoginHelper: login, $qxNavigation: navigation, $qxSite: site } = this.qx
    const isSigningIn =
      app.isSSOAuthenticationOngoing() ||
      this.account.isRenewing ||
      navigation.current?.name === 'qx_login.reconnect'
    if (site.isLoggedOut() && !isSigningIn) void login.logoutToSites()
  }
}

function decode(base64: string): string | undefined {
  try {
    return atob(base64)
  } catch {
    return undefined
  }
}
