/*
 * Checks how a site's version is compared with release names, which sites count as supported, and
 * under which name a renamed function is called, with inputs partly taken from the tables in
 * `wire`.
 */
import { expect, test } from 'vitest'
import { findCompatibleFunction } from '../calls/function-names'
import { isValidKelvraVersion, isVersionAtLeast } from './releases'
import type { SiteInfo } from '../types'
import { deprecatedFunctions, kelvraReleases } from '../wire'

// In a list, a release before the last counts only up to the next major one: 3.1.6 passes through
// 3.1.5, but 3.2.1 is beyond that range and still below 3.2.2.
test.each([
  ['3.1', '3.1', true],
  ['3.1', '3.1.1', false],
  ['3.1.4', '3.1.4', true],
  ['3.2', '3.1.9', true],
  ['3.2', '3', true],
  // An unknown release counts as the newest, so that 3.10 is never taken for 3.1.
  ['3.1.5', '3.10', false],
  ['3.1', 'none', true],
  ['3.1.4', ['3.1.5', '3.2.2'], false],
  ['3.1.6', ['3.1.5', '3.2.2'], true],
  ['3.2.1', ['3.1.5', '3.2.2'], false],
  ['3.3', ['3.1.5', '3.2.2'], true],
  ['3.2', [], false],
] as const)('a site of %s has reached %j: %s', (release, wanted, isReached) => {
  const [major, minor, point = '0'] = release.split('.')
  const version = `${kelvraReleases[`${major}.${minor}`] + Number(point)}.02`
  expect(isVersionAtLeast(version, wanted as string | string[])).toBe(isReached)
})

test('a site that does not tell its version has reached nothing', () => {
  // The missing version parses to NaN, and `>=` with NaN is false.
  expect(isVersionAtLeast(undefined, '2.4')).toBe(false)
})

// A version decides alone, so release 9.0 does not help 2012120299. The release is read only
// without a version, and the functions only without either.
test.each([
  [{ version: '2012120300' }, true],
  [{ version: '2012120299', release: '9.0' }, false],
  [{ release: '2.3.4' }, false],
  [{ release: '2.4 (Build: 1)' }, true],
  [{ release: '10.0' }, true],
  [{ release: 'new' }, false],
  [{ functions: [{ name: 'local_mobile_core_get' }] }, true],
  [{}, false],
])('a site that reports %j is supported: %s', (reported, isValid) => {
  expect(isValidKelvraVersion({ functions: [], ...reported } as unknown as SiteInfo)).toBe(isValid)
})

const [older, newer] = Object.entries(deprecatedFunctions)[0]

test.each([
  [older, [newer], newer],
  [older, [older], older],
  [newer, [older], older],
  [newer, [], newer],
])('%s is called on a site that offers %j as %s', (method, offered, name) => {
  const isOffered = (name: string) => offered.includes(name)
  expect(findCompatibleFunction(method, isOffered, { warn() {} })).toBe(name)
})
