import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { GoOptions } from '@/kernel/navigation/navigation'
import type { Params } from '@/kernel/navigation/states'
import { isSwitchedOn } from '@/core/configuration'
import { qxCoreNoSiteId } from '@/core/constants'
import { qxCoreEventSessionExpired, qxCoreEventSessionRenewed } from '@/core/events'
import { concatenatePaths } from '@/core/files/paths'
import type { TokenAnswer } from '@/core/sites/accounts/manager'
import { readNewUser } from '@/core/sites/sign-in/token-endpoint'
import type { Site } from '@/core/sites/site'
import type { IdentityProvider, PublicConfig } from '@/core/sites/types'
import { userConfirms } from '@/core/util-service/confirm'
import { wordsFor } from '@/core/util/failures'
import { promiseWorks, within } from '@/core/util/promises'
import { extractUrlParams, isSameSite } from '@/core/util/urls'
import {
  checkAnswer,
  launchAddress,
  makePassport,
  type BrowserLogin,
  type LaunchData,
} from './browser-login'
import { qxUserProfileState } from '../user/constants'
import { chooseInitialPage } from './initial-page'
import type { SignupProfileField } from './wire'

/** A site's SSO login types: in the system browser, or in the in-app browser. */
export const qxLoginSSOCode = 2
export const qxLoginSSOInAppCode = 3

/** Milliseconds to wait for the site home check before choosing another initial page. */
const siteHomeTimeout = 3000

/** The setting that stores a pending SSO login. */
export const qxLoginLaunchData = 'qxLoginLaunchData'

export interface SignupCategory {
  id: number
  name: string
  fields: SignupProfileField[]
}

/** Login logic shared by the sign-in screens, links and notifications. */
export class LoginHelper {
  constructor(private readonly qx: Services) {}

  /** Stores a new SSO login as pending and returns its launch URL. */
  prepareForSSOLogin(
    siteUrl: string,
    service?: string,
    launchUrl?: string,
    stateName = '',
    stateParams: Params = {},
  ): string {
    const { customurlscheme: scheme, wsextservice } = this.qx.qxCoreConfigConstants
    const passport = makePassport()
    const launch: LaunchData = {
      siteurl: siteUrl,
      passport,
      statename: stateName,
      stateparams: stateParams,
    }
    this.qx.$qxConfig.set(qxLoginLaunchData, launch).catch(ignore('store the pending SSO login'))
    return launchAddress(launchUrl || `${siteUrl}/local/mobile/launch.php`, {
      service: service || wsextservice,
      passport,
      scheme,
    })
  }

  openBrowserForSSOLogin(
    siteUrl: string,
    typeOfLogin: number,
    service?: string,
    launchUrl?: string,
    stateName?: string,
    stateParams?: Params,
  ) {
    const url = this.prepareForSSOLogin(siteUrl, service, launchUrl, stateName, stateParams)
    if (this.isSSOEmbeddedBrowser(typeOfLogin)) this.#openEmbeddedBrowser(url)
    else this.#openBrowserAndClose(url)
  }

  async confirmAndOpenBrowserForSSOLogin(
    siteUrl: string,
    typeOfLogin: number,
    service?: string,
    launchUrl?: string,
  ): Promise<void> {
    if (this.shouldShowSSOConfirm(typeOfLogin)) {
      if (!(await userConfirms(this.qx, 'qx.login.logininsiterequired'))) return
    }
    this.openBrowserForSSOLogin(siteUrl, typeOfLogin, service, launchUrl)
  }

