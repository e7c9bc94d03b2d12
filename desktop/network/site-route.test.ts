import { expect, onTestFinished, test } from 'vitest'
import { fetch } from 'undici'
import { createDispatcher } from './site-route.ts'
import { serve } from '../testing/serve.ts'

test('sites are asked through the proxy of the network, this machine is not', async () => {
  const proxy = await serve((request, response) => response.end(`proxy for ${request.url}`))
  const own = await serve((request, response) => response.end(`own ${request.url}`))
  const dispatcher = createDispatcher({ HTTP_PROXY: new URL(proxy).host, no_proxy: 'near.test' })
  onTestFinished(() => dispatcher.close())
  const ask = async (url: string) => (await fetch(url, { dispatcher })).text()
  expect(await ask('http://site.test/a')).toBe('proxy for http://site.test/a')
  expect(await ask(`${own}/a`)).toBe('own /a')
  await expect(ask('http://near.test/a')).rejects.toThrow()
})
