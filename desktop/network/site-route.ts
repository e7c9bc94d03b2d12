import { EnvHttpProxyAgent } from 'undici'
import { createSecureContext } from './authorities.ts'

/** Loopback hosts bypass the proxy, as in browsers. */
const loopbackHosts = ['localhost', '127.0.0.1', '[::1]']

/** The undici dispatcher for site requests; it honours HTTP_PROXY, HTTPS_PROXY and NO_PROXY. */
export function createDispatcher(environment = process.env): EnvHttpProxyAgent {
  const read = (name: string) => environment[name] || environment[name.toUpperCase()]
  const noProxy = read('no_proxy')
  const connect = { secureContext: createSecureContext(environment) }
  return new EnvHttpProxyAgent({
    connect,
    proxyTls: connect,
    httpProxy: toAddress(read('http_proxy')),
    httpsProxy: toAddress(read('https_proxy')),
    // Most proxies allow CONNECT only for https.
    proxyTunnel: false,
    noProxy: noProxy === '*' ? noProxy : [noProxy, ...loopbackHosts].join(','),
  })
}

/** The variable often holds just "host:port". */
function toAddress(proxy: string | undefined): string | undefined {
  return proxy && !proxy.includes('://') ? `http://${proxy}` : proxy
}
