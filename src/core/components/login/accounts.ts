import type { SiteSummary } from '@/core/sites/manager'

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
