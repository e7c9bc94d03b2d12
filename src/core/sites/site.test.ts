/*
 * Checks what a `Site` answers from its own fields, when its token goes into an address, how it
 * asks the mobile plug-in, and how it opens pages signed in. Questions about fields go to an
 * object made by hand, while settings and page opening use a practice site after `signIn`. The
 * services in `qx` are shared between tests, so spies on them have to be undone after each one. In
 * the two tests that open pages the order of calls matters, because a key or session left by one
 * call decides what the next one opens.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { core } from '@/core'
import { bootForTest } from '@/testing/boot'
import { openPracticeSite, practiceSite } from '@/testing/practice-site'
import { signIn } from '@/testing/signed-in'
import { judgeLocalMobile } from './sign-in/local-mobile'
import type { InAppOptions } from './accounts/auto-login'
import type { SiteInfo } from './types'

const qx = bootForTest({ modules: core })
const infos = {
  userid: 5,
  siteurl: 'https://school.test/learn',
  functions: [{ name: 'core_a' }, { name: 'local_mobile_core_b' }],
  advancedfeatures: [{ name: 'messaging', value: 0 }],
} as SiteInfo

/**
 * The address here differs from the `siteurl` in `infos`, so the site knows two addresses of its
 * own, and the token may go to either.
 */
const makeSite = (config?: Record<string, string>) =>
  qx.$qxSitesFactory.makeSite(undefined, 'http://10.0.0.1', 'secret', infos, 'private', config)

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test('offers a function also when only the plug-in does', () => {
  const site = makeSite()
  expect(['core_a', 'core_b', 'core_c'].map((name) => site.wsAvailable(name))).toEqual([
    true,
    true,
    false,
  ])
  // Without the prefix check only the bare name counts, and `infos` has this function under its
  // prefixed name alone.
  expect(site.wsAvailable('core_b', false)).toBe(false)
  expect(site.checkIfAppUsesLocalMobile()).toBe(true)
})

test('an advanced feature that the site does not report gives any default back', () => {
  const asked = ['messaging', 'blogs'].map((name) =>
    makeSite().canUseAdvancedFeature(name, 'unknown'),
  )
  // The reported value 0 becomes false and the default is ignored; "blogs" is not in the list, so
  // the default comes back as it is, even though it is a string.
  expect(asked).toEqual([false, 'unknown'])
})

