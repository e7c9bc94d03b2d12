import type { SiteSummary } from '@/core/sites/accounts/manager'
import { isSameSite } from '@/core/util/urls'

/** Sorts by site URL, ignoring the protocol, and then by name. */
export function sortAccounts<A extends Pick<SiteSummary, 'siteurl' | 'fullname'>>(
  accounts: A[],
): A[] {
  const address = ({ siteurl }: A) => withoutProtocol(siteurl).toLowerCase()
  const name = ({ fullname }: A) => fullname.trim().toLowerCase()
  return accounts.toSorted(
    (a, b) => address(a).localeCompare(address(b)) || name(a).localeCompare(name(b)),
  )
}

export function withoutProtocol(siteUrl: string): string {
  return siteUrl.replace(/^https?:\/\//, '')
}

/**
 * Whether the site wants another password: this one is wrong, or a temporary one that has to be changed
 * first. The next one would be typed behind it, so the field is cleared.
 */
export function needsOtherPassword(error: unknown): boolean {
  const { errorcode = '' } = (error ?? {}) as { errorcode?: string }
  return ['invalidlogin', 'forcepasswordchangenotice'].includes(errorcode)
}

/**
 * The URL to send an account's password to: `found` only if it is the same site and no downgrade to
 * http. A crafted link can open the reconnect screen with any URL.
 */
export function chooseSignInAddress(found: string, known: string): string {
  const isLessSecure = known.startsWith('https:') && !found.startsWith('https:')
  return isSameSite(found, known) && !isLessSecure ? found : known
}
