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
 * Whether the site wants another password, since this one is wrong or only temporary. The field is then
 * cleared, or the new password would be typed behind the old one.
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
