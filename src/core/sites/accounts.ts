import { isWithinSite } from '../util/urls'
import type { SiteRecord } from './stored-sites'
import type { SiteInfo } from './types'
import { qxCoreWSPrefix } from './wire'

/** The first release that the application can talk to. */
const minimumVersion = 2012120300
const minimumRelease = [2, 4]

/** Whether a site is recent enough; one that tells neither version nor release has to have the plug-in. */
export function isValidKelvraVersion(infos: SiteInfo | undefined): boolean {
  if (!infos) return false
  const version = parseInt(infos.version ?? '', 10)
  if (version) return version >= minimumVersion
  if (infos.release) return isRecentRelease(infos.release)
  return infos.functions.some(({ name }) => name.includes(qxCoreWSPrefix))
}

function isRecentRelease(release: string): boolean {
  const parts = (/^[\d.]*/.exec(release)?.[0] ?? '').split('.').map(Number)
  const difference = minimumRelease
    .map((wanted, index) => (parts[index] ?? 0) - wanted)
    .find((difference) => difference !== 0)
  return (difference ?? 0) >= 0
}

/** The accounts of the site that an address lies in, in their order; `username` leaves one user's. */
export function findOwners(
  records: Pick<SiteRecord, 'id' | 'siteurl' | 'infos'>[],
  url: string,
  username?: string,
): string[] {
  return records
    .filter(({ siteurl }) => isWithinSite(url, siteurl))
    .filter(({ infos }) => !username || infos.username === username)
    .map(({ id }) => id)
}
