/*
 * Clicks real anchors in the document and checks where `openLink` sends their addresses. The
 * services at the end of that route are fakes: those that open something add their name and
 * arguments to `opened`, and the content link handler adds what it accepts to `taken`.
 * `beforeEach` renews both lists and the services, so a test may change the sign-in state or
 * replace a fake before it calls `tap`.
 */
import { createApp, h } from 'vue'
import { IonContent, IonicVue } from '@ionic/vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { bootForTest } from '@/testing/boot'
import { makeLink, type LinkOptions } from './links'

const siteUrl = 'http://school.org/kelvra'
let isSignedIn: boolean
let opened: unknown[][]
/** What the application's own screens show. */
let taken: string[]
let qx: Services

/** Records each call under its name. */
const note =
  (name: string) =>
  async (...given: unknown[]) =>
    void opened.push([name, ...given])

beforeEach(() => {
  isSignedIn = true
  opened = []
  taken = []
  qx = bootForTest({
    services: {
      $qxSite: {
        getId: () => 'ana',
        // Read at each call, so a test can sign the user out after the services exist.
        isLoggedIn: () => isSignedIn,
        getURL: () => (isSignedIn ? siteUrl : undefined),
        openWithAutoLogin: note('login'),
        openWithAutoLoginIfSameSite: note('check'),
      },
      $qxContentLinksHelper: {
        // `push` returns the new length, which is at least 1, so an accepted address answers true.
        // Others answer false and go on to a browser.
        handleLink: async (url: string) => /^https?:.*\/mod\//.test(url) && !!taken.push(url),
      },
      $qxUtil: {
        openFile: note('file'),
        openInApp: note('app'),
        openInBrowser: note('browser'),
      },
    },
  })
})
afterEach(() => document.body.replaceChildren())

async function tap(address: string, options: LinkOptions = {}) {
  const link = document.createElement('a')
  link.setAttribute('href', address)
  document.body.append(link)
  makeLink(qx, link, options)
  link.click()
  // The fakes answer in microtasks, which all run before the next task.
  await new Promise((resolve) => setTimeout(resolve))
}

// Relative addresses start from the folder of `siteUrl`, even with a leading slash, and
// "//a.org/b" takes over its http. An encoded launch address is decoded just once: "%2526" becomes
// "%26", not "&". The last row is offered to the handler, which declines it.
test.each<[string, LinkOptions, unknown[]]>([
  ['https://a.org/b', {}, ['check', false, 'https://a.org/b']],
  ['/b', {}, ['check', false, `${siteUrl}/b`]],
  ['b.php?c', { inApp: true }, ['check', true, `${siteUrl}/b.php?c`]],
  ['//a.org/b', {}, ['check', false, 'http://a.org/b']],
  ['b', { autoLogin: 'yes' }, ['login', false, `${siteUrl}/b`]],
  ['b', { autoLogin: 'no' }, ['browser', `${siteUrl}/b`]],
  ['mailto:ana@a.org', { autoLogin: 'no', inApp: true }, ['browser', 'mailto:ana@a.org']],
  ['file:///kelvra/a.pdf', {}, ['file', 'file:///kelvra/a.pdf']],
  [
    'variruzududa://link=https://a.org/x?id=1&b=2',
    { inApp: true },
    ['check', true, 'https://a.org/x?id=1&b=2'],
  ],
  ['variruzududa://link=https//a.org/x', {}, ['check', false, 'https://a.org/x']],
  [
    'variruzududa://link=https%3A%2F%2Fa.org%2F%3Fb%3D%2526',
    {},
    ['check', false, 'https://a.org/?b=%26'],
  ],
  ['/grade/report', { captureLink: true }, ['check', false, `${siteUrl}/grade/report`]],
])('%s with %j opens as %j', async (address, options, answer) => {
  await tap(address, options)
  expect(opened).toEqual([answer])
})

