/** Where sites have the pages that people stand on when they copy an address from their browser. */
const places =
  'admin|badges|blog|calendar|course|enrol|grade|index.php|login|message|mod|my|report|user'

const page = new RegExp(`(?<!/)/(?:${places})(?:/.*)?$`)

/** The address of the site that a page belongs to; nothing when the address seems to be no page's. */
export function siteOfPage(address: string): string | undefined {
  const site = address.replace(/[?#].*/, '').replace(page, '')
  return site === address ? undefined : site
}
