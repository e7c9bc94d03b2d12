import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreDontShowError } from '@/core/constants'
import type { DBHandle } from '@/core/database'
import {
  qxCoreEventAccountEnded,
  qxCoreEventLoggedOutElsewhere,
  qxCoreEventLogin,
  qxCoreEventLogout,
  qxCoreEventSessionExpired,
  qxCoreEventSessionRenewed,
  qxCoreEventSiteAdded,
  qxCoreEventSiteChangedElsewhere,
  qxCoreEventSiteDeleted,
  qxCoreEventSiteUpdated,
} from '@/core/events'
import { InFlight } from '@/core/util/in-flight'
import { allPromises, promiseWorks, settleAll, within } from '@/core/util/promises'
import { isAbsoluteURL, isSameSite, isValidURL, isWithinSite } from '@/core/util/urls'
import { isValidKelvraVersion } from '../sign-in/releases'
import { resolveView } from '../fresh-view'
import type { Site } from '../site'
import { checkSite, type Protocol, type SiteCheck } from '../sign-in/site-check'
import { StoredSites, findOwners, type SiteRecord } from './stored-sites'
import { probeSite, readNewUser, requestToken, type TokenAnswer } from '../sign-in/token-endpoint'
import type { PublicConfig, SiteConfig, SiteInfo } from '../types'

export type { SiteCheck, TokenAnswer }

export const qxCoreCurrentSiteStore = 'current_site'

/** The store holds one record at most, under this id. */
const currentSiteKey = 1

/** A sessionStorage key: the id of the account that this window has open; empty for none. */
const ownSiteKey = 'qxCurrentSite'

/** Milliseconds that `loadSite` waits for the check of the site's mobile plug-in. */
const pluginCheckTimeout = 1000

interface CurrentSiteRecord {
  id: typeof currentSiteKey
  siteid: string
}

/** What lists show of a stored account. */
export interface SiteSummary {
  id: string
  siteurl: string
  fullname: string
  sitename: string
  avatar: string
}

/** Which accounts the user has added and which of them is signed in. */
export class SitesManager {
  readonly #stored: StoredSites
  /** One `Site` per account, replaced when the account is added again. */
  readonly #sites = new Map<string, Promise<Site>>()
  /** The web service of each address that was checked in this run. */
  readonly #services = new Map<string, string>()
  /** The accounts whose site information was read in this run. */
  readonly #refreshed = new Set<string>()
  readonly #refreshing = new InFlight<Promise<void>>()
  #current: Site | undefined
  #isRestored = false

  constructor(private readonly qx: Services) {
    this.#stored = new StoredSites(qx)
  }

  /** Finds the site at an address that somebody typed; fails with a text. */
  checkSite(typed: string, protocol: Protocol = 'https://'): Promise<SiteCheck> {
    return checkSite(this.qx, typed, protocol, (siteUrl, service) =>
      this.#services.set(siteUrl, service),
    )
  }

  siteExists(siteUrl: string): Promise<void> {
    return probeSite(this.qx, siteUrl)
  }

  /** Fails with a text or with a record of `error` and `errorcode`. */
  getUserToken(
    siteUrl: string,
    username: string,
    password: string,
    service = this.determineService(siteUrl),
  ): Promise<TokenAnswer> {
    return requestToken(this.qx, siteUrl, { username, password, service })
  }

  /** The web service for an address, as its site check found it under either protocol. */
  determineService(siteUrl: string): string {
    return (
      this.#services.get(siteUrl.replace('https://', 'http://')) ??
      this.#services.get(siteUrl.replace('http://', 'https://')) ??
      this.qx.qxCoreConfigConstants.wsservice
    )
  }

  /**
   * Adds the account that a token belongs to and signs it in; resolves with its site id. If the user has
   * opened another account before the site answers, or `isAwaited` says no, the new one is only stored.
   */
  async newSite(
    siteUrl: string,
    token: string,
    privateToken = '',
    isAwaited = () => true,
  ): Promise<string> {
    const former = this.#current
    const site = await this.#store(siteUrl, token, privateToken)
    const siteId = site.getId()
    if (this.#current !== former || !isAwaited()) {
      this.qx.$qxEvents.trigger(qxCoreEventSiteAdded, siteId)
      return siteId
    }
    await this.#rememberCurrent(siteId)
    this.#setCurrent(site)
    this.qx.$qxEvents.trigger(qxCoreEventSiteAdded, siteId)
    this.qx.$qxEvents.trigger(qxCoreEventLogin)
    return siteId
  }