test('a feature is disabled only by an exact entry in the list', () => {
  // The list is split at commas without trimming: the last entry is " menu_c" with its space,
  // which does not equal "menu_c".
  const site = makeSite({ tool_mobile_disabledfeatures: 'menu_grades,menu_b, menu_c' })
  const isOff = (name: string) => site.isFeatureDisabled(name)
  expect(['menu_grades', 'menu_b', 'menu_c', 'menu_', 'menu'].map(isOff)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
  expect(makeSite().isFeatureDisabled('menu_grades')).toBe(false)
  expect(site.canUseAdvancedFeature('messaging')).toBe(false)
  expect(site.canUseAdvancedFeature('unknown', false)).toBe(false)
  expect(site.canUseAdvancedFeature('unknown')).toBe(true)
})

test.each([
  ['http://10.0.0.1/pluginfile.php/1/a.png', true],
  ['https://www.school.test/learn/pluginfile.php/1/a.png', true],
  ['https://school.test/pluginfile.php/1/a.png', false],
  ['https://evil.test/pluginfile.php?u=http://10.0.0.1/', false],
  ['http://10.0.0.1.evil.test/pluginfile.php/1/a.png', false],
])('the token leaves for %s: %s', (url, isSent) => {
  expect(makeSite().fixPluginfileURL(url).includes('token=secret')).toBe(isSent)
})

test('an add-on gets the address of a file with the token that it gives', async () => {
  const file = `${(await signIn(qx)).getURL()}/pluginfile.php/1/a.png`
  expect(qx.$qxUtil.fixPluginfileURL(file, 'T')).toContain(
    '/webservice/pluginfile.php/1/a.png?token=T',
  )
  expect(qx.$qxUtil.fixPluginfileURL(file)).toBe('')
})

test('reads its settings, or the one that is asked for', async () => {
  const site = await signIn(qx)
  expect(await site.getConfig()).toMatchObject({ numsections: '1', newsitems: '3' })
  expect(await site.getConfig('newsitems')).toBe('3')
  // The rejection carries no reason, so a caller cannot show it as an error text.
  await expect(site.getConfig('none')).rejects.toBeUndefined()
})

// With code 2 the service passed in is added and `coresupported` turns from 1 into true, unless
// there is an error, which gives a failure instead. Code 3 ends as a plain 0, and an empty answer
// as 0 with a warning.
test.each([
  [
    { code: 2, coresupported: 1 },
    { code: 2, service: 's', coresupported: true },
  ],
  [{ code: 3, error: 'x' }, { code: 0 }],
  [
    { code: 2, error: 'x' },
    { code: 2, failure: 'qx.login.webservicesnotenabled' },
  ],
  [
    { code: 9, error: 'x' },
    { code: 9, failure: 'qx.core.unexpectederror' },
  ],
  [{}, { code: 0, warning: 'qx.login.localmobileunexpectedresponse' }],
])("the plug-in's answer %j comes to %j", (answer, verdict) => {
  expect(judgeLocalMobile(answer, 's')).toEqual(verdict)
})

test('a site that insists on its other address is asked there', async () => {
  const asked: string[] = []
  vi.spyOn(qx.$qxHttp, 'post').mockImplementation(async (url) => {
    asked.push(url)
    const isRight = url.startsWith('https://www.')
    const data = isRight ? { code: 1 } : { error: 'No', errorcode: 'requirecorrectaccess' }
    return { status: 200, statusText: '', headers: {}, data: data as never }
  })
  const site = qx.$qxSitesFactory.makeSite(undefined, 'https://school.test')
  expect(await site.checkLocalMobilePlugin()).toMatchObject({ code: 1 })
  // The check hands back the address that answered, and the site keeps it for later calls.
  expect(site.getURL()).toBe('https://www.school.test')
  expect(asked).toHaveLength(2)
})

test('the plug-in is missed when it is there but the token is not its own', async () => {
  const academy = await openPracticeSite('academy')
  const site = await signIn(qx, 'student', academy)
  expect(await site.checkIfLocalMobileInstalledAndNotUsed()).toMatchObject({ code: 2 })
  const college = await signIn(qx)
  // The same empty rejection comes from a token that already uses the plug-in and from a check
  // that names no service.
  await expect(college.checkIfLocalMobileInstalledAndNotUsed()).rejects.toBeUndefined()
})

test('opens pages signed in, with one key in six minutes, and other sites plainly', async () => {
  const opened: string[] = []
  vi.spyOn(qx.$qxUtil, 'openInBrowser').mockImplementation((url) => void opened.push(url))
  vi.spyOn(qx.$qxUtil, 'showModalLoading').mockReturnValue({ dismiss() {} })
  const site = await signIn(qx)
  // The space and the "&" show whether the page is encoded as one parameter: it has to come back
  // unchanged as `urltogo`.
  const page = `${practiceSite.url}/course/view.php?id=2&x=a b`
  await site.openInBrowserWithAutoLogin(page)
  const { searchParams, pathname } = new URL(opened[0])
  expect(pathname).toMatch(/autologin\.php$/)
  expect(Object.fromEntries(searchParams)).toEqual({
    userid: String(site.getUserId()),
    key: expect.any(String),
    urltogo: page,
  })

  // Read before the clock is mocked, so that both later times count from the same moment: 100 and
  // then 400 seconds, not 500.
  const now = qx.$qxWS.getSiteTime(practiceSite.url)
  const later = (seconds: number) =>
    vi.spyOn(qx.$qxWS, 'getSiteTime').mockReturnValue(now + seconds)
  later(100)
  await site.openInBrowserWithAutoLoginIfSameSite(page)
  later(400)
  await site.openInBrowserWithAutoLoginIfSameSite('https://other.test/')
  await site.openInBrowserWithAutoLoginIfSameSite(page)
  // At the end of a session the next user may sign in to the same browser, so a new key is needed.
  qx.$qxUtil.endSession()
  // The clock still stands at 400 seconds, as for the previous key, so only the ended session can
  // be the reason for a new one.
  await site.openInBrowserWithAutoLogin(page)
  const withKey = expect.stringContaining('key=')
  expect(opened.slice(1)).toEqual([page, 'https://other.test/', withKey, withKey])
})

test('the in-app browser asks for a key per session, and shows no page to another account', async () => {
  const opened: string[] = []
  const open = (url: string, options?: InAppOptions) => {
    const clears = options?.clearsessioncache === 'yes' ? 'cleared: ' : ''
    opened.push(clears + new URL(url).pathname.split('/').at(-1))
    return { addEventListener() {} }
  }
  const services = { $qxEmulatorInAppBrowser: { open } }
  const app = bootForTest({ modules: core, services })
  const site = await signIn(app)
  const page = `${practiceSite.url}/course/view.php?id=2`
  await site.openInAppWithAutoLogin(page)
  // The first call has left a session in the in-app browser, so the page itself opens this time.
  await site.openInAppWithAutoLogin(page)
  app.$qxUtil.openInApp(`${practiceSite.url}/launch.php`, { clearsessioncache: 'yes' })
  await site.openInAppWithAutoLogin(page)
  // `splice(0)` also empties the list, so the last expectation sees only what is opened from here
  // on.
  expect(opened.splice(0)).toEqual([
    'autologin.php',
    'view.php',
    'cleared: launch.php',
    'autologin.php',
  ])

  const other = await signIn(app, 'teacher')
  // Leaving out the second argument drops the private token. This account then gets no key, and
  // its page opens plainly, but only after the first user's session has been cleared.
  other.setToken(other.getToken())
  await other.openInAppWithAutoLogin(page)
  await site.openInAppWithAutoLogin(page)
  await site.openInAppWithAutoLogin(page)
  expect(opened).toEqual(['cleared: view.php', 'cleared: autologin.php', 'view.php'])
})