  /** Opens an identity provider's login in a browser. Returns false when the provider's URL has no id. */
  openBrowserForOAuthLogin(
    siteUrl: string,
    provider: IdentityProvider | undefined,
    launchUrl?: string,
    stateName?: string,
    stateParams?: Params,
  ): boolean {
    const { id } = extractUrlParams(provider?.url ?? '')
    if (!id) return false
    const launchPage = launchUrl || `${siteUrl}/admin/tool/mobile/launch.php`
    const service = this.qx.$qxSitesManager.determineService(siteUrl)
    const launch = this.prepareForSSOLogin(siteUrl, service, launchPage, stateName, stateParams)
    const url = `${launch}&oauthsso=${id}`
    if (this.#needsEmbeddedBrowser()) this.#openEmbeddedBrowser(url)
    else this.#openBrowserAndClose(url)
    return true
  }

  isSSOLoginNeeded(code: number | string): boolean {
    return Number(code) === qxLoginSSOCode || Number(code) === qxLoginSSOInAppCode
  }

  isSSOEmbeddedBrowser(code: number | string): boolean {
    return this.#needsEmbeddedBrowser() || Number(code) === qxLoginSSOInAppCode
  }

  shouldShowSSOConfirm(code: number | string): boolean {
    const { skipssoconfirmation } = this.qx.qxCoreConfigConstants
    return !this.isSSOEmbeddedBrowser(code) && !isSwitchedOn(skipssoconfirmation)
  }

  /** Validates the SSO callback against the pending login, which can be used only once. */
  async validateBrowserSSOLogin(answer: string): Promise<BrowserLogin> {
    const launch = await this.qx.$qxConfig.get<LaunchData>(qxLoginLaunchData)
    this.qx.$qxConfig.delete(qxLoginLaunchData).catch(ignore('delete the pending SSO login'))
    const login = checkAnswer(answer, launch)
    return login ?? this.qx.$qxLang.translateAndReject('qx.core.unexpectederror')
  }

  /**
   * Applies the token of an SSO login: renews the current account's token, or else adds an account.
   * Resolves to its site id; switching to it is up to the caller.
   */
  async handleSSOLoginAuthentication(
    siteUrl: string,
    token: string,
    privateToken?: string,
  ): Promise<string> {
    const { $qxSitesManager: sites } = this.qx
    const current = sites.getCurrentSite()
    if (!current) return sites.newSite(siteUrl, token, privateToken)
    if (!isSameSite(siteUrl, current.getURL())) {
      return sites.storeNewSite(siteUrl, token, privateToken)
    }
    return this.acceptToken(current, { siteurl: siteUrl, token, privatetoken: privateToken })
  }

  /**
   * Renews an account's token. If the token is another user's, such as the next one on a shared computer,
   * adds their account instead. Resolves to the site id of the token's account.
   */
  async acceptToken(account: Site, answer: TokenAnswer): Promise<string> {
    if (await this.#renewToken(account, answer)) return account.getId()
    // Another user must neither see nor discard the unsaved work.
    if (this.hasOpenWork()) return this.qx.$qxLang.translateAndReject('qx.login.errorupdatesite')
    return this.qx.$qxSitesManager.storeNewSite(answer.siteurl, answer.token, answer.privatetoken)
  }

  /** Renews an account's token. Resolves to false if it is another user's, or the account is gone. */
  async #renewToken(
    account: Site,
    { siteurl, token, privatetoken }: TokenAnswer,
  ): Promise<boolean> {
    const { $qxEvents: events, $qxSitesFactory: factory, $qxSitesManager: sites } = this.qx
    const infos = await readNewUser(this.qx, factory.makeSite(undefined, siteurl, token))
    const isSameUser = infos.userid === account.getUserId()
    if (!isSameUser && infos.username !== account.getInfo()?.username) return false
    const siteId = account.getId()
    const storing = sites.updateSiteTokenBySiteId(siteId, token, privatetoken, siteurl)
    // A full disk does not store the token, but the account uses it until the application ends.
    const isKnown = await storing.then(
      () => true,
      (failure) => failure instanceof DOMException,
    )
    if (!isKnown) return false
    const updating = sites.updateSiteInfo(siteId).catch(ignore('update the site info'))
    if (!isSameUser) {
      // The site has deleted the user and created them again, so what is cached belongs to the old one.
      await Promise.all([updating, account.invalidateWsCache().catch(ignore('clear the cache'))])
      if (sites.isCurrentSite(siteId)) await this.goToSiteInitialPage()
    }
    events.trigger(qxCoreEventSessionRenewed, siteId)
    return true
  }

  /** The identity providers whose URL is the site's own OAuth 2 endpoint. */
  getValidIdentityProviders(config: PublicConfig | undefined): IdentityProvider[] {
    const { wwwroot = '', httpswwwroot = '' } = config ?? {}
    const roots = [wwwroot, httpswwwroot].map((root) => concatenatePaths(root, 'auth/oauth2/'))
    return (config?.identityproviders ?? []).filter(({ url }) =>
      roots.some((root) => url?.includes(root)),
    )
  }

  /** Opens the current site's initial page, clearing the history. */
  async goToSiteInitialPage(): Promise<boolean> {
    const state = await this.#findInitialPage()
    const params = state === qxUserProfileState ? { userid: this.qx.$qxSite.getUserId() } : {}
    return this.qx.$qxNavigation.go(state, params, { root: true })
  }

  /**
   * Opens a state of the current site, clearing the history. The initial page stands in when none is
   * named or the state is unknown, such as that of a removed remote add-on.
   */
  openState(state: string, params: Params = {}, options: GoOptions = {}): Promise<boolean> {
    if (!this.qx.$qxNavigation.states.get(state)?.screen) return this.goToSiteInitialPage()
    return this.qx.$qxNavigation.go(state, params, { root: true, ...options })
  }

  /**
   * Loads a stored account and opens a state in it, after a new login if the account needs one.
   * Rejects when the account cannot be loaded.
   */
  async openInAccount(siteId: string, state: string, params?: Params): Promise<void> {
    if (siteId !== qxCoreNoSiteId) {
      await this.qx.$qxSitesManager.loadSite(siteId)
      if (this.isSiteLoggedOut(state, params)) return
    }
    await this.openState(state, params)
  }

  async goToAddSite(options: GoOptions = {}): Promise<boolean> {
    const { siteurl } = this.qx.qxCoreConfigConstants
    return siteurl
      ? this.qx.$qxNavigation.go('qx_login.credentials', { siteurl }, options)
      : this.qx.$qxNavigation.go('qx_login.site', {}, options)
  }

  isFixedUrlSet(): boolean {
    return !!this.qx.qxCoreConfigConstants.siteurl
  }

  /**
   * Whether the current site is logged out. If so, starts a login that returns to the given state.
   */
  isSiteLoggedOut(stateName?: string, stateParams?: Params): boolean {
    const site = this.qx.$qxSitesManager.getCurrentSite()
    if (!site?.isLoggedOut()) return false
    this.qx.$qxEvents.trigger(qxCoreEventSessionExpired, {
      siteid: site.getId(),
      statename: stateName,
      stateparams: stateParams,
    })
    return true
  }

  /** Whether any open screen has a leave guard, and so may have unsaved work. */
  hasOpenWork(): boolean {
    return this.qx.$qxNavigation.visits.some(({ isHeld }) => isHeld)
  }

  /**
   * Logs out a user who declines to reconnect or to accept the policy; asks first if work is
   * unsaved.
   */
  async cancel(): Promise<void> {
    const isAgreed = !this.hasOpenWork() || userConfirms(this.qx, 'qx.core.confirmcanceledit')
    if (await isAgreed) await this.logoutToSites()
  }

  /** Signs the current site out and shows the accounts. */
  async logoutToSites(): Promise<void> {
    // The site stops being current even when storing that fails.
    await this.qx.$qxSitesManager.logout().catch(ignore('store the logout'))
    await this.qx.$qxNavigation.go('qx_login.sites', {}, { root: true, force: true })
  }

  /**
   * After a new login, opens the requested state or returns to the interrupted screen, which is
   * still mounted.
   */
  async returnToSite(stateName?: string, stateParams?: Params): Promise<boolean> {
    const { $qxNavigation: navigation } = this.qx
    const { current } = navigation
    if (stateName) return this.openState(stateName, stateParams, { force: true })
    if (current?.name.startsWith('site.')) return true
    const [below] = current ? navigation.behind(current) : []
    if (below?.name.startsWith('site.')) return navigation.back(1, { force: true })
    return this.goToSiteInitialPage()
  }

  async acceptSitePolicy(siteId?: string): Promise<void> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const { status, warnings } = await site.write('core_user_agree_site_policy')
    const { warningcode, message } = warnings?.[0] ?? {}
    // "alreadyagreed" is a success: an earlier answer was lost, or the user has agreed on another device.
    if (!status && warningcode !== 'alreadyagreed') return Promise.reject(message)
  }

