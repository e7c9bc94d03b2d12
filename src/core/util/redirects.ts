// Imported by the desktop's main process as well, so this file imports nothing.

/**
 * The origins that a POST to this URL may be redirected to, since its body holds the token or a
 * password: the same host with or without "www.", and the upgrade from http to https.
 */
export function siteOrigins(url: string): string[] {
  const { protocol, host, hostname } = new URL(url)
  const isIpAddress = /^[\d.]+$|^\[/.test(hostname)
  const twin = host.startsWith('www.') ? host.slice('www.'.length) : `www.${host}`
  const hosts = isIpAddress ? [host] : [host, twin]
  const schemes = new Set([protocol, 'https:'])
  return [...schemes].flatMap((scheme) => hosts.map((name) => `${scheme}//${name}`))
}

/** Whether a redirect with the body of a POST stays within the site. A move to https can change the port as well. */
export function staysOnSite(from: string, to: URL): boolean {
  const { protocol, hostname } = new URL(from)
  const isUpgrade = protocol === 'http:' && to.protocol === 'https:' && to.hostname === hostname
  return isUpgrade || siteOrigins(from).includes(to.origin)
}

interface DownloadResponse {
  redirected: boolean
  headers: { get(name: string): string | null }
}

/** Whether a download was redirected to a web page in place of its file, as a captive portal does. */
export function isPortalPage(url: string, { redirected, headers }: DownloadResponse): boolean {
  const isHtml = /^\s*(text\/html|application\/xhtml\+xml)/i.test(headers.get('content-type') ?? '')
  return redirected && isHtml && !/\.([sx]?html?|xht)$/i.test(url.split(/[?#]/)[0])
}