  /** Adds the account that a token belongs to, while another one stays signed in. */
  async storeNewSite(siteUrl: string, token: string, privateToken = ''): Promise<string> {
    const site = await this.#store(siteUrl, token, privateToken)
    this.qx.$qxEvents.trigger(qxCoreEventSiteAdded, site.getId())
    return site.getId()
  }

  createSiteID(siteUrl: string, username: string): string {
    return md5(siteUrl + username)
  }

  addSite(
    id: string,
    siteurl: string,
    token: string,
    infos: SiteInfo,
    privatetoken = '',
    config?: SiteConfig,
  ): Promise<void> {
    return this.#stored.add({ id, siteurl, token, infos, privatetoken, config, loggedout: 0 })
  }

  /** Signs a stored account in. */
  async loadSite(siteId: string): Promise<void> {
    const site = await this.#open(siteId)
    // A slow site must not delay access to the offline data.
    await within(pluginCheckTimeout, this.#checkPlugin(site))
  }

  getCurrentSite(): Site | undefined {
    return this.#current
  }

  /**
   * Waits for what the current user has asked for. If that user has left meanwhile, rejects without a
   * message, so that nothing of it opens for the next one.
   */
  async forCurrentUser<T>(work: PromiseLike<T>): Promise<T> {
    const site = this.#current
    const [outcome] = await Promise.allSettled([work])
    if (site !== this.#current) return Promise.reject(qxCoreDontShowError)
    return outcome.status === 'fulfilled' ? outcome.value : Promise.reject(outcome.reason)
  }

  /** Removes an account with everything that the device keeps of it. */
  async deleteSite(siteId: string): Promise<void> {
    // Without an id `getSite` would give the current site.
    if (!siteId) return Promise.reject()
    const site = await this.getSite(siteId)
    const isCurrent = site === this.#current
    if (isCurrent) await this.#leave(site).catch(ignore('clear the current site'))
    try {
      await this.#remove(site)
    } finally {
      // Only after the removal, which would be cut short if a listener reloads the page.
      if (isCurrent) this.qx.$qxEvents.trigger(qxCoreEventLogout, siteId)
    }
    this.qx.$qxEvents.trigger(qxCoreEventAccountEnded, site)
    this.qx.$qxEvents.trigger(qxCoreEventSiteDeleted, site)
  }

  /** Resolves when an account is stored, else fails. */
  async hasSites(): Promise<void> {
    if (!(await this.getSitesIds()).length) return Promise.reject()
  }

  /** Resolves when no account is stored, else fails. */
  async hasNoSites(): Promise<void> {
    if ((await this.getSitesIds()).length) return Promise.reject()
  }

  /** The current site when no id is given; fails when there is none. Also takes the id of a fresh view. */
  async getSite(siteId?: string): Promise<Site> {
    if (!siteId || siteId === this.#current?.getId()) return this.#current ?? Promise.reject()
    const known = this.#sites.get(siteId)
    if (known) return known
    const view = await resolveView(siteId, (accountId) => this.getSite(accountId))
    if (view) return view
    const site = this.#stored.read(siteId)
    this.#sites.set(siteId, site)
    site.catch(() => this.#sites.delete(siteId))
    return site
  }

  isCurrentSite(site?: Site | string): boolean {
    if (!site || !this.#current) return !!this.#current
    return this.#current.getId() === (typeof site === 'string' ? site : site.getId())
  }

  async getSiteDb(siteId?: string): Promise<DBHandle> {
    return (await this.getSite(siteId)).getDb()
  }

  async getSiteHomeId(siteId?: string): Promise<number> {
    return (await this.getSite(siteId)).getSiteHomeId()
  }

  /** Summaries of the stored accounts, all or those named. */
  async getSites(siteIds?: string[]): Promise<SiteSummary[]> {
    const records = await this.#stored.all()
    return records
      .filter(({ id }) => !siteIds || siteIds.includes(id))
      .map(({ id, siteurl, infos }) => ({
        id,
        siteurl,
        fullname: infos.fullname,
        sitename: infos.sitename,
        avatar: infos.userpictureurl,
      }))
  }

  getSitesIds(): Promise<string[]> {
    return this.#stored.ids()
  }

  /**
   * The ids of the accounts whose users need not sign in again. For the others nothing is shown or fetched.
   */
  getSignedInIds(): Promise<string[]> {
    return this.#stored.signedInIds()
  }

  async login(siteId: string): Promise<void> {
    try {
      await this.#rememberCurrent(siteId)
    } finally {
      // Also if storing fails, as on a full disk: in this window the account is current all the same.
      this.qx.$qxEvents.trigger(qxCoreEventLogin)
    }
  }

  async logout(): Promise<void> {
    const site = this.#current
    if (!site) return
    try {
      await this.#leave(site)
    } finally {
      if (site.isLoggedOut()) this.qx.$qxEvents.trigger(qxCoreEventAccountEnded, site)
      // Last, because a listener may reload the page.
      this.qx.$qxEvents.trigger(qxCoreEventLogout, site.getId())
    }
  }

  /** Signs in the site that was current when the application closed, once per run. */
  async restoreSession(): Promise<void> {
    if (this.#isRestored) return Promise.reject()
    this.#isRestored = true
    const site = await this.#open(await this.getStoredCurrentSiteId())
    // The first screen does not wait for the site.
    void this.#checkPlugin(site)
  }

  async setSiteLoggedOut(siteId: string, loggedOut: boolean): Promise<void> {
    const site = await this.getSite(siteId)
    site.setLoggedOut(loggedOut)
    await this.#save(site, { loggedout: loggedOut ? 1 : 0 })
  }

  /** Brings an account up to date after another window has changed its record, or has removed it. */
  async followOtherWindow(siteId: string): Promise<void> {
    const site = await this.#sites.get(siteId)?.catch(ignore('load the account'))
    if (!site) return
    const token = site.getToken()
    const wasLoggedOut = site.isLoggedOut()
    // At a new sign-in, some sites give the same token again, so a changed token is not the only sign.
    const hasSignedIn = () => site.getToken() !== token || (wasLoggedOut && !site.isLoggedOut())
    const stored = await this.#stored.find(siteId)
    // The user has signed in again in this window while the record was read, so the record is older.
    if (hasSignedIn()) return
    if (stored) {
      site.setURL(stored.siteurl)
      site.setToken(stored.token, stored.privatetoken)
      site.setInfo(stored.infos)
      site.setConfig(stored.config)
    } else {
      this.#sites.delete(siteId)
      // An open handle would create the deleted database again.
      site.getDb().close()
    }
    site.setLoggedOut(!stored || !!stored.loggedout)
    const { $qxEvents: events } = this.qx
    if (hasSignedIn()) {
      events.trigger(qxCoreEventSiteUpdated, siteId)
      events.trigger(qxCoreEventSessionRenewed, siteId)
    }
    const isEnded = site.isLoggedOut() && !wasLoggedOut && site === this.#current
    if (isEnded) events.trigger(qxCoreEventLoggedOutElsewhere, site)
  }

  async setSiteConfig(siteId: string, config: SiteConfig): Promise<void> {
    const site = await this.getSite(siteId)
    site.setConfig(config)
    await this.#save(site, { config })
  }

  updateSiteToken(
    siteUrl: string,
    username: string,
    token: string,
    privateToken?: string,
  ): Promise<void> {
    return this.updateSiteTokenBySiteId(this.createSiteID(siteUrl, username), token, privateToken)
  }

  /** `siteUrl` is the address that gave the token, when the site may have moved. */
  async updateSiteTokenBySiteId(
    siteId: string,
    token: string,
    privateToken = '',
    siteUrl?: string,
  ): Promise<void> {
    const site = await this.getSite(siteId)
    if (siteUrl) site.setURL(siteUrl)
    site.setToken(token, privateToken)
    site.setLoggedOut(false)
    const siteurl = site.getURL()
    await this.#save(site, { siteurl, token, privatetoken: privateToken, loggedout: 0 })
  }

  /** Reads site information and configuration again. */
  async updateSiteInfo(siteId: string): Promise<void> {
    const site = await this.getSite(siteId)
    const infos = await site.fetchSiteInfo()
    site.setInfo(infos)
    this.#refreshed.add(siteId)
    await this.#followToHttps(site, infos.siteurl)
    await readConfig(site).then(
      (config) => site.setConfig(config),
      ignore('refresh the site configuration'),
    )
    try {
      await this.#save(site, { siteurl: site.getURL(), infos, config: site.getStoredConfig() })
    } finally {
      this.qx.$qxEvents.trigger(qxCoreEventSiteUpdated, siteId)
    }
  }

  /**
   * Reads the site information if that was not done in this run. Call it before waiting work is sent, because an
   * upgrade of the site may have renamed functions. The work of the open account does not wait for the answer: if
   * it fails by an old name, it is sent again after `qxCoreEventSiteUpdated`.
   */
  async refreshOnce(siteId: string): Promise<void> {
    if (this.#refreshed.has(siteId)) return
    const refresh = this.#refreshing.join(siteId, () =>
      this.updateSiteInfo(siteId).catch(ignore('refresh the site information')),
    )
    if (!this.isCurrentSite(siteId)) await (await this.getSite(siteId)).unlessSilent(refresh)
  }

  /**
   * Adopts the https address of a site that has moved there. With the old one, each call would first send its
   * token without encryption.
   */
  async #followToHttps(site: Site, address: string): Promise<void> {
    const hasMoved = site.getURL().startsWith('http:') && address.startsWith('https:')
    if (!hasMoved || !isSameSite(address, site.getURL())) return
    // The device may not trust the certificate, and then reaches the site only by http.
    if (await promiseWorks(this.siteExists(address))) site.setURL(address)
  }

  updateSiteInfoByUrl(siteUrl: string, username: string): Promise<void> {
    return this.updateSiteInfo(this.createSiteID(siteUrl, username))
  }

  /**
   * The accounts that an address can belong to. Name its site in `siteUrl` if that is known: else an address at
   * `school.example/b` also belongs to accounts of `school.example`.
   */
  async getSiteIdsFromUrl(
    url: string,
    prioritiseCurrent = false,
    username?: string,
    siteUrl?: string,
  ): Promise<string[]> {
    const current = this.#current
    const currentId = current?.getId()
    const [address, isOn] = siteUrl ? [siteUrl, isSameSite] : [url, isWithinSite]
    const isOwn = current && isOn(address, current.getURL()) && isUser(current, username)
    if (prioritiseCurrent && currentId && isOwn) return [currentId]
    if (!isValidURL(url)) return currentId && !isAbsoluteURL(url) ? [currentId] : []
    const records = await this.#stored.all().catch(ignore('list the accounts'))
    return findOwners(records ?? [], address, username, isOn)
  }

  /** The account that this window has open or, in a new window, that was opened last in any. */
  async getStoredCurrentSiteId(): Promise<string> {
    const own = sessionStorage.getItem(ownSiteKey)
    if (own !== null) return own || Promise.reject()
    const { $qxApp: app } = this.qx
    const record = await app.getDB().get<CurrentSiteRecord>(qxCoreCurrentSiteStore, currentSiteKey)
    return record.siteid
  }

  getSitePublicConfig(siteUrl: string): Promise<PublicConfig> {
    return this.qx.$qxSitesFactory.makeSite(undefined, siteUrl).getPublicConfig()
  }

  async isFeatureDisabled(name: string, siteId?: string): Promise<boolean> {
    return (await this.getSite(siteId)).isFeatureDisabled(name)
  }

  /** The demonstration account of a name that people can type in place of an address. */
  getDemoSiteData(name: string): { url: string; username: string; password: string } | undefined {
    const { demo_sites: sites = {} } = this.qx.qxCoreConfigConstants
    return Object.hasOwn(sites, name) ? sites[name] : undefined
  }

  async #store(siteUrl: string, token: string, privateToken: string): Promise<Site> {
    const site = this.qx.$qxSitesFactory.makeSite(
      undefined,
      siteUrl,
      token,
      undefined,
      privateToken,
    )
    const infos = await readNewUser(this.qx, site)
    if (!isValidKelvraVersion(infos)) {
      return this.qx.$qxLang.translateAndReject('qx.login.invalidkelvraversion')
    }
    // A site that reports another site's URL must not take over that site's account.
    const address = isSameSite(infos.siteurl, siteUrl) ? infos.siteurl : siteUrl
    const siteId = this.createSiteID(address, infos.username)
    site.setId(siteId)
    site.setInfo(infos)
    this.#refreshed.add(siteId)
    const config = await readConfig(site)
    site.setConfig(config)
    // Running work still holds the account's former `Site`, and must neither keep using the expired
    // token nor store it again.
    const former = await this.#sites.get(siteId)?.catch(ignore('load the former account'))
    former?.setURL(siteUrl)
    former?.setToken(token, privateToken)
    former?.setLoggedOut(false)
    await this.addSite(siteId, siteUrl, token, infos, privateToken, config)
    this.#sites.set(siteId, Promise.resolve(site))
    this.qx.$qxEvents.triggerElsewhere(qxCoreEventSiteChangedElsewhere, siteId)
    return site
  }

  /** Stores what has changed of an account, unless a newer sign-in has taken its place. */
  async #save(site: Site, changes: Partial<SiteRecord<string>>): Promise<void> {
    const siteId = site.getId()
    if ((await this.getSite(siteId)) !== site) return
    await this.#stored.update(siteId, changes)
    this.qx.$qxEvents.triggerElsewhere(qxCoreEventSiteChangedElsewhere, siteId)
  }

  async #open(siteId: string): Promise<Site> {
    const site = await this.getSite(siteId)
    this.#setCurrent(site)
    this.login(siteId).catch(ignore('store the current site'))
    return site
  }

  /**
   * Has the user sign in again if the site has got the mobile plug-in, which needs a new token. Otherwise
   * reads the site information again. Never rejects.
   */
  async #checkPlugin(site: Site): Promise<void> {
    if (site.isLoggedOut()) return
    const siteid = site.getId()
    await site.checkIfLocalMobileInstalledAndNotUsed().then(
      () => this.qx.$qxEvents.trigger(qxCoreEventSessionExpired, { siteid }),
      () => void this.updateSiteInfo(siteid).catch(ignore('refresh the site information')),
    )
  }

  /** Forgets that the site is the current one, also for the next start. Other windows keep theirs. */
  async #leave(site: Site): Promise<void> {
    this.#setCurrent(undefined)
    const siteId = site.getId()
    const mustSignInAgain = site.getStoredConfig('tool_mobile_forcelogout') === '1'
    await allPromises([
      mustSignInAgain && !site.isLoggedOut() && this.setSiteLoggedOut(siteId, true),
      // Another window may have opened another account since.
      this.qx.$qxApp
        .getDB()
        .modify<CurrentSiteRecord>(qxCoreCurrentSiteStore, currentSiteKey, (record) =>
          record?.siteid === siteId ? undefined : record,
        ),
    ])
  }

