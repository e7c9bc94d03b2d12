import { defineAsyncComponent } from 'vue'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreEventLoggedOutElsewhere,
  qxCoreEventLogout,
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventSessionRenewed,
  qxCoreEventSiteBack,
  qxCoreEventSitePolicyNotAgreed,
  qxCoreEventUserNotFullySetup,
  type EventMap,
} from '@/core/events'
import type { Site } from '@/core/sites/site'
import type { SiteCheck } from '@/core/sites/accounts/manager'
import { promiseWorks } from '@/core/util/promises'
import { qxCoreLoginPolicyOnSiteEvent } from './events'
import { hideRepeatedErrors } from './repeated-errors'

type Expiry = EventMap[typeof qxCoreEventSessionExpired]

const Connecting = defineAsyncComponent(() => import('./ui/Connecting.vue'))

/** Milliseconds for which a site check's warning is shown. */
export const warningTime = 4000

/** The pages on which a site wants its users to do something before it answers them. */
const sitePages = [
  {
    event: qxCoreEventPasswordChangeForced,
    path: '/login/change_password.php',
    notice: 'qx.core.forcepasswordchangenotice',
    /** The text with which every call fails until the user has done that. */
    failure: 'qx.core.nopasswordchangeforced',
  },
  {
    event: qxCoreEventUserNotFullySetup,
    path: '/user/edit.php',
    notice: 'qx.core.usernotfullysetup',
    failure: 'qx.core.usernotfullysetup',
  },
  {
    event: qxCoreLoginPolicyOnSiteEvent,
    path: '/user/policy.php',
    notice: 'qx.login.sitepolicynotagreederror',
    failure: 'qx.login.sitepolicynotagreederror',
  },
] as const

/**
 * Handles what blocks an account: an expired token, a forced password change, an incomplete
 * profile, an unaccepted policy.
 */
export class AccountEvents {
  /** A browser was opened for the user and is not known to be closed. */
  isWaitingForBrowser = false
  /** The user has left the browser without signing in, and is asked before it opens again. */
  hasLeftBrowser = false

  /** The ids of the sites whose token is being renewed. */
  readonly #renewing = new Set<string>()
  #isNoticeShown = false
  /** The account whose user was sent to one of the `sitePages`. */
  #blocked?: Site

  constructor(private readonly qx: Services) {}

  get isRenewing(): boolean {
    return this.#renewing.size > 0
  }

