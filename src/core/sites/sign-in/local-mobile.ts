import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { addOrRemoveWWW } from '@/core/text/addresses'
import type { LocalMobileCheck } from '../types'
import { qxWSTimeout } from '../calls/web-services'

/** The code with which a site says that it has no such plug-in. */
const notInstalled = 3

const failures: Record<number, string> = {
  1: 'qx.login.siteinmaintenance',
  2: 'qx.login.webservicesnotenabled',
  4: 'qx.login.mobileservicesnotenabled',
}

export interface LocalMobileAnswer {
  code?: number | string
  error?: string | number
  errorcode?: string
  coresupported?: boolean | number
}

/**
 * Asks a site's additional mobile plug-in how people sign in. A site without it, or unreachable,
 * counts as code 0. `siteUrl` is the address that answered, with or without "www.".
 */
export async function checkLocalMobile(
  qx: Services,
  siteUrl: string,
  isRetry = false,
): Promise<{ siteUrl: string; check: LocalMobileCheck }> {
  const service = qx.qxCoreConfigConstants.wsextservice
  const unknown = { siteUrl, check: { code: 0 } }
  if (!service) return unknown
  const url = `${siteUrl}/local/mobile/check.php`
  const answer = await qx.$qxHttp
    .post<LocalMobileAnswer | undefined>(url, { service }, { timeout: qxWSTimeout })
    .catch(ignore('check for the mobile plug-in'))
  if (!answer) return unknown
  if (answer.data?.errorcode === 'requirecorrectaccess') {
    if (isRetry) return Promise.reject(answer.data.error)
    return checkLocalMobile(qx, addOrRemoveWWW(siteUrl), true)
  }
  const { failure, ...check } = judgeLocalMobile(answer.data, service)
  return failure ? qx.$qxLang.translateAndReject(failure) : { siteUrl, check }
}

/** Classifies an answer; `failure` is the language key of what prevents signing in. */
export function judgeLocalMobile(
  answer: LocalMobileAnswer | undefined,
  service: string,
): LocalMobileCheck & { failure?: string } {
  const code = parseInt(String(answer?.code), 10)
  if (!answer || Number.isNaN(code)) {
    return { code: 0, warning: 'qx.login.localmobileunexpectedresponse' }
  }
  if (!answer.error) return { code, service, coresupported: !!answer.coresupported }
  if (code === notInstalled) return { code: 0 }
  return { code, failure: failures[code] ?? 'qx.core.unexpectederror' }
}