  async #remove(site: Site): Promise<void> {
    await site.deleteDB()
    this.#sites.delete(site.getId())
    const removed = this.#stored.remove(site.getId())
    // If the record cannot be removed, the files still are, and the failure is reported at the end.
    await settleAll([removed])
    this.qx.$qxEvents.triggerElsewhere(qxCoreEventSiteChangedElsewhere, site.getId())
    // Only now, since without the account no new download can begin.
    await this.qx.$qxFilepool.cancelDownloads(site.getId())
    await site.deleteFolder()
    await removed
  }

  #setCurrent(site: Site | undefined) {
    this.#current = site
    sessionStorage.setItem(ownSiteKey, site?.getId() ?? '')
  }

  /** For the next start, and for new windows. */
  async #rememberCurrent(siteId: string): Promise<void> {
    const record: CurrentSiteRecord = { id: currentSiteKey, siteid: siteId }
    await this.qx.$qxApp.getDB().insert(qxCoreCurrentSiteStore, record)
  }
}

async function readConfig(site: Site): Promise<SiteConfig | undefined> {
  return site.wsAvailable('tool_mobile_get_config') ? site.getConfig(undefined, true) : undefined
}

function isUser(site: Site, username: string | undefined): boolean {
  return !username || site.getInfo()?.username === username
}

declare module '@/kernel/services' {
  interface Services {
    $qxSitesManager: SitesManager
  }
}
