import { markRaw } from 'vue'
import type { Job } from '@/kernel/job'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { DBHandle } from '@/core/database'
import { ignoreMissing } from '@/core/files/errors'
import { promiseWorks, within } from '@/core/util/promises'
import { fixPluginfileURL, isWithinSite } from '@/core/util/urls'
import { isTrueOrOne } from '@/core/util/records'
import { AutoLogin, type InAppOptions } from './accounts/auto-login'
import { findCompatibleFunction } from './calls/function-names'
import { checkLocalMobile } from './sign-in/local-mobile'
import { isVersionAtLeast } from './sign-in/releases'
import { SiteRequests, type MissedAnswer } from './calls/requests'
import { silentAfter } from './calls/response-watch'
import type {
  CallParams,
  LocalMobileCheck,
  PreSets,
  PublicConfig,
  SiteConfig,
  SiteInfo,
  Subject,
  TransferProgress,
  UploadedFile,
  UploadOptions,
} from './types'
import { qxCoreWSPrefix, siteInfoFunction, type Answer } from './wire'

const configFunction = 'tool_mobile_get_config'

/** The id of the home course when the site does not report one. */
const defaultHomeCourseId = 1

export interface SiteFields {
  /** The account's id; absent until the site information has been fetched. */
  id?: string
  /** The site's URL, without a trailing slash. */
  siteurl: string
  token?: string
  infos?: SiteInfo
  privateToken?: string
  config?: SiteConfig
  loggedOut?: boolean
}

/**
 * One signed-in account on one site. Made from an address alone, it serves the checks before a sign-in.
 * Strings that are not known yet are empty.
 */
export class Site {
  readonly #qx: Services
  readonly #requests: SiteRequests
  readonly #autoLogin: AutoLogin
  #id = ''
  #url: string
  #token: string
  #privateToken: string
  #infos: SiteInfo | undefined
  #functions = new Set<string>()
  #config: SiteConfig | undefined
  #isLoggedOut: boolean
  #db: DBHandle | undefined

  constructor(qx: Services, fields: SiteFields) {
    this.#qx = qx
    this.#url = fields.siteurl
    this.#token = fields.token ?? ''
    this.#privateToken = fields.privateToken ?? ''
    this.#config = fields.config
    this.#isLoggedOut = !!fields.loggedOut
    this.#requests = new SiteRequests(qx, this)
    this.#autoLogin = new AutoLogin(qx, this)
    if (fields.infos) this.setInfo(fields.infos)
    if (fields.id) this.setId(fields.id)
    // Private (#) members cannot be reached through a Vue reactive proxy.
    markRaw(this)
  }

  getId(): string {
    return this.#id
  }

  getURL(): string {
    return this.#url
  }

  getToken(): string {
    return this.#token
  }

  getPrivateToken(): string {
    return this.#privateToken
  }

  getInfo(): SiteInfo | undefined {
    return this.#infos
  }

  /** The signed-in user; 0 until the site information is known. */
  getUserId(): number {
    return this.#infos?.userid ?? 0
  }

  /** The course that is the site's home. */
  getSiteHomeId(): number {
    return this.#infos?.homecourseid ?? defaultHomeCourseId
  }

