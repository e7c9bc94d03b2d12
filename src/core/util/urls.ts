/** Gravatar images count as downloadable. */
const avatarService = 'gravatar.com'

/** The canonical form of a site address as people type it. */
export function formatURL(typed: string): string {
  const address = typed.trim()
  const withScheme = /^https?:\/\//i.test(address) ? address : `https://${address}`
  return withScheme.replace(/^https?/i, (scheme) => scheme.toLowerCase()).replace(/\/$/, '')
}

export function isValidURL(text: string): boolean {
  return /^https?:\/\/./i.test(text)
}

/** Whether a site URL points to localhost. */
export function isOnThisMachine(siteUrl: string): boolean {
  const address = formatURL(siteUrl)
  if (!URL.canParse(address)) return false
  return /^(127(\.\d+){3}|\[::1\]|(.+\.)?localhost)$/.test(new URL(address).hostname)
}

/**
 * The address in a launch URL such as "variruzududa://link=https://school.example/". Browsers take "link=https:"
 * for a host with an empty port, and drop the colon.
 */
export function restoreScheme(linked: string): string {
  return linked.replace(/^(https?)\/\//i, '$1://')
}

export function isAbsoluteURL(url: string): boolean {
  return /^[^:]{2,}:\/\//.test(url) || /^(tel:|mailto:|geo:)/.test(url)
}

/** Makes an address that a site's text gives absolute. */
export function resolveOnSite(address: string, siteUrl: string | undefined): string {
  if (address.startsWith('//')) return (siteUrl?.match(/^https?:/)?.[0] ?? 'https:') + address
  if (URL.canParse(address) || !siteUrl) return address
  return siteUrl + (address.startsWith('/') ? '' : '/') + address
}

/** Whether a URL carries a user name or password, which can make its host look like another one. */
export function hasCredentials(url: string): boolean {
  if (!URL.canParse(url)) return false
  const { username, password } = new URL(url)
  return !!(username || password)
}

export function isPluginFileUrl(url: string): boolean {
  return url.includes('/pluginfile.php')
}

export function isThemeImageUrl(url: string): boolean {
  return url.includes('/theme/image.php')
}

export function isGravatarUrl(url: string): boolean {
  return url.includes(`${avatarService}/avatar`)
}

export function isDownloadableUrl(url: string | undefined): boolean {
  return !!url && (isPluginFileUrl(url) || isThemeImageUrl(url) || isGravatarUrl(url))
}

/**
 * Whether a URL is the site's or lies below it. The protocol and a leading "www." may differ. Host,
 * port and path are compared after parsing, so a foreign URL cannot spoof them.
 */
export function isWithinSite(url: string, siteUrl: string): boolean {
  const address = parse(url)
  const site = parse(siteUrl)
  if (!address || !site || address.host !== site.host) return false
  const base = site.pathname.replace(/\/$/, '')
  return address.pathname === base || address.pathname.startsWith(`${base}/`)
}

/** Whether two URLs name the same site, by the rules of `isWithinSite`. */
export function isSameSite(a: string, b: string): boolean {
  return isWithinSite(a, b) && isWithinSite(b, a)
}

function parse(url: string): { host: string; pathname: string } | undefined {
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) return undefined
  const { host, pathname } = new URL(url)
  return { host: host.replace(/^www\./, ''), pathname }
}

/**
 * The web service URL of a site file, with the token. Other hosts never get the token, and http is
 * upgraded for an https site.
 */
export function fixPluginfileURL(
  url: string | undefined,
  token: string | undefined,
  siteUrl: string,
): string {
  if (!url) return ''
  if (url.includes('token=') || !url.includes('pluginfile')) return url
  if (!isWithinSite(url, siteUrl)) return url
  if (!token) return ''
  const secure = siteUrl.startsWith('https:') ? url.replace(/^http:/i, 'https:') : url
  // The token must go before the fragment, which is not sent to the server.
  const [address] = secure.split('#')
  const fragment = secure.slice(address.length)
  const withToken = `${address}${address.includes('?') ? '&' : '?'}token=${token}&offline=1${fragment}`
  return withToken.includes('/webservice/pluginfile')
    ? withToken
    : withToken.replace('/pluginfile', '/webservice/pluginfile')
}

/**
 * The URL of a site file for a browser that is signed in to the site. It has no token, since the browser
 * would keep that in its history.
 */
export function toBrowserURL(url: string): string {
  if (!url.includes('pluginfile') || !URL.canParse(url)) return url
  const address = new URL(url.replace('/webservice/pluginfile', '/pluginfile'))
  for (const name of ['token', 'offline']) address.searchParams.delete(name)
  return address.href
}

/** A URL's query parameters, not URL-decoded. */
export function extractUrlParams(url: string): Record<string, string> {
  return Object.fromEntries(
    [...url.matchAll(/[?&]+([^=&]+)=?([^&]*)/g)].map(([, name, value]) => [name, value]),
  )
}

export function removeUrlParams(url: string | undefined): string | undefined {
  return url?.match(/^[^?]+/)?.[0]
}
