/*
 * Checks how launch URLs travel from the page's global handler to the registered observers: in
 * what order, how often, and without leaving a trace in the log.
 */
import { expect, test, vi } from 'vitest'
import { makeMachine, startOn } from '@/testing/machine'

test('an address is offered in order until somebody claims it', () => {
  const { $qxURLDelegate: urls } = startOn(makeMachine())
  const heard: string[] = []
  // The comma expression records the call and then returns false, which leaves the URL to the next
  // observer.
  urls.register('login', (url) => (heard.push(`old login ${url}`), false))
  urls.register('links', (url) => (heard.push(`links ${url}`), url === 'b'))
  // Claims every URL it gets, since push returns the new length, which is above zero.
  urls.register('last', (url) => heard.push(`last ${url}`))
  // Replaces the first function but keeps its place, because a Map keeps the position of a key
  // that is set again.
  urls.register('login', (url) => (heard.push(`login ${url}`), false))
  urls.notify('a')
  urls.notify('b')
  expect(heard).toEqual(['login a', 'links a', 'last a', 'login b', 'links b'])
})

test('the same address within three seconds of the last accepted one is one launch', async () => {
  const machine = makeMachine()
  const { $qxURLDelegate: urls } = startOn(machine)
  const observer = vi.fn()
  urls.register('links', observer)
  for (let i = 0; i < 3; i++) {
    urls.notify('a')
    await machine.clock.advance(2000)
  }
  // The calls come at 0, 2000 and 4000 ms. The second is dropped and does not extend the three
  // seconds, so the third is heard.
  expect(observer).toHaveBeenCalledTimes(2)
})

test('no address that may carry a login token reaches the log', () => {
  const written = (['debug', 'info', 'log', 'warn', 'error'] as const).map((level) =>
    vi.spyOn(console, level),
  )
  startOn(makeMachine())
  const page = window as { handleOpenURL?: (url: string) => void }
  page.handleOpenURL?.('app://token=secret')
  const lines = written.flatMap((log) => log.mock.calls.flat())
  // Shows that the spies do catch the log, without which the next check would prove nothing.
  expect(lines).toContain('App launched by URL.')
  expect(lines.join()).not.toContain('secret')
})
