/** Top-level paths of a site, as found in a URL copied from the browser. */
const sitePaths =
  'admin|badges|blog|calendar|course|enrol|grade|index.php|login|message|mod|my|report|user'

const page = new RegExp(`(?<!/)/(?:${sitePaths})(?:/.*)?$`)

/** Guesses the site URL from a page URL; undefined when it does not look like one. */
export function siteOfPage(address: string): string | undefined {
  const site = address.replace(/[?#].*/, '').replace(page, '')
  return site === address ? undefined : site
}
