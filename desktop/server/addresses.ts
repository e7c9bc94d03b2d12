/**
 * The browser maps these names to the main process's own server, whose port changes with every start.
 * The page's origin, and so everything it stores, stays the same.
 */
export const pageHost = 'variruzududa.localhost'
export const pageOrigin = `http://${pageHost}`

/** Another site in the browser's eyes: its pages run in a process of their own and share no cookies. */
export const contentHost = 'variruzududa-content.localhost'

export function resolverRules(port: number): string {
  // Cookies go to every port of a host, and on this machine somebody else may listen there.
  return [pageHost, `*.${pageHost}`, `*.${contentHost}`]
    .flatMap((name) => [`MAP ${name}:80 127.0.0.1:${port}`, `MAP ${name} ~NOTFOUND`])
    .join(', ')
}

export function contentOrigin(label: string): string {
  return `http://${label}.${contentHost}`
}

type Destination = { kind: 'page' | 'calls' } | { kind: 'content'; label: string }

/**
 * What a request is for. Any other name is refused, so that no page of the web can reach the server by
 * pointing its own name at this machine.
 */
export function readHost(host: string | undefined): Destination | undefined {
  if (host === pageHost) return { kind: 'page' }
  const [, label, rest] = host?.match(/^([\w-]+)\.(.+)$/) ?? []
  if (rest === pageHost) return { kind: 'calls' }
  if (label && rest === contentHost) return { kind: 'content', label }
  return undefined
}
