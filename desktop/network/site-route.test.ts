/*
 * Checks how the dispatcher routes requests and whom it trusts, with local servers in place of the
 * proxy and the site. Each dispatcher gets its own environment object, so the variables of the
 * machine play no part.
 */
import { readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { fetch } from 'undici'
import { createDispatcher } from './site-route.ts'
import { serve } from '../testing/serve.ts'

test('sites are asked through the proxy of the network, this machine is not', async () => {
  const proxy = await serve((request, response) => response.end(`proxy for ${request.url}`))
  const own = await serve((request, response) => response.end(`own ${request.url}`))
  // The host is given without a scheme, and the two variables differ in case; both spellings have
  // to work.
  const dispatcher = createDispatcher({ HTTP_PROXY: new URL(proxy).host, no_proxy: 'near.test' })
  onTestFinished(() => dispatcher.close())
  const ask = async (url: string) => (await fetch(url, { dispatcher })).text()
  expect(await ask('http://site.test/a')).toBe('proxy for http://site.test/a')
  expect(await ask(`${own}/a`)).toBe('own /a')
  // The proxy would have answered. A direct connection fails, because names under `.test` do not
  // resolve.
  await expect(ask('http://near.test/a')).rejects.toThrow()
})

test.skipIf(process.platform !== 'linux')(
  'a site is trusted when the system trusts its authority',
  async () => {
    // One file holds the key and the certificate, and serves below as the trusted bundle too.
    const file = fileURLToPath(new URL('../testing/localhost.pem', import.meta.url))
    const pem = readFileSync(file, 'utf8')
    const server = createServer({ key: pem, cert: pem }, (_, response) => response.end('a school'))
    await new Promise<void>((resolve) => server.listen(0, resolve))
    onTestFinished(() => void server.close())
    const url = `https://localhost:${(server.address() as AddressInfo).port}`
    const ask = async (environment: NodeJS.ProcessEnv) => {
      // Certificates are read when a dispatcher is made, so each environment needs a new one.
      const dispatcher = createDispatcher(environment)
      onTestFinished(() => dispatcher.close())
      return (await fetch(url, { dispatcher })).text()
    }
    expect(await ask({ SSL_CERT_FILE: file })).toBe('a school')
    await expect(ask({})).rejects.toThrow()
  },
)
