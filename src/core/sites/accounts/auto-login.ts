import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { toBrowserURL } from '@/core/util/urls'
import { qxCoreSecondsMinute } from '@/core/constants'
import type { Site } from '../site'
import { siteTime } from '../time'

const keyFunction = 'tool_mobile_get_autologin_key'

/** The site's rate limit for auto-login keys. */
const secondsBetweenKeys = 6 * qxCoreSecondsMinute

const noticeTime = 3000

/** A sessionStorage key: the account that the user's own browser is signed in to, and its site's URL. */
const browserAccountKey = 'qxBrowserAccount'

/** Options of the in-app browser, by name. */
export type InAppOptions = Record<string, string>

interface Opening {
  inApp: boolean
  options?: InAppOptions
  /** A notice shown before the page opens. */
  alertMessage?: string
}

/** Opens pages of a site with the user already signed in, through a one-time key. */
export class AutoLogin {
  #lastKey = -Infinity
  /** The in-app browser's session (`browserSession`) in which the user was signed in by the last key. */
  #session: number | undefined

  constructor(
    private readonly qx: Services,
    private readonly site: Site,
  ) {}

  /**
   * Opens a page of the site. Without a key, the site shows its login form, but never the pages of another
   * account that the in-app browser is signed in to.
   */
  async open(url: string, opening: Opening): Promise<void> {
    const { $qxSitesManager: sites, $qxUtil: util } = this.qx
    const user = sites.getCurrentSite()
    const isOthers = opening.inApp && this.#isBrowserOfOther()
    const page = toBrowserURL(url)
    const address = await this.#signedInAddress(page, isOthers)
    if (opening.alertMessage) {
      await util.showModal('qx.core.notice', opening.alertMessage, noticeTime)
    }
    // Another user may have signed in meanwhile, who must not get into this account.
    if (sites.getCurrentSite() !== user) return
    const options = isOthers ? { ...opening.options, clearsessioncache: 'yes' } : opening.options
    this.openPlainly(address ?? page, { ...opening, options })
    if (opening.inApp) util.browserAccounts.set(this.site.getURL(), this.site.getId())
    if (!address) return
    this.#session = util.browserSession
    // The application cannot log the user out of this browser, so it notes the account for `findLeftWebsite`.
    const isOwnBrowser = !opening.inApp || !this.qx.$qxApp.isDesktop()
    const account = `${this.site.getId()} ${this.site.getURL()}`
    if (isOwnBrowser) sessionStorage.setItem(browserAccountKey, account)
  }

  openPlainly(url: string, { inApp, options }: Opening) {
    if (inApp) this.qx.$qxUtil.openInApp(url, options)
    else this.qx.$qxUtil.openInBrowser(url)
  }

  #isBrowserOfOther(): boolean {
    const account = this.qx.$qxUtil.browserAccounts.get(this.site.getURL())
    return !!account && account !== this.site.getId()
  }

  async #signedInAddress(url: string, isSessionLost: boolean): Promise<string | undefined> {
    const privatetoken = this.site.getPrivateToken()
    const isRecent = siteTime(this.qx, this.site) - this.#lastKey < secondsBetweenKeys
    const hasSession = !isSessionLost && this.#session === this.qx.$qxUtil.browserSession
    const hasKeyAlready = isRecent && hasSession
    if (!privatetoken || hasKeyAlready || !this.site.wsAvailable(keyFunction)) return undefined
    const loading = this.qx.$qxUtil.showModalLoading()
    try {
      const { autologinurl, key } = await this.site.write(keyFunction, { privatetoken })
      if (!autologinurl || !key) return undefined
      this.#lastKey = siteTime(this.qx, this.site)
      const userId = encodeURIComponent(this.site.getUserId())
      const target = encodeURIComponent(url)
      return `${autologinurl}?userid=${userId}&key=${encodeURIComponent(key)}&urltogo=${target}`
    } catch (failure) {
      return ignore('get an auto-login key')(failure)
    } finally {
      loading.dismiss()
    }
  }
}

/** The site where the user's own browser may still be signed in to an account that has ended here. */
export async function findLeftWebsite(qx: Services): Promise<string | undefined> {
  const [siteId, url] = sessionStorage.getItem(browserAccountKey)?.split(' ') ?? []
  if (!siteId) return undefined
  const site = await qx.$qxSitesManager.getSite(siteId).catch(ignore('find a deleted account'))
  return site && !site.isLoggedOut() ? undefined : url
}

/** Opens the site, so that the user can log out there. */
export function openLeftWebsite(qx: Services, url: string) {
  sessionStorage.removeItem(browserAccountKey)
  qx.$qxUtil.openInBrowser(url)
}
