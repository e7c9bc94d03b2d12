/*
 * Checks the order in which `HostLink` sends queued calls, against a mocked `fetch` that records
 * each input and answers only when told to.
 */
import { expect, test, vi } from 'vitest'
import { HostLink } from './host-link'

test('the latest of many calls goes first, as the user may be waiting for it', async () => {
  const answers: (() => void)[] = []
  const sent: unknown[] = []
  vi.spyOn(window, 'fetch').mockImplementation((_, { headers } = {}) => {
    sent.push(new Headers(headers).get('X-Host-Input'))
    return new Promise((resolve) => answers.push(() => resolve(new Response('{"result":1}\n'))))
  })
  const link = new HostLink('secret')
  const calls = Array.from({ length: 200 }, (_, number) => link.call('http', number))
  const waiting = sent.length
  expect(waiting).toBeLessThan(200)
  // One answer frees one slot, and the newest waiting call, with input 199, takes it.
  answers[0]()
  await calls[0]
  await expect.poll(() => sent[waiting]).toBe('199')
})
