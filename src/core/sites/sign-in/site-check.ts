import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { HttpAnswer } from '@/core/http'
import { addOrRemoveWWW } from '@/core/text/addresses'
import { wordsFor } from '@/core/util/failures'
import { formatURL } from '@/core/util/urls'
import type { AjaxError } from '../calls/answers'
import type { Site } from '../site'
import { isBusy, probeSite, type SiteRefusal } from './token-endpoint'
import type { LocalMobileCheck, PublicConfig } from '../types'

export type Protocol = 'https://' | 'http://'

/** The result of checking a site's address. */
export interface SiteCheck {
  /** The address to use from now on. */
  siteurl: string
  /** How people sign in: `qxLoginSSOCode`, `qxLoginSSOInAppCode`, others with user name and password. */
  code: number
  /** Language key of something that the user should know. */
  warning?: string
  /** The web service to ask tokens for. */
  service: string
  config?: PublicConfig
}

/** Why one attempt failed. After a critical one the other protocol is not tried. */
interface Failure {
  /** A text for the user, if anything can be said. */
  error?: string
  critical?: boolean
  /** No server answered at all. */
  isUnreachable?: boolean
}

/** Why the public configuration rules the site out: a language key and the site's own message. */
function findObstacle(config: PublicConfig): { key: string; message?: string } | undefined {
  if (!config.enablewebservices) return { key: 'qx.login.webservicesnotenabled' }
  if (!config.enablemobilewebservice) return { key: 'qx.login.mobileservicesnotenabled' }
  if (config.maintenanceenabled) {
    return { key: 'qx.core.sitemaintenance', message: config.maintenancemessage }
  }
  return undefined
}

/** Code 0 of the mobile plug-in leaves the login type to the site's own setting. */
function chooseLoginType(code: number, config: PublicConfig | undefined): number {
  return code === 0 ? (config?.typeoflogin ?? code) : code
}

/**
 * Finds the site at an address that somebody typed, first with one protocol, then with the other.
 * `onService` receives the web service that each address uses. Fails with a text.
 */
export async function checkSite(
  qx: Services,
  typed: string,
  protocol: Protocol,
  onService: (siteUrl: string, service: string) => void,
): Promise<SiteCheck> {
  const { $qxApp: app, $qxLang: language } = qx
  const address = formatURL(typed)
  if (!URL.canParse(address)) return language.translateAndReject('qx.login.invalidsite')
  if (!app.isOnline(address)) return language.translateAndReject('qx.core.networkerrormsg')

  const attempt = (scheme: Protocol) =>
    tryAddress(qx, address.replace(/^https?:\/\//, scheme), onService)
  try {
    return await attempt(protocol)
  } catch (reason) {
    const first = toFailure(reason)
    if (first.critical) return Promise.reject(first.error)
    try {
      return await attempt(protocol === 'https://' ? 'http://' : 'https://')
    } catch (reason) {
      const second = toFailure(reason)
      const text = second.error || first.error
      if (text) return Promise.reject(text)
      const isUnreachable = first.isUnreachable && second.isUnreachable
      return language.translateAndReject(
        isUnreachable ? 'qx.login.siteunreachable' : 'qx.login.checksiteversion',
      )
    }
  }
}

async function tryAddress(
  qx: Services,
  address: string,
  onService: (siteUrl: string, service: string) => void,
): Promise<SiteCheck> {
  const siteUrl = await findSite(qx, address)
  const site = qx.$qxSitesFactory.makeSite(undefined, siteUrl)
  const check = await site.checkLocalMobilePlugin()
  const service = check.service || qx.qxCoreConfigConstants.wsservice
  onService(siteUrl, service)
  const config = needsConfig(check) ? await readConfig(qx, site) : undefined
  return {
    siteurl: site.getURL(),
    code: chooseLoginType(check.code, config),
    warning: check.warning,
    service,
    config,
  }
}

/** The address itself, or its other form with or without "www.", whichever answers. */
async function findSite(qx: Services, address: string): Promise<string> {
  const probe = async (siteUrl: string) => {
    try {
      await probeSite(qx, siteUrl)
      return siteUrl
    } catch (reason) {
      logFailure('No site was found', reason)
      const refusal = reason as Partial<SiteRefusal & HttpAnswer> | undefined
      const critical = refusal?.errorcode === 'enablewsdescription'
      const hasAnswered = refusal?.status !== undefined && isBusy({ status: refusal.status })
      throw {
        error: hasAnswered ? qx.$qxLang.instant('qx.login.sitebusy') : refusal?.error,
        critical,
        isUnreachable: refusal?.status === 0,
      } satisfies Failure
    }
  }
  return probe(address).catch((first: Failure) => {
    const other = addOrRemoveWWW(address)
    // An IP address has no second form, with or without "www.".
    if (first.critical || !URL.canParse(other)) throw first
    return probe(other).catch((second: Failure) => {
      const isUnreachable = first.isUnreachable && second.isUnreachable
      throw { ...second, error: second.error || first.error, isUnreachable }
    })
  })
}

/** The plug-in's browser login needs no public configuration, unless the core has such a login, too. */
function needsConfig({ code, coresupported }: LocalMobileCheck): boolean {
  return !!coresupported || (code !== 2 && code !== 3)
}

/** Sites too old to have a public configuration go without. */
async function readConfig(qx: Services, site: Site): Promise<PublicConfig | undefined> {
  let config: PublicConfig
  try {
    config = await site.getPublicConfig()
  } catch (reason) {
    logFailure('A site has no public configuration', reason)
    const { available, error } = reason as AjaxError
    if (available === 1) throw { error: String(error) } satisfies Failure
    return undefined
  }
  const obstacle = findObstacle(config)
  if (!obstacle) return config
  const error = [qx.$qxLang.instant(obstacle.key), obstacle.message].filter(Boolean).join('\n')
  throw { error, critical: true } satisfies Failure
}

function toFailure(reason: unknown): Failure {
  logFailure('A site address cannot be used', reason)
  const error = wordsFor(reason)
  return error ? { error } : ((reason as Failure) ?? {})
}
