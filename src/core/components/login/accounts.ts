import type { SiteSummary } from '@/core/sites/manager'
import { isSameSite } from '@/core/util/urls'

/** By address, whatever its protocol, and on one site by the people's names. */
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
 * Where the password of an account may go: to the address that was found for its site, or else to the
 * one that the account has. Links, too, can open the screen that asks for it, and name any address.
 */
export function chooseSignInAddress(found: string, known: string): string {
  const isLessSecure = known.startsWith('https:') && !found.startsWith('https:')
  return isSameSite(found, known) && !isLessSecure ? found : known
}
