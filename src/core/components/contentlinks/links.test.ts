/*
 * Tests how links are matched to accounts and actions, and how launch URLs are parsed. Most tests
 * boot the application through `start`, with a fake sites manager, add handlers through `register`
 * and compare what the delegate or `handleLink` answers. The test of nested sites boots without
 * these replacements and stores its own accounts, and the table at the end calls `readLaunchLink`
 * directly.
 */
import { expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import type { SiteInfo } from '@/core/sites/types'
import { bootForTest } from '@/testing/boot'
import { readLaunchLink } from './launch-link'
import type { LinkOperations } from './handler'

const url = 'https://school.example/mod/quiz/view.php?id=5&courseid=7'

/** Boots the application with stored accounts that match the link. */
function start({ siteIds = ['a', 'b'], disabledIn = '', current = '' } = {}) {
  // One object serves all calls, because `handleLink` compares the user before and after its
  // look-up by identity. A new object for each call would look like a change of user, and the link
  // would be dropped.
  const user = current ? { getId: () => current } : undefined
  const sites = {
    getCurrentSite: () => user,
    getSiteIdsFromUrl: async () => siteIds,
    getSite: async () => ({ isLoggedOut: () => false }),
    isFeatureDisabled: async (_name: string, siteId: string) => siteId === disabledIn,
  }
  return bootForTest({ services: { $qxSitesManager: sites, $qxInitDelegate: silentStart } })
}

/**
 * Start-up processes are neither kept nor run, and `ready` resolves at once. `start` can name this
 * constant before its definition, since it reads it only when a test calls it.
 */
const silentStart = { registerProcess() {}, executeInitProcesses() {}, ready: async () => {} }

function register(
  qx: Services,
  name: string,
  {
    priority = 100,
    checkAllSites = false,
    ...operations
  }: Partial<LinkOperations> & {
    priority?: number
    checkAllSites?: boolean
  } = {},
) {
  // The given operations come last, so a test's own `getActions` replaces the default one, whose
  // message is the handler's name and so shows in the results who offered an action.
  const handler = qx.$qxContentLinkHandlerFactory.createChild(
    '/mod/quiz/view.php',
    '$feature',
    checkAllSites,
    { getActions: () => [{ message: name, action: () => {} }], ...operations },
  )
  qx.$qxContentLinksDelegate.registerLinkHandler(name, () => handler, priority)
}

/**
 * Reduces each action to its message and its joined sites, such as `['plain', 'a,b']`.
 */
const actionsOf = async (qx: Services) =>
  (await qx.$qxContentLinksDelegate.getActionsFor(url)).map(({ message, sites }) => [
    message,
    sites.join(),
  ])

test('a handler without isEnabled is enabled', async () => {
  const qx = start()
  // The explicit `undefined` matters: `Object.assign` copies it onto the handler, where it hides
  // the class's own method. Leaving the key out would test the default, which returns true.
  register(qx, 'plain', { isEnabled: undefined })
  expect(await actionsOf(qx)).toEqual([['plain', 'a,b']])
})

test('a link is offered by every handler that can, the lowest priority number first', async () => {
  const qx = start({ disabledIn: 'a' })
  register(qx, 'first account speaks for all')
  register(qx, 'each account', { checkAllSites: true, priority: 200 })
  register(qx, 'early', {
    priority: 50,
    checkAllSites: true,
    isEnabled: (siteId, _url, params) => siteId === 'b' && params.courseid === '7',
  })
  register(qx, 'broken', { checkAllSites: true, getActions: () => Promise.reject() })
  // The feature is off in "a". The first handler asks only about "a", so it loses "b" as well,
  // while "each account" keeps "b". "early" comes first by its priority of 50, although it was
  // registered later. The rejection of "broken" costs only its own actions.
  expect(await actionsOf(qx)).toEqual([
    ['early', 'b'],
    ['each account', 'b'],
  ])
  expect(qx.$qxContentLinksDelegate.getSiteUrl(url)).toBe('https://school.example')
})

test('a site in a folder of another one has its own links', async () => {
  const { $qxContentLinksDelegate: links, $qxSitesManager: sites } = bootForTest()
  for (const [id, siteurl] of [
    ['above', 'https://nest.example'],
    ['inside', 'https://nest.example/old'],
  ]) {
    await sites.addSite(id, siteurl, '', { siteurl, username: id } as SiteInfo)
  }
  const ownersOf = (path: string) => links.getAccountsOf(`https://nest.example${path}`, false)
  expect(await ownersOf('/mod/quiz/view.php?id=5')).toEqual(['above'])
  expect(await ownersOf('/old/mod/quiz/view.php?id=5')).toEqual(['inside'])
  // A path within the query does not change which site owns the link.
  expect(await ownersOf('/mod/quiz/view.php?id=5&returnurl=/my/')).toEqual(['above'])
  expect(await ownersOf('/unknown/mod/quiz/view.php?id=5')).toEqual([])
})

test('a link to another account asks before it leaves the current one', async () => {
  const action = vi.fn()
  const open = async (current: string, isAgreed: boolean) => {
    // The mock is shared by all calls of `open`, so the arguments of earlier ones have to go.
    action.mockClear()
    const qx = start({ siteIds: ['a'], current })
    register(qx, 'quiz', { getActions: () => [{ action }] })
    // A refusal is a rejected promise, which `userConfirms` turns into false.
    const ask = vi
      .spyOn(qx.$qxUtil, 'showConfirm')
      .mockImplementation(() => (isAgreed ? Promise.resolve() : Promise.reject()))
    expect(await qx.$qxContentLinksHelper.handleLink(url)).toBe(true)
    // `handleLink` does not wait for the link's action, but that has run by the end of this look-up.
    await actionsOf(qx)
    // The number of questions, followed by the arguments of the action: `[1, 'a']` means asked
    // once and then run in "a", `[1]` asked and not run.
    return [ask.mock.calls.length, ...action.mock.calls.flat()]
  }
  expect(await open('', false)).toEqual([0, 'a'])
  expect(await open('a', false)).toEqual([0, 'a'])
  expect(await open('b', true)).toEqual([1, 'a'])
  expect(await open('b', false)).toEqual([1])
  // Without a registered handler there is no action to run, so the link is not taken.
  expect(await start().$qxContentLinksHelper.handleLink(url)).toBe(false)
})

// Links are decoded once. An address encoded as a whole thus keeps its inner escapes: "%2526"
// becomes "%26", and "maya%2540home.example" becomes "maya%40home.example", which is decoded again
// only as a username. A password in plain sight stays as it is, while the "%41" after it becomes
// "A".
test.each([
  ['kelvra://token=abc', undefined],
  ['kelvra://link=https://school.example/?id=5', { url: 'https://school.example/?id=5' }],
  [
    'kelvra://link=https%3A%2F%2Fmaya%40school.example%2Fcourse',
    { url: 'https://school.example/course', username: 'maya' },
  ],
  [
    `kelvra://link=${encodeURIComponent('https://maya%40home.example@school.example/course')}`,
    { url: 'https://school.example/course', username: 'maya@home.example' },
  ],
  ['kelvra://link=https://school.example/?to=a@b', { url: 'https://school.example/?to=a@b' }],
  [
    'kelvra://link=https://school.example/enrol/index.php?id=5&a=/enrol/index.php',
    { url: 'https://school.example/course/view.php?id=5&a=/course/view.php' },
  ],
  // Browsers normalise a launch URL, by which the link in it loses the colon after "https".
  [
    new URL('kelvra://link=https://maya@school.example/course').href,
    { url: 'https://school.example/course', username: 'maya' },
  ],
  ['kelvra://link=https://school.example/100%', { url: 'https://school.example/100%' }],
  [
    'kelvra://link=https://school.example/?userpassword=a%26b%23c&q=%41',
    { url: 'https://school.example/?userpassword=a%26b%23c&q=A' },
  ],
  [
    `kelvra://link=${encodeURIComponent('https://school.example/?userpassword=a%26b')}`,
    { url: 'https://school.example/?userpassword=a%26b' },
  ],
])('parses the launch URL %s', (launchUrl, link) => {
  expect(readLaunchLink(launchUrl, 'kelvra')).toEqual(link)
})
