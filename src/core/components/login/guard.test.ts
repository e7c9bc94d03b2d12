import { expect, test } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { judgeChange, replaceMissing } from './guard'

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

test('a plain page stands in for a screen of the site until a feature brings that', () => {
  const qx = bootForTest()
  const guard = replaceMissing(qx)
  const change = { state: 'site.pond', params: { depth: 2 }, root: true }
  expect(guard(change)).toEqual({ state: 'site.welcome', params: {}, root: true })
  const screen = async () => ({ default: {} })
  qx.$qxNavigation.states.add({ name: 'site.pond', path: '/pond', screen })
  expect(guard(change)).toBeUndefined()
})