test.each([
  ['/mod/forum/view.php', true, `${siteUrl}/mod/forum/view.php`],
  ['//a.org/mod/forum/view.php', true, 'http://a.org/mod/forum/view.php'],
  [
    'variruzududa://link=https://a.org/mod/forum/view.php',
    false,
    'https://a.org/mod/forum/view.php',
  ],
])('a screen of the application opens instead of %s', async (address, captureLink, page) => {
  // The launch URL reaches the handler even without `captureLink`, because `openLink` calls itself
  // with that option set.
  await tap(address, { captureLink })
  expect([opened, taken]).toEqual([[], [page]])
})

test('a text cannot launch the application', async () => {
  await tap('variruzududa://token=abc')
  // The launch prefix counts only at the start of the address, not further inside.
  await tap('variruzududa:@a.org/?variruzududa://link=/course/view.php?id=1')
  expect(opened).toEqual([])
})

test('nobody is signed in automatically before signing in', async () => {
  isSignedIn = false
  // The address is absolute because `getURL` gives no base while signed out.
  await tap('https://a.org/', { autoLogin: 'yes' })
  expect(opened).toEqual([['browser', 'https://a.org/']])
})

test('a local file that cannot be opened says why', async () => {
  const showErrorModal = vi.fn()
  Object.assign(qx.$qxUtil, { openFile: () => Promise.reject('No app found'), showErrorModal })
  await tap('file:///a.xyz')
  expect(showErrorModal).toHaveBeenCalledWith('No app found')
})

test('anchors scroll to their place on the screen', async () => {
  const place = h('a', { name: 'é.b', style: 'display: block; margin-top: 500px; height: 900px' })
  // The content is 1400 pixels high in a window of 300, so it can scroll the full 500 to the
  // anchor.
  const screen = createApp(() => h(IonContent, { style: 'height: 300px' }, () => place))
  screen.use(IonicVue).mount(document.body)
  const content = document.querySelector('ion-content')!
  const area = await content.getScrollElement()
  await vi.waitFor(() => expect(area.scrollHeight).toBeGreaterThan(1000))
  for (const address of ['#é.b', '#%C3%A9.b']) {
    // Without this the second address would pass on the position left by the first.
    area.scrollTop = 0
    await tap(address)
    await vi.waitFor(() => expect(area.scrollTop).toBe(500))
  }
  await tap('#missing')
  expect(area.scrollTop).toBe(500)
  screen.unmount()
})

test('texts open only screens whose parameters are ids', async () => {
  const go = vi.spyOn(qx.$qxNavigation, 'go').mockResolvedValue(true)
  const screen = async () => ({ default: {} })
  qx.$qxNavigation.states.add(
    { name: 'person', path: '/person', params: { id: null }, openedBy: 'texts', screen },
    { name: 'form', path: '/form', screen },
  )
  await tap('#/form?id=5')
  await tap('#/person?id=5&title=Log%20in')
  // The form does not declare that texts may open it, so only the person is opened, without the
  // undeclared title.
  expect(go.mock.calls).toEqual([['person', { id: '5' }]])
})

test('a click whose default is prevented, or a link without a URL, does nothing', async () => {
  // Capturing on the body comes before the link's own listener, which then finds the default
  // already prevented.
  document.body.addEventListener('click', (event) => event.preventDefault(), {
    capture: true,
    once: true,
  })
  await tap('https://a.org/')
  const around = vi.fn((event: Event) => event.preventDefault())
  document.body.addEventListener('click', around, { once: true })
  await tap('')
  // An empty address returns before `stopPropagation`, so the click still reaches the elements
  // around the link.
  expect(around).toHaveBeenCalled()
  expect(opened).toEqual([])
})

test('a link with an empty URL does not reload the application', async () => {
  // The body hears the click after the link, so the default must be prevented before `followLink`
  // first awaits anything.
  const prevented = new Promise<boolean>((resolve) =>
    document.body.addEventListener('click', (event) => resolve(event.defaultPrevented), {
      once: true,
    }),
  )
  await tap('')
  expect(await prevented).toBe(true)
})
