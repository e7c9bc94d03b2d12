import type { Services } from '@/kernel/services'
import {
  qxCoreEventPasswordChangeForced,
  qxCoreEventSessionExpired,
  qxCoreEventSitePolicyNotAgreed,
  qxCoreEventUserNotFullySetup,
  type EventMap,
} from '@/core/events'
import type { Site } from '@/core/sites/site'
import type { SiteCheck } from '@/core/sites/manager'
import { promiseWorks } from '@/core/util/promises'

type Expiry = EventMap[typeof qxCoreEventSessionExpired]

/** Milliseconds for which a warning of a site check stays. */
export const warningTime = 4000

/** Does what a site wants of its user before it goes on working with the application. */
export class AccountEvents {
  /** A browser was opened for the user and is not known to be closed. */
  isWaitingForBrowser = false

  /** The accounts whose sign-in is being renewed. */
  readonly #renewing = new Set<string>()
  #isNoticeShown = false

  constructor(private readonly qx: Services) {}

  /** Whether an account's sign-in is being renewed at this moment. */
  get isRenewing(): boolean {
    return this.#renewing.size > 0
  }

  listen() {
    const { $qxEvents: events } = this.qx
    events.on(qxCoreEventSessionExpired, (expiry) => void this.#renewSignIn(expiry))
    events.on(
      qxCoreEventPasswordChangeForced,
      (siteId) =>
        void this.#openSitePage(
          siteId,
          '/login/change_password.php',
          'qx.core.forcepasswordchangenotice',
        ),
    )
    events.on(
      qxCoreEventUserNotFullySetup,
      (siteId) => void this.#openSitePage(siteId, '/user/edit.php', 'qx.core.usernotfullysetup'),
    )
    events.on(qxCoreEventSitePolicyNotAgreed, (siteId) => this.#showPolicy(siteId))
  }

  /** Many calls can find out at once that a token is no longer good; the user is asked once. */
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
      const check = await sites.checkSite(site.getURL()).catch((error: unknown) => {
        if (sites.isCurrentSite(siteId)) this.#giveUp(site, error)
      })
      const isOvertaken = !sites.isCurrentSite(siteId) || site.getToken() !== token
      if (check && !isOvertaken) await this.#askForSignIn(site, check, expiry)
    } finally {
      this.#renewing.delete(siteId)
    }
  }

  /** Without a connection an account works on with what the device holds, unless it was closed. */
  #giveUp(site: Site, error: unknown) {
    if (!site.isLoggedOut()) return
    this.qx.$qxUtil.showErrorModalDefault(error, 'qx.core.networkerrormsg', true)
    void this.qx.$qxLoginHelper.logoutToSites()
  }

  async #askForSignIn(site: Site, check: SiteCheck, expiry: Expiry): Promise<void> {
    const { $qxLoginHelper: login, $qxNavigation: navigation, $qxUtil: util } = this.qx
    if (check.warning) util.showErrorModal(check.warning, true, warningTime)
    if (login.isSSOLoginNeeded(check.code)) return this.#offerBrowser(site, check, expiry)
    const infos = site.getInfo()
    const current = navigation.current?.name
    if (!infos?.username || current === 'qx_login.reconnect') return
    const { statename, stateparams } = expiry
    const params = {
      siteurl: check.siteurl,
      username: infos.username,
      siteid: site.getId(),
      siteconfig: check.config,
      statename,
      stateparams,
    }
    // What the user was doing stays below, with everything they typed.
    const isInterrupted = !statename && !!current?.startsWith('site.')
    await navigation.go('qx_login.reconnect', params, { root: !isInterrupted })
  }

  async #offerBrowser(site: Site, check: SiteCheck, expiry: Expiry): Promise<void> {
    const { $qxApp: app, $qxLang: language, $qxLoginHelper: login, $qxUtil: util } = this.qx
    if (app.isSSOAuthenticationOngoing() || this.isWaitingForBrowser) return
    const { siteurl, code, service, config } = check
    if (login.shouldShowSSOConfirm(code)) {
      const question = site.isLoggedOut() ? 'loggedoutssodescription' : 'reconnectssodescription'
      const isAgreed = await promiseWorks(
        util.showConfirm(language.instant(`qx.login.${question}`)),
      )
      // Nobody loses what they are writing by saying no; the next call asks again.
      if (!isAgreed) return login.hasOpenWork() ? undefined : login.logoutToSites()
    }
    this.isWaitingForBrowser = true
    const { statename, stateparams } = expiry
    login.openBrowserForSSOLogin(siteurl, code, service, config?.launchurl, statename, stateparams)
  }

  async #openSitePage(siteId: string, path: string, notice: string): Promise<void> {
    const { $qxLang: language, $qxSitesManager: sites } = this.qx
    const site = sites.getCurrentSite()
    if (!site || !siteId || !sites.isCurrentSite(siteId)) return
    if (this.#isNoticeShown || this.isWaitingForBrowser) return
    this.#isNoticeShown = true
    try {
      site.invalidateWsCache().catch(() => {})
      const message = [notice, 'qx.core.redirectingtosite'].map((key) => language.instant(key))
      await site.openInAppWithAutoLogin(site.getURL() + path, undefined, message.join('<br>'))
      this.isWaitingForBrowser = true
    } finally {
      this.#isNoticeShown = false
    }
  }

  #showPolicy(siteId: string | undefined) {
    const { $qxLoginHelper: login, $qxNavigation: navigation, $qxSitesManager: sites } = this.qx
    const site = sites.getCurrentSite()
    if (!site || !sites.isCurrentSite(siteId)) return
    if (!site.wsAvailable('core_user_agree_site_policy')) return
    if (navigation.current?.name === 'qx_login.sitepolicy') return
    // Open work stays below, to be sent once the user has agreed.
    const root = !login.hasOpenWork()
    void navigation.go('qx_login.sitepolicy', { siteid: site.getId() }, { root })
  }
}
