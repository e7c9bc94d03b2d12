import { EnvHttpProxyAgent } from 'undici'

/** What browsers reach without a proxy, too. */
const thisMachine = ['localhost', '127.0.0.1', '[::1]']

/** The way to sites: through the network's proxy where the environment names one. */
export function findRoute(environment = process.env): EnvHttpProxyAgent {
  const read = (name: string) => environment[name] || environment[name.toUpperCase()]
  const noProxy = read('no_proxy')
  return new EnvHttpProxyAgent({
    httpProxy: toAddress(read('http_proxy')),
    httpsProxy: toAddress(read('https_proxy')),
    // Proxies open tunnels for secure connections only.
    proxyTunnel: false,
    noProxy: noProxy === '*' ? noProxy : [noProxy, ...thisMachine].join(','),
  })
}

/** Many systems name the proxy by its host and port alone. */
function toAddress(proxy: string | undefined): string | undefined {
  return proxy && !proxy.includes('://') ? `http://${proxy}` : proxy
}