  isEmailSignupDisabled(config: PublicConfig | undefined): boolean {
    return !!config?.tool_mobile_disabledfeatures?.split(',').includes('$qxLoginEmailSignup')
  }

  /** The fields that the sign-up shows, by the id of their category. */
  formatProfileFieldsForSignup(fields: SignupProfileField[] = []): Record<number, SignupCategory> {
    const categories: Record<number, SignupCategory> = {}
    for (const field of fields.filter(({ signup }) => signup)) {
      const { categoryid: id, categoryname: name } = field
      categories[id] ??= { id, name, fields: [] }
      categories[id].fields.push(field)
    }
    return categories
  }

  /** A form field's validation messages by error type; types without a key are left out. */
  getErrorMessages(
    required?: string,
    email?: string,
    pattern?: string,
    url?: string,
    minlength?: string,
    maxlength?: string,
    min?: string,
    max?: string,
  ): Record<string, string> {
    const keys = { required, email, pattern, url, minlength, maxlength, min, max }
    return Object.fromEntries(
      Object.entries(keys).flatMap(([kind, key]) =>
        key ? [[kind, this.qx.$qxLang.instant(key)]] : [],
      ),
    )
  }

  /** Shows why the token request failed, or opens the page for a forced password change. */
  treatUserTokenError(siteUrl: string, error: unknown) {
    const refusal = error as { error?: string; errorcode?: string } | undefined
    if (wordsFor(error)) this.qx.$qxUtil.showErrorModal(error)
    else if (refusal?.errorcode === 'forcepasswordchangenotice') {
      void this.openChangePassword(siteUrl, refusal.error ?? '')
    } else this.qx.$qxUtil.showErrorModalDefault(refusal?.error ?? error, 'qx.core.unexpectederror')
  }

