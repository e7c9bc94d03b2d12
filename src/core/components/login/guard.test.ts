import { expect, test } from 'vitest'
import { judgeChange } from './guard'

test.each([
  // state, ready, signed in, verdict
  ['site.qx_courses', false, true, 'start'],
  ['redirect', false, false, 'start'],
  ['qx_login.init', false, false, 'pass'],
  ['site.qx_courses', true, false, 'start'],
  ['qx_login.sitepolicy', true, false, 'start'],
  ['qx_login.credentials', true, false, 'pass'],
  ['qx_login.sites', true, true, 'site'],
  ['qx_login.reconnect', true, true, 'pass'],
  ['redirect', true, true, 'pass'],
  ['qx_contentlinks.choosesite', true, false, 'pass'],
  ['site.qx_courses', true, true, 'pass'],
] as const)('%s (ready: %s, signed in: %s): %s', (state, isReady, isSignedIn, verdict) => {
  expect(judgeChange(state, { isReady, isSignedIn })).toBe(verdict)
})
