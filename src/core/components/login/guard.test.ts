import { expect, test } from 'vitest'
import { judgeChange } from './guard'

test.each([
  // state, ready, account, verdict
  ['site.qx_courses', false, 'signed in', 'start'],
  ['redirect', false, 'none', 'start'],
  ['qx_login.init', false, 'none', 'pass'],
  ['site.qx_courses', true, 'none', 'start'],
  ['qx_login.sitepolicy', true, 'none', 'start'],
  ['qx_login.credentials', true, 'none', 'pass'],
  ['qx_login.sites', true, 'signed in', 'site'],
  ['qx_login.reconnect', true, 'signed in', 'pass'],
  ['redirect', true, 'signed in', 'pass'],
  ['qx_contentlinks.choosesite', true, 'none', 'pass'],
  ['site.qx_courses', true, 'signed in', 'pass'],
  ['site.qx_courses', true, 'logged out', 'login'],
  ['qx_login.reconnect', true, 'logged out', 'pass'],
  ['redirect', true, 'logged out', 'pass'],
] as const)('%s (ready: %s, account: %s): %s', (state, isReady, account, verdict) => {
  const isSignedIn = account !== 'none'
  const isLoggedOut = account === 'logged out'
  expect(judgeChange(state, { isReady, isSignedIn, isLoggedOut })).toBe(verdict)
})
