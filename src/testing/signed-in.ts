import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { practiceSite } from './practice-site'

/** Signs an account of a practice site in, as people do, and gives its `Site`. */
export async function signIn(
  qx: Services,
  username = 'student',
  practice = practiceSite,
): Promise<Site> {
  const { token, privatetoken } = await practice.signIn(username)
  const siteId = await qx.$qxSitesManager.newSite(practice.url, token, privatetoken)
  return qx.$qxSitesManager.getSite(siteId)
}
