/*
 * Tests the app service together with the watchers of the screen and the connection. Timers are
 * faked before each test, so delays pass only through `advanceTimersByTime`, and a watcher must be
 * started after that. Window events stand for changes of the device, while spies supply the state
 * that the watchers then read.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { watchConnection } from './connection'
import { qxCoreEventOnlineStatusChanged } from './events'
import { watchScreen } from './screen'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('refuses stores without a name or key, and a second one of the same name', () => {
  const { $qxApp: app } = bootForTest()
  // Booting has registered stores already; slicing them off leaves just what this call added.
  // `config` is refused because that name is taken.
  const known = app.getSchema().stores.length
  app.registerStores([
    { name: '', keyPath: 'id' },
    { name: 'keyless', keyPath: '' },
    { name: 'config', keyPath: 'other' },
    { name: 'good', keyPath: ['a', 'b'] },
  ])
  expect(app.getSchema().stores.slice(known)).toEqual([{ name: 'good', keyPath: ['a', 'b'] }])
})

test('the body has the "tablet" class while the window is wide enough', () => {
  const qx = bootForTest()
  const isTablet = vi.spyOn(qx.$qxApp, 'isTablet').mockReturnValue(true)
  watchScreen(qx)
  expect(document.body.classList).toContain('tablet')
  isTablet.mockReturnValue(false)
  window.dispatchEvent(new Event('resize'))
  expect(document.body.classList).not.toContain('tablet')
})

test('an unfinished SSO login times out after ten seconds', async () => {
  const { $qxApp: app } = bootForTest()
  app.startSSOAuthentication()
  vi.advanceTimersByTime(9999)
  expect(app.isSSOAuthenticationOngoing()).toBe(true)
  // Start waiting while the login is still ongoing, so that the last millisecond, 9999 + 1, has to
  // release it.
  const waiting = app.waitForSSOAuthentication()
  vi.advanceTimersByTime(1)
  await waiting
  expect(app.isSSOAuthenticationOngoing()).toBe(false)
})

test('stores a redirect', () => {
  const { $qxApp: app } = bootForTest()
  app.storeRedirect('site', 'site.mod_forum', { courseid: 5 })
  expect(app.getRedirect()).toMatchObject({ siteid: 'site', params: { courseid: 5 } })
  // Empty values replace the stored redirect, which is how it is cleared.
  app.storeRedirect('', '', '')
  expect(app.getRedirect()).toMatchObject({ siteid: '', state: '' })
})

test('a machine that never had a network still reaches localhost', () => {
  const { $qxApp: app } = bootForTest()
  const sites = ['http://localhost:8100/kelvra', 'https://a.org']
  const reached = () => sites.filter((site) => app.isOnline(site))
  // Having been online once changes the answer for localhost, as the last step shows, so forget
  // what earlier tests left in the session.
  sessionStorage.clear()
  const hasNetwork = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  expect(reached()).toEqual([sites[0]])
  hasNetwork.mockReturnValue(true)
  expect(reached()).toEqual(sites)
  hasNetwork.mockReturnValue(false)
  expect(reached()).toEqual([])
  hasNetwork.mockRestore()
})

test('announces the final state of a flapping connection', () => {
  const qx = bootForTest()
  let online = true
  vi.spyOn(qx.$qxApp, 'isOnline').mockImplementation(() => online)
  const announced: boolean[] = []
  qx.$qxEvents.on(qxCoreEventOnlineStatusChanged, (state) => announced.push(state))
  watchConnection(qx)
  const change = (state: boolean) => {
    // Set the state before the event, since the watcher asks `isOnline` and not the event.
    online = state
    window.dispatchEvent(new Event(state ? 'online' : 'offline'))
  }

  change(false)
  vi.advanceTimersByTime(1000)
  expect(announced).toEqual([false])
  change(true)
  change(false)
  change(true)
  // The flapping ends online. Nothing is announced 3999 ms after the last change, but by 5000 ms
  // the state is, once.
  vi.advanceTimersByTime(3999)
  expect(announced).toEqual([false])
  vi.advanceTimersByTime(1001)
  expect(announced).toEqual([false, true])
  vi.advanceTimersByTime(60000)
  expect(announced).toEqual([false, true])

  // This "online" is announced just before the connection breaks again, so the next lasting one must be, too.
  announced.length = 0
  change(true)
  vi.advanceTimersByTime(300)
  change(false)
  vi.advanceTimersByTime(1700)
  expect(announced).toEqual([true])
  // The break in between was never announced, so two equal states follow each other here.
  change(true)
  vi.advanceTimersByTime(60000)
  expect(announced).toEqual([true, true])
})
