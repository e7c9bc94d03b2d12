/*
 * Checks which requests `findRoute` sends through a proxy, using two local servers that echo the
 * address from the request line. A proxy is asked for the full URL, a site itself only for the
 * path, so the answer shows which way a request went.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { fetch } from 'undici'
import { findRoute } from './site-route.ts'

/** A server that answers with the address that it was asked for. */
async function echo(): Promise<string> {
  const server = createServer((request, answer) => answer.end(request.url)).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  onTestFinished(() => void server.close())
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('sites are asked through the proxy of the network, this machine is not', async () => {
  const [proxy, own] = [await echo(), await echo()]
  const dispatcher = findRoute({ HTTP_PROXY: proxy, no_proxy: 'near.test' })
  onTestFinished(() => dispatcher.close())
  const ask = async (url: string) => (await fetch(url, { dispatcher })).text()
  expect(await ask('http://site.test/a')).toBe('http://site.test/a')
  expect(await ask(`http://${own}/a`)).toBe('/a')
  // `no_proxy` sends this one past the proxy, and names under `.test` resolve nowhere.
  await expect(ask('http://near.test/a')).rejects.toThrow()
})
