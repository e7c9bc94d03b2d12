/**
 * Chromium's host resolver rules map these names to the main process's server, whose port changes at
 * every start. So the page's origin, and with it its storage, stays the same.
 */
export const pageHost = 'variruzududa.localhost'
export const pageOrigin = `http://${pageHost}`

/** Cross-site to the page, so downloaded pages get their own renderer process and no cookies. */
export const contentHost = 'variruzududa-content.localhost'

export function resolverRules(port: number): string {
  // Cookies ignore the port, and another local program could listen on any other one.
  return [pageHost, `*.${pageHost}`, `*.${contentHost}`]
    .flatMap((name) => [`MAP ${name}:80 127.0.0.1:${port}`, `MAP ${name} ~NOTFOUND`])
    .join(', ')
}

export function contentOrigin(label: string): string {
  return `http://${label}.${contentHost}`
}

type Destination = { kind: 'page' | 'calls' } | { kind: 'content'; label: string }

/** Routes by the Host header. Unknown names are refused, which prevents DNS rebinding. */
export function readHost(host: string | undefined): Destination | undefined {
  if (host === pageHost) return { kind: 'page' }
  const [, label, rest] = host?.match(/^([\w-]+)\.(.+)$/) ?? []
  if (rest === pageHost) return { kind: 'calls' }
  if (label && rest === contentHost) return { kind: 'content', label }
  return undefined
}