  async openChangePassword(siteUrl: string, message: string): Promise<void> {
    await this.qx.$qxUtil.showModal('qx.core.notice', message, 3000)
    const url = `${siteUrl}/login/change_password.php`
    this.qx.$qxUtil.openInApp(url, { clearsessioncache: 'yes' })
  }

  async #findInitialPage(): Promise<string> {
    const dashboard = this.qx.$qxAddonManager.get('$qxaMyOverview')
    const siteHome = this.qx.$qxAddonManager.get('$qxaFrontpage')
    return chooseInitialPage({
      prefersSiteHome: this.qx.$qxSite.getInfo()?.userhomepage === 0,
      hasDashboard: !!(await dashboard?.isSideMenuAvailable()),
      hasCourseList: !this.qx.$qxCourses.isMyCoursesDisabledInSite(),
      hasSiteHome: async () => {
        if (!siteHome || siteHome.isDisabledInSite()) return false
        return !!(await within(siteHomeTimeout, promiseWorks(siteHome.isFrontpageAvailable())))
      },
    })
  }

  /** On Linux the system browser cannot redirect back to the desktop application. */
  #needsEmbeddedBrowser(): boolean {
    return this.qx.$qxApp.isDesktop() && this.qx.$qxEmulatorHelper.isLinux()
  }

  /** Clears the browser's session first, so that the site does not sign in the last user again. */
  #openEmbeddedBrowser(url: string) {
    this.qx.$qxUtil.openInApp(url, {
      clearsessioncache: 'yes',
      closebuttoncaption: this.qx.$qxLang.instant('qx.login.cancel'),
    })
  }

  /** On a phone the application exits, and the SSO callback launches it again. */
  #openBrowserAndClose(url: string) {
    this.qx.$qxUtil.openInBrowser(url)
    ;(navigator as { app?: { exitApp?(): void } }).app?.exitApp?.()
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxLoginHelper: LoginHelper
  }
}
