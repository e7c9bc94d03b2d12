import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'
import { practiceSite } from './practice-site'

/** Signs in to a practice site without the UI, and returns the `Site`. */
export async function signIn(
  qx: Services,
  username = 'student',
  practice = practiceSite,
): Promise<Site> {
  const { token, privatetoken } = await practice.signIn(username)
  const siteId = await qx.$qxSitesManager.newSite(practice.url, token, privatetoken)
  return qx.$qxSitesManager.getSite(siteId)
}

/** Deletes the stored accounts and resets the practice site. */
export async function forgetSites({ $qxSitesManager: sites }: Services): Promise<void> {
  for (const id of await sites.getSitesIds()) await sites.deleteSite(id)
  await practiceSite.reset()
}
