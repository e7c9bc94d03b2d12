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
  /** The session of the in-app browser that the last key belongs to. */
  #session: object | undefined

  constructor(
    private readonly qx: Services,
    private readonly site: Site,
  ) {}

  /**
   * Without a key the page still opens, and the site shows its login form, but never the pages of
   * another account that the in-app browser is signed in to.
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
    // The next user must not get into this account.
    if (sites.getCurrentSite() !== user) return
    const options = isOthers ? { ...opening.options, clearsessioncache: 'yes' } : opening.options
    this.openPlainly(address ?? page, { ...opening, options })
    const { browserSession } = this.qx.$qxUtil
    if (opening.inApp) browserSession.set(this.site.getURL(), this.site.getId())
    if (address) this.#session = browserSession
  }

  openPlainly(url: string, { inApp, options }: Opening) {
    if (inApp) this.qx.$qxUtil.openInApp(url, options)
    else this.qx.$qxUtil.openInBrowser(url)
  }

  #isBrowserOfOther(): boolean {
    const account = this.qx.$qxUtil.browserSession.get(this.site.getURL())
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
