/*
 * Runs a real `Opening` against faked services and checks which of them an address or a file ends
 * up at. `begin` builds a fresh set and hands back the fakes to inspect; its `isDesktop` flag
 * switches between the desktop and a plain browser, while the phone is never chosen. Some tests of
 * the plain browser also spy on `window.open` or on the click of a link. `Opening` remembers the
 * last address, so the order of calls within a test matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { Log } from '@/kernel/log'
import { boot } from '@/kernel/module'
import type { InAppWindowListener } from './in-app-window'
import { Events } from '@/core/events'
import { Opening, qxCoreEventInAppBrowserExit, qxCoreEventInAppBrowserLoadStart } from './opening'

function begin({ isDesktop = true } = {}) {
  const host = { call: vi.fn(async (_operation: string, _input?: unknown) => true) }
  const inAppWindow = {
    listeners: {} as Record<string, InAppWindowListener>,
    addEventListener(event: string, listener: InAppWindowListener) {
      this.listeners[event] = listener
    },
    close: vi.fn(),
  }
  const browser = { open: vi.fn((_url: string) => inAppWindow) }
  const launches = { notify: vi.fn() }
  // Resolves, which `openWindow` takes as the user's consent.
  const showConfirm = vi.fn(async (_question: string) => {})
  const showErrorModal = vi.fn()
  const site = { getId: () => 'ann', openInBrowserWithAutoLoginIfSameSite: vi.fn() }
  // The one file that `getFile` below finds, under the path `a.txt`; other paths reject. The
  // system is given `fullPath`, while a download takes the name of the `File`.
  const ownFile = { fullPath: '/home/ann/app/a.txt', file: async () => new File(['a'], 'a.html') }
  const qx = boot([{ name: 'test', services: { $qxEvents: Events, $qxLog: Log } }], {
    $qxApp: { isDesktop: () => isDesktop, isDevice: () => false },
    $qxEmulatorInAppBrowser: browser,
    $qxFS: { getFile: async (path: string) => (path === 'a.txt' ? ownFile : Promise.reject()) },
    $qxHost: host,
    $qxSitesManager: { forCurrentUser: (work: Promise<unknown>) => work },
    $qxLang: {
      instant: (key: string) => key,
      translateAndReject: (key: string) => Promise.reject(key),
    },
    $qxSite: site,
    $qxURLDelegate: launches,
    $qxUtil: { showConfirm, showErrorModal },
    $qxWS: { getRemoteFileMimeType: async () => 'application/x-asked' },
    qxCoreConfigConstants: { customurlscheme: 'ownapp' },
  })
  const opening = new Opening(qx)
  return { qx, host, browser, launches, showConfirm, showErrorModal, site, inAppWindow, opening }
}

// The spies sit on `window` and on the prototype of links, which the tests share, so they would
// leak into the next test.
afterEach(() => {
  vi.restoreAllMocks()
})

test('the system opens only files of the application', async () => {
  const { host, opening } = begin()
  await opening.openFile('a.txt')
  expect(host.call).toHaveBeenCalledExactlyOnceWith('openItem', '/home/ann/app/a.txt')
  await expect(opening.openFile('file:///etc/passwd')).rejects.toBe('qx.core.erroropenfilenoapp')
  expect(host.call).toHaveBeenCalledOnce()
  // `a.txt` counts as new here because another path was opened in between. Straight after the
  // first call it would be a repeat, which resolves without asking the host.
  host.call.mockResolvedValue(false)
  await expect(opening.openFile('a.txt')).rejects.toBe('qx.core.erroropenfilenoapp')
})

test('a file that was waited for does not open for the next user', async () => {
  const { host, opening } = begin()
  // The path belongs to `ben` while `getId` gives `ann`, so `openFile` resolves early instead of
  // rejecting.
  await opening.openFile('sites/ben/filepool/a.txt')
  expect(host.call).not.toHaveBeenCalled()
})

test('a plain browser downloads a file whose scripts would run on our origin', async () => {
  const { opening } = begin({ isDesktop: false })
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const saved = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  await opening.openFile('a.txt')
  expect(open).not.toHaveBeenCalled()
  // The mocked click records the link as its `this`, which is how the test reaches an element that
  // is never added to the page.
  expect(saved.mock.contexts[0]).toHaveProperty('download', 'a.html')
})

test.each([
  'https://a.org/a',
  'ftp://a.org/b',
  'mailto:ann@a.org',
  'tel:1',
  'geo:1,2',
  'webcal://a.org/b.ics',
])('the system opens %s', (url) => {
  const { host, opening } = begin()
  opening.openInBrowser(url)
  // No waiting is needed, since `openInBrowser` reaches the host before the first `await`.
  expect(host.call).toHaveBeenCalledExactlyOnceWith('openExternal', url)
})

test('a double click opens an address or a file once', async () => {
  const { host, opening } = begin()
  // Only the latest address is remembered, for 1000 ms. Of the four calls, the second and the
  // fourth match the one before and are dropped, while the third brings a new address.
  for (const open of [
    () => opening.openInBrowser('https://a.org/a'),
    () => opening.openFile('a.txt'),
  ])
    await Promise.all([open(), open()])
  expect(host.call.mock.calls.map(([operation]) => operation)).toEqual(['openExternal', 'openItem'])
})

test('a plain browser opens no address in the application’s window', () => {
  const { opening } = begin({ isDesktop: false })
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  opening.openInBrowser('mailto:ann@a.org')
  // With `noopener` the browser returns null even on success, so `openWindow`, which reads null as
  // blocked, would ask the user for no reason.
  expect(open).toHaveBeenCalledExactlyOnceWith('mailto:ann@a.org', '_blank', 'noopener')
})

test('a window that the browser blocks, since the click is too old, opens after another one', async () => {
  const { opening, showConfirm } = begin({ isDesktop: false })
  const tab = { opener: window } as unknown as Window
  const open = vi.spyOn(window, 'open').mockReturnValueOnce(null).mockReturnValueOnce(tab)
  opening.openInBrowser('https://a.org/a')
  // `openInBrowser` does not return the promise of `openWindow`, so the test polls until the
  // second attempt.
  await vi.waitFor(() => expect(open).toHaveBeenCalledTimes(2))
  expect(showConfirm).toHaveBeenCalledExactlyOnceWith('qx.core.openinbrowser')
  expect(tab.opener).toBeNull()
})

test.each([
  ['file:///etc/passwd', 1],
  ['data:text/html,a', 1],
  ['ms-other:b', 1],
  ['', 1],
  ['about:blank', 0],
  ['javascript:alert(1)', 0],
])('nothing opens "%s", and the user is told unless it is a blank window', (url, messages) => {
  const { host, browser, showErrorModal, opening } = begin()
  // The empty address equals the initial last one, but that has the time -Infinity. The gap is
  // then infinite and not below 1000, so this first call is no repeat.
  opening.openInBrowser(url)
  expect(showErrorModal).toHaveBeenCalledTimes(messages)
  // Local files are left out since `openInApp` accepts them. For the others it returns undefined,
  // without a message.
  if (!url.startsWith('file')) opening.openInApp(url)
  expect(host.call).not.toHaveBeenCalled()
  expect(browser.open).not.toHaveBeenCalled()
})

test('a custom scheme URL is handled inside the application', () => {
  const { host, launches, opening } = begin()
  opening.openInBrowser('ownapp://link=https://school.org')
  expect(launches.notify).toHaveBeenCalledWith('ownapp://link=https://school.org')
  expect(host.call).not.toHaveBeenCalled()
})

test('the in-app browser triggers load and exit events', () => {
  const { qx, host, inAppWindow, opening } = begin()
  const events: unknown[] = []
  qx.$qxEvents.on(qxCoreEventInAppBrowserLoadStart, ({ url }) => events.push(url))
  qx.$qxEvents.on(qxCoreEventInAppBrowserExit, () => events.push('exit'))
  // Nothing is open yet, so this must not fail, and without `closeAll` it does not reach the host.
  opening.closeInAppBrowser()
  opening.openInApp('https://school.org/login')
  inAppWindow.listeners.loadstart({ url: 'ownapp://token=a' })
  opening.closeInAppBrowser(true)
  expect(inAppWindow.close).toHaveBeenCalledOnce()
  expect(host.call).toHaveBeenCalledWith('closeSecondaryWindows')
  // The listener outlives `closeInAppBrowser`, so an exit reported after closing still triggers
  // the event.
  inAppWindow.listeners.exit({ url: '' })
  expect(events).toEqual(['ownapp://token=a', 'exit'])
})

test('a window opens only on a file that it can show', async () => {
  const { browser, opening } = begin()
  await opening.openOnlineFile('https://school.org/a.pdf')
  expect(browser.open).toHaveBeenCalledExactlyOnceWith('https://school.org/a.pdf')
  const failure = opening.openOnlineFile('https://school.org/a.docx')
  await expect(failure).rejects.toBe('qx.core.erroropenfilenoapp')
  expect(browser.open).toHaveBeenCalledOnce()
})

test('a plain browser opens a file signed in to the site, as its history would keep a token', async () => {
  const { site, opening } = begin({ isDesktop: false })
  // This path returns before the check for repeats and before a type is looked up.
  await opening.openOnlineFile('https://school.org/a.mp4')
  expect(site.openInBrowserWithAutoLoginIfSameSite).toHaveBeenCalledWith('https://school.org/a.mp4')
})

test('a site is asked for the type of a file only when its address does not tell', async () => {
  const { opening } = begin()
  expect(await opening.getMimeTypeFromUrl('https://school.org/a.pdf')).toBe('application/pdf')
  // There is no extension to guess from, so the answer comes from `$qxWS`.
  expect(await opening.getMimeTypeFromUrl('https://school.org/a')).toBe('application/x-asked')
})