  /** The database that belongs to this account alone. */
  getDb(): DBHandle {
    if (!this.#db) throw new Error('A site has no database before its id is known.')
    return this.#db
  }

  hasDb(): boolean {
    return !!this.#db
  }

  setId(id: string) {
    this.#id = id
    this.#db = this.#qx.$qxSitesFactory.openDb(id)
  }

  /** Changes the URL of a site that has moved, such as to https. */
  setURL(url: string) {
    this.#url = url
  }

  setToken(token: string, privateToken = '') {
    this.#token = token
    this.#privateToken = privateToken
  }

  setInfo(infos: SiteInfo) {
    this.#infos = infos
    this.#functions = new Set(infos.functions?.map(({ name }) => name))
  }

  setConfig(config: SiteConfig | undefined) {
    this.#config = config
  }

  /** Whether the user has to sign in again before the site can be used. */
  isLoggedOut(): boolean {
    return this.#isLoggedOut
  }

  /** Changes this object only; the sites manager stores it. */
  setLoggedOut(loggedOut: boolean) {
    this.#isLoggedOut = loggedOut
  }

  /** Fetches the site information, bypassing the cache. Rejects if the user or the functions are missing. */
  async fetchSiteInfo(): Promise<SiteInfo> {
    const infos = await this.#requests.call<Partial<SiteInfo>>(siteInfoFunction, {})
    const isComplete = infos.userid && Array.isArray(infos.functions)
    if (!isComplete) return this.#qx.$qxLang.translateAndReject('qx.core.errorinvalidresponse')
    return infos as SiteInfo
  }

  /** Answers from the cache while it is fresh, or when the site cannot be reached. */
  read<Name extends string>(
    method: Name,
    data: CallParams = {},
    preSets: PreSets = {},
  ): Promise<Answer<Name>> {
    return this.#requests.read(method, data, preSets)
  }

  /** Always reaches the site: no cache, and identical calls are not deduplicated. */
  async write<Name extends string>(
    method: Name,
    data: CallParams = {},
    preSets: PreSets = {},
  ): Promise<Answer<Name>> {
    const { amends, changes } = preSets
    try {
      const answer: Answer<Name> = await this.#requests.write(method, data, preSets)
      await this.#requests.cache.amend(amends?.(answer as never) ?? {})
      return answer
    } finally {
      // Also after a failure: a refusal shows that the screen is outdated, and if only the answer was lost,
      // the site has made the change.
      if (changes) await this.noteChange(...changes)
    }
  }

  /** Reloads what shows the subjects, after a change that no `write` here has made. Never rejects. */
  noteChange(...subjects: Subject[]): Promise<void> {
    return this.#qx.$qxChanges.note(this, subjects)
  }

  /**
   * Waits for work with the site. If the site leaves calls without an answer meanwhile, or the device is
   * offline, resolves with nothing at once, and the work goes on.
   */
  unlessSilent<T>(work: Promise<T>): Promise<{ data: T } | undefined> {
    return this.#requests.unlessSilent(work)
  }

  /** Resolves with a read. Rejects if the site falls silent, so that what waits for the read can go on. */
  async inTime<T>(read: Promise<T>): Promise<T> {
    if (!(await this.isSilentDuring(read))) return read
    return this.#qx.$qxLang.translateAndReject('qx.core.serverconnection')
  }

  /** Whether the site falls silent before a write has ended, whose work can then be kept on the device. */
  async isSilentDuring(write: Promise<unknown>): Promise<boolean> {
    const ended = promiseWorks(write)
    // A site that was silent before may answer this time, so `unlessSilent` must not judge at once.
    await within(silentAfter, ended)
    return !(await this.unlessSilent(ended))
  }

  /**
   * Whether the device is online and the site has answered the latest call: on a network without internet the
   * device still counts as online.
   */
  isAnswering(): boolean {
    return this.#requests.isAnswering()
  }

  /** Whether a read got an old answer that was invalidated at this moment of the logical clock, or later. */
  findMissed(since: number): MissedAnswer | undefined {
    return this.#requests.findMissed(since)
  }

  /**
   * What the site gets of plain data: the transport leaves emoji out for a site that has refused them. Store
   * this, and not what was typed, if the device later has to recognise its own work on the site.
   */
  asSent<T>(data: T): Promise<T> {
    return this.#requests.refusedCharacters.asSent(data)
  }

  invalidateWsCache(): Promise<void> {
    return this.#requests.cache.expireAll()
  }

  invalidateWsCacheForKey(key: string): Promise<void> {
    return this.#requests.cache.expire(key)
  }

  async invalidateMultipleWsCacheForKey(keys: string[]): Promise<void> {
    await Promise.all(keys.map((key) => this.invalidateWsCacheForKey(key)))
  }

  invalidateWsCacheForKeyStartingWith(prefix: string): Promise<void> {
    return this.#requests.cache.expireStartingWith(prefix)
  }

  /** Whether the site offers a function, also when only its mobile plug-in does. */
  wsAvailable(name: string, checkPrefix = true): boolean {
    return this.#functions.has(name) || (checkPrefix && this.#functions.has(qxCoreWSPrefix + name))
  }

  /** The name under which this site's release knows a function. */
  getCompatibleFunction(method: string): string {
    return findCompatibleFunction(
      method,
      (name) => this.wsAvailable(name),
      this.#qx.$qxLog.getInstance('$qxSite'),
    )
  }

  /**
   * Compares with a release such as "3.1.2". A list names the first release of each line that will
   * do: 3.1.5 or a later 3.1, or 3.2.2 and everything after it.
   */
  isVersionGreaterEqualThan(versions: string | string[]): boolean {
    return isVersionAtLeast(this.#infos?.version, versions)
  }

  canDownloadFiles(): boolean {
    return isTrueOrOne(this.#infos?.downloadfiles)
  }

  canUploadFiles(): boolean {
    return isTrueOrOne(this.#infos?.uploadfiles)
  }

  canAccessMyFiles(): boolean {
    return !!this.#infos && isTrueOrOne(this.#infos.usermanageownfiles ?? true)
  }

  /** Whether a feature is on. For one that the site does not report, returns `whenUndefined`. */
  canUseAdvancedFeature<T>(name: string, whenUndefined: T): boolean | T
  canUseAdvancedFeature(name: string): boolean
  canUseAdvancedFeature(name: string, whenUndefined: unknown = true): unknown {
    const feature = this.#infos?.advancedfeatures?.find((feature) => feature.name === name)
    return feature ? isTrueOrOne(feature.value) : whenUndefined
  }

  /** Asks the site for all its settings, or for one. Rejects with nothing if the site lacks that one. */
  async getConfig(name?: undefined, ignoreCache?: boolean): Promise<SiteConfig>
  async getConfig(name: string, ignoreCache?: boolean): Promise<string>
  async getConfig(name?: string, ignoreCache = false): Promise<SiteConfig | string> {
    const preSets: PreSets = { cacheKey: configFunction }
    if (ignoreCache) Object.assign(preSets, { getFromCache: 0, emergencyCache: 0 })
    const { settings } = await this.read(configFunction, {}, preSets)
    if (name === undefined) {
      return Object.fromEntries(settings.map((setting) => [setting.name, setting.value]))
    }
    return settings.find((setting) => setting.name === name)?.value ?? Promise.reject()
  }

  invalidateConfig(): Promise<void> {
    return this.invalidateWsCacheForKey(configFunction)
  }

  /** The settings as they were when the site was last asked for all of them. */
  getStoredConfig(): SiteConfig | undefined
  getStoredConfig(name: string): string | undefined
  getStoredConfig(name?: string): SiteConfig | string | undefined {
    return name === undefined ? this.#config : this.#config?.[name]
  }

  isFeatureDisabled(name: string): boolean {
    const disabled = this.#config?.tool_mobile_disabledfeatures
    return !!disabled && disabled.split(',').includes(name)
  }

  /** The address at which a file of this site can be downloaded; other addresses stay. */
  fixPluginfileURL(url: string | undefined, token = this.#token): string {
    const known = new Set([this.#url, this.#infos?.siteurl ?? ''])
    const own = [...known].filter((address) => url && isWithinSite(url, address))
    const secure = own.find((address) => address.startsWith('https:'))
    return fixPluginfileURL(url, token, secure ?? own[0] ?? this.#url)
  }

  /** Whether an address is a page of this site. */
  containsUrl(url: string | undefined): boolean {
    return !!url && isWithinSite(url, this.#url)
  }

  /** The platform's help page for this site's release. */
  getDocsUrl(page?: string): Promise<string> {
    return this.#qx.$qxUtil.getDocsUrl(this.#infos?.release, page)
  }

  /** Sends a file of the device into a draft area. */
  uploadFile(uri: string, options: UploadOptions): Job<UploadedFile, TransferProgress> {
    return this.#requests.upload(uri, options)
  }

  async deleteDB(): Promise<void> {
    await this.#qx.$qxSitesFactory.deleteDb(this.#id)
  }

  /** Removes every file that the device keeps for this account; there may be none. */
  async deleteFolder(): Promise<void> {
    const { $qxFS: files } = this.#qx
    if (!files.isAvailable()) return
    const folder = files.getSiteFolder(this.#id)
    await files.removeDir(folder).catch(ignoreMissing)
    if (!this.#qx.$qxApp.isDesktop()) return
    await this.#qx.$qxHost.call('discardCopies', folder).catch(ignore('delete opened copies'))
  }

  /**
   * Asks the site's additional mobile plug-in how people sign in. A site without it, or
   * unreachable, gives code 0. The site may turn out to live with or without "www.".
   */
  async checkLocalMobilePlugin(): Promise<LocalMobileCheck> {
    const { siteUrl, check } = await checkLocalMobile(this.#qx, this.#url)
    this.#url = siteUrl
    return check
  }

  /** Whether the user's functions come from the additional mobile plug-in. */
  checkIfAppUsesLocalMobile(): boolean {
    return [...this.#functions].some((name) => name.includes(qxCoreWSPrefix))
  }

  /** Resolves when the plug-in is there but the user's token does not use it, else rejects. */
  async checkIfLocalMobileInstalledAndNotUsed(): Promise<LocalMobileCheck> {
    if (this.checkIfAppUsesLocalMobile()) return Promise.reject()
    const check = await this.checkLocalMobilePlugin()
    return check.service ? check : Promise.reject()
  }

  /** Fetches the public configuration, and adopts the https URL that it may name. */
  async getPublicConfig(): Promise<PublicConfig> {
    const config = await this.#qx.$qxWS.callAjax(
      'tool_mobile_get_public_config',
      {},
      { siteurl: this.#url },
    )
    if (config.httpswwwroot) this.#url = config.httpswwwroot
    return config
  }

  /** Opens a page of the site with the user signed in to it already, where the site allows that. */
  openWithAutoLogin(
    inApp: boolean,
    url: string,
    options?: InAppOptions,
    alertMessage?: string,
  ): Promise<void> {
    return this.#autoLogin.open(url, { inApp, options, alertMessage })
  }

  /** Like `openWithAutoLogin`, but opens pages of other sites without signing in. */
  async openWithAutoLoginIfSameSite(
    inApp: boolean,
    url: string,
    options?: InAppOptions,
    alertMessage?: string,
  ): Promise<void> {
    if (this.containsUrl(url)) return this.openWithAutoLogin(inApp, url, options, alertMessage)
    this.#autoLogin.openPlainly(url, { inApp, options })
  }

  openInBrowserWithAutoLogin(url: string, alertMessage?: string): Promise<void> {
    return this.openWithAutoLogin(false, url, undefined, alertMessage)
  }

  openInBrowserWithAutoLoginIfSameSite(url: string, alertMessage?: string): Promise<void> {
    return this.openWithAutoLoginIfSameSite(false, url, undefined, alertMessage)
  }

  openInAppWithAutoLogin(
    url: string,
    options?: InAppOptions,
    alertMessage?: string,
  ): Promise<void> {
    return this.openWithAutoLogin(true, url, options, alertMessage)
  }

  openInAppWithAutoLoginIfSameSite(
    url: string,
    options?: InAppOptions,
    alertMessage?: string,
  ): Promise<void> {
    return this.openWithAutoLoginIfSameSite(true, url, options, alertMessage)
  }
}
