import { logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { HttpAnswer } from '@/core/http'
import { addOrRemoveWWW } from '@/core/text/addresses'
import { qxWSTimeout } from '../calls/web-services'
import type { Site } from '../site'
import type { SiteInfo } from '../types'

/** The token endpoint. It answers everybody, so it also serves as the probe for a site. */
const tokenPath = '/login/token.php'

const noWebServices = 'Web services must be enabled in Advanced features.'

export interface TokenAnswer {
  token: string
  /** The address that answered. */
  siteurl: string
  privatetoken?: string
}

/** The endpoint's error record. */
export interface SiteRefusal {
  error: string
  errorcode: string
}

type Answer = Partial<TokenAnswer & SiteRefusal>

/** Resolves when there is a site at the address. Rejects with its refusal, or with any other failure. */
export async function probeSite(qx: Services, siteUrl: string): Promise<void> {
  // No account has these credentials, so a site answers with a login error.
  const fields = qx.$qxApp.isDevice() ? {} : { username: 'a', password: 'b', service: 'c' }
  const answer = await post(qx, siteUrl, fields)
  if (!answer) return Promise.reject()
  const { error = '', errorcode } = answer
  if (errorcode === 'enablewsdescription' || errorcode === 'requirecorrectaccess') {
    return Promise.reject({ error, errorcode })
  }
  if (error === noWebServices) return Promise.reject({ error, errorcode: 'enablewsdescription' })
}

/**
 * Asks for a user's token. A site that insists on the other form of its address, with or without
 * "www.", is asked once more there.
 */
export async function requestToken(
  qx: Services,
  siteUrl: string,
  credentials: { username: string; password: string; service: string },
  isRetry = false,
): Promise<TokenAnswer> {
  const { $qxApp: app, $qxLang: language } = qx
  if (!app.isOnline(siteUrl)) return language.translateAndReject('qx.core.networkerrormsg')
  const answer = await post(qx, siteUrl, credentials).catch((failure: HttpAnswer) => {
    logFailure('Could not ask for a token', failure)
    // Without a status the site counts as busy, since it has answered a moment ago.
    const isPassing = !failure.status || isBusy(failure)
    return language.translateAndReject(isPassing ? 'qx.login.sitebusy' : 'qx.core.cannotconnect')
  })
  if (answer?.token) {
    return { token: answer.token, siteurl: siteUrl, privatetoken: answer.privatetoken }
  }
  if (!answer?.error) return language.translateAndReject('qx.login.invalidaccount')
  const { error, errorcode } = answer
  if (errorcode === 'requirecorrectaccess' && !isRetry) {
    return requestToken(qx, addOrRemoveWWW(siteUrl), credentials, true)
  }
  return Promise.reject(errorcode ? { error, errorcode } : error)
}

/** Reads about the user to whom a site has just given a token. If it does not answer now, it is busy. */
export async function readNewUser(qx: Services, site: Site): Promise<SiteInfo> {
  return site.fetchSiteInfo().catch((failure) => {
    if (site.isAnswering()) return Promise.reject(failure)
    return qx.$qxLang.translateAndReject('qx.login.sitebusy')
  })
}

/** Whether the status tells that the web server runs, but the site cannot answer at the moment. */
export function isBusy({ status }: Pick<HttpAnswer, 'status'>): boolean {
  return status === 429 || status >= 500
}

async function post(qx: Services, siteUrl: string, fields: object): Promise<Answer | undefined> {
  const url = siteUrl + tokenPath
  const { data } = await qx.$qxHttp.post<unknown>(url, fields, { timeout: qxWSTimeout })
  return typeof data === 'object' && data !== null ? data : undefined
}