  listen() {
    const { $qxEvents: events } = this.qx
    events.on(qxCoreEventSessionExpired, (expiry) => void this.#renewSignIn(expiry))
    // Closes the errors that are open after a sign-in in the browser. The reconnect screen does so itself.
    events.on(qxCoreEventSessionRenewed, () =>
      hideRepeatedErrors(this.qx, 'qx.core.lostconnection').stop(),
    )
    for (const page of sitePages) {
      events.on(page.event, (siteId) => void this.#openSitePage(siteId, page))
    }
    events.on(qxCoreEventSitePolicyNotAgreed, (siteId) => this.#showPolicy(siteId))
    // What the last user has done in the browser must not affect the next one.
    events.on(qxCoreEventLogout, () => (this.hasLeftBrowser = false))
    events.on(qxCoreEventLoggedOutElsewhere, (site) => {
      this.#followLogout(site).catch(ignore('leave an account that another window has ended'))
    })
  }

  /** After a logout in another window, shows the sign-in of the same site, without the last user's name. */
  async #followLogout(site: Site): Promise<void> {
    const { $qxLoginHelper: login, $qxNavigation: navigation, $qxSitesManager: sites } = this.qx
    // A loading overlay may wait for the site for minutes, and would keep the next user from signing in.
    this.qx.$qxOverlays.endLoading()
    const isStored = (await sites.getSitesIds()).includes(site.getId())
    if (isStored && login.hasOpenWork()) return this.#coverOpenWork(site)
    await login.logoutToSites()
    const { siteurl, code, config } = await sites.checkSite(site.getURL())
    const isWaiting = navigation.current?.name === 'qx_login.sites'
    if (!isWaiting || login.isSSOLoginNeeded(code)) return
    await navigation.go('qx_login.credentials', { siteurl, siteconfig: config })
  }

  /** Opens the reconnect screen above unsaved input, which stays mounted until its user is back. */
  async #coverOpenWork(site: Site): Promise<void> {
    this.qx.$qxUtil.endSession()
    const { $qxNavigation: navigation } = this.qx
    const params = {
      siteurl: site.getURL(),
      username: site.getInfo()?.username,
      siteid: site.getId(),
    }
    if (navigation.current?.name !== 'qx_login.reconnect') {
      await navigation.go('qx_login.reconnect', params, { root: false })
    }
    // Called because it also starts a sign-in: a site with SSO needs its browser login, not this screen.
    this.qx.$qxLoginHelper.isSiteLoggedOut()
  }

  /** Concurrent requests all report the expired token; the user is asked only once. */
  async #renewSignIn(expiry: Expiry): Promise<void> {
    const { $qxSitesManager: sites } = this.qx
    const site = sites.getCurrentSite()
    const siteId = site?.getId()
    if (!site || !siteId || (expiry.siteid && expiry.siteid !== siteId)) return
    if (this.#renewing.has(siteId)) return
    this.#renewing.add(siteId)
    const token = site.getToken()
    try {
      await this.qx.$qxApp.ready()
      const check = await this.#checkSite(site).catch((error: unknown) => {
        if (sites.isCurrentSite(siteId)) this.#onSiteUnreachable(site, error)
      })
      const isSuperseded = !sites.isCurrentSite(siteId) || site.getToken() !== token
      if (check && !isSuperseded) await this.#askForSignIn(site, check, expiry)
    } finally {
      this.#renewing.delete(siteId)
    }
  }

  /**
   * Checks how people sign in to the site. A silent site can take minutes, so a user who opens a logged-out
   * account sees a loading overlay, and can cancel. The result is then undefined.
   */
  async #checkSite(site: Site): Promise<SiteCheck | undefined> {
    const { $qxEvents: events, $qxLoginHelper: login, $qxNavigation: navigation } = this.qx
    const checking = this.qx.$qxSitesManager.checkSite(site.getURL())
    const isAsked = navigation.current?.name === 'qx_login.reconnect' || login.hasOpenWork()
    if (!site.isLoggedOut() || isAsked) return checking
    const left = Promise.withResolvers<undefined>()
    const observer = events.on(qxCoreEventLogout, () => left.resolve(undefined))
    const scope = { onCancel: () => login.logoutToSites() }
    const loading = this.qx.$qxUtil.showModalLoadingWithTemplate(Connecting, { scope })
    return Promise.race([checking, left.promise]).finally(() => {
      observer.off()
      loading.dismiss()
    })
  }

  /** Offline, an account goes on working from the cache, unless it is logged out. */
  #onSiteUnreachable(site: Site, error: unknown) {
    if (!site.isLoggedOut() || this.qx.$qxLoginHelper.hasOpenWork()) return
    this.qx.$qxUtil.showErrorModalDefault(error, 'qx.core.networkerrormsg', true)
    void this.qx.$qxLoginHelper.logoutToSites()
  }

  async #askForSignIn(site: Site, check: SiteCheck, expiry: Expiry): Promise<void> {
    const { $qxLoginHelper: login, $qxNavigation: navigation, $qxUtil: util } = this.qx
    if (check.warning) util.showErrorModal(check.warning, true, warningTime)
    if (login.isSSOLoginNeeded(check.code)) return this.#offerBrowser(site, check, expiry)
    const infos = site.getInfo()
    const current = navigation.current?.name
    const { statename, stateparams } = expiry
    // The reconnect screen opens again only for a link, which names another screen to open after the sign-in.
    if (!infos?.username || (current === 'qx_login.reconnect' && !statename)) return
    const params = {
      siteurl: check.siteurl,
      username: infos.username,
      siteid: site.getId(),
      siteconfig: check.config,
      statename,
      stateparams,
    }
    // Keep the interrupted screen mounted below, with its unsaved input.
    const isInterrupted = !statename && !!current?.startsWith('site.')
    await navigation.go('qx_login.reconnect', params, { root: !isInterrupted })
  }

  async #offerBrowser(site: Site, check: SiteCheck, expiry: Expiry): Promise<void> {
    const { $qxApp: app, $qxLoginHelper: login } = this.qx
    if (app.isSSOAuthenticationOngoing() || this.isWaitingForBrowser) return
    const { siteurl, code, service, config } = check
    if (login.shouldShowSSOConfirm(code) || this.hasLeftBrowser) {
      const reason = site.isLoggedOut() ? 'loggedoutssodescription' : 'reconnectssodescription'
      const question = this.qx.$qxLang.instant(`qx.login.${reason}`)
      if (!(await this.#confirmBrowser(site, question))) return
    }
    this.isWaitingForBrowser = true
    this.hasLeftBrowser = false
    const { statename, stateparams } = expiry
    login.openBrowserForSSOLogin(siteurl, code, service, config?.launchurl, statename, stateparams)
  }

  /** Asks before a browser opens. Whoever declines leaves the account. */
  async #confirmBrowser(site: Site, question: string): Promise<boolean> {
    const { $qxLoginHelper: login, $qxSitesManager: sites } = this.qx
    const isAgreed = await promiseWorks(this.qx.$qxUtil.showConfirm(question))
    // The question also ends when the user changes to another account.
    if (sites.getCurrentSite() !== site) return false
    // Declining must not discard unsaved work; the next request asks again.
    if (!isAgreed && !login.hasOpenWork()) await login.logoutToSites()
    return isAgreed
  }

  /** The user has closed the browser, or come back from it. */
  endWait() {
    if (!this.isWaitingForBrowser) return
    this.isWaitingForBrowser = false
    this.hasLeftBrowser = !this.qx.$qxApp.isSSOAuthenticationOngoing()
    const site = this.#blocked
    this.#blocked = undefined
    if (site && this.qx.$qxSitesManager.getCurrentSite() === site) this.#retry(site)
  }

  /** Loads the screens again, as most users have done what the site has asked for. If not, it asks again. */
  #retry(site: Site) {
    const { $qxEvents: events, $qxLoginHelper: login } = this.qx
    for (const { failure } of sitePages) hideRepeatedErrors(this.qx, failure).stop()
    events.trigger(qxCoreEventSiteBack, site.getId())
    if (!login.hasOpenWork()) void login.goToSiteInitialPage()
  }

  async #openSitePage(siteId: string, page: (typeof sitePages)[number]): Promise<void> {
    const { $qxLang: language, $qxSitesManager: sites } = this.qx
    const site = sites.getCurrentSite()
    if (!site || !siteId || !sites.isCurrentSite(siteId)) return
    if (this.#isNoticeShown || this.isWaitingForBrowser) return
    this.#isNoticeShown = true
    const hiding = hideRepeatedErrors(this.qx, page.failure)
    try {
      const lines = [page.notice, 'qx.core.redirectingtosite'].map((key) => language.instant(key))
      const notice = lines.join('<br>')
      // Asks first if the user has closed the page: every failed call would open it again, with no way out.
      const isAsked = this.hasLeftBrowser
      if (isAsked && !(await this.#confirmBrowser(site, notice))) return
      site.invalidateWsCache().catch(ignore('invalidate the cache'))
      const url = site.getURL() + page.path
      await site.openInAppWithAutoLogin(url, undefined, isAsked ? undefined : notice)
      this.isWaitingForBrowser = true
      this.hasLeftBrowser = false
      this.#blocked = site
    } finally {
      this.#isNoticeShown = false
      hiding.stop()
    }
  }

  #showPolicy(siteId: string | undefined) {
    const { $qxLoginHelper: login, $qxNavigation: navigation, $qxSitesManager: sites } = this.qx
    const site = sites.getCurrentSite()
    if (!site || !sites.isCurrentSite(siteId)) return
    if (!site.wsAvailable('core_user_agree_site_policy')) {
      return this.qx.$qxEvents.trigger(qxCoreLoginPolicyOnSiteEvent, site.getId())
    }
    if (navigation.current?.name === 'qx_login.sitepolicy') return
    // Keep screens with unsaved work mounted, so that it can be sent after accepting.
    const root = !login.hasOpenWork()
    void navigation.go('qx_login.sitepolicy', { siteid: site.getId() }, { root })
  }
}
