/**
 * Chromium's host resolver rules map these names to the main process's server, whose port changes at
 * every start. So the page's origin, and with it its storage, stays the same.
 */
export const pageHost = 'variruzududa.localhost'
export const pageOrigin = `http://${pageHost}`

/**
 * Ends the host names of downloaded pages. Each folder is a site of its own, cross-site to the page and
 * to the others, so it gets its own renderer process and shares no cookies.
 */
export const contentSuffix = '-variruzududa-content.localhost'

export function resolverRules(port: number): string {
  // Maps port 80 only. Cookies ignore the port, so another local program could get them on any other one.
  return [pageHost, `*.${pageHost}`, `*${contentSuffix}`]
    .flatMap((name) => [`MAP ${name}:80 127.0.0.1:${port}`, `MAP ${name} ~NOTFOUND`])
    .join(', ')
}

export function contentOrigin(label: string): string {
  return `http://${label}${contentSuffix}`
}

type Destination = { kind: 'page' | 'calls' } | { kind: 'content'; label: string }

/** Routes by the Host header. Unknown names are refused, which prevents DNS rebinding. */
export function readHost(host: string | undefined): Destination | undefined {
  if (host === pageHost) return { kind: 'page' }
  if (host?.endsWith(contentSuffix)) {
    return { kind: 'content', label: host.slice(0, -contentSuffix.length) }
  }
  return /^[\w-]+\.(.+)$/.exec(host ?? '')?.[1] === pageHost ? { kind: 'calls' } : undefined
}
