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

/** Deletes the accounts that a test has added, and has the practice site begin anew. */
export async function forgetSites({ $qxSitesManager: sites }: Services): Promise<void> {
  for (const id of await sites.getSitesIds()) await sites.deleteSite(id)
  await practiceSite.reset()
}
