/*
 * Tests which sites are recent enough to talk to, and which stored accounts an address belongs to.
 */
import { expect, test } from 'vitest'
import { findOwners, isValidKelvraVersion } from './accounts'
import type { SiteInfo } from './types'

const infos = (fields: Partial<SiteInfo>) => ({ functions: [], ...fields }) as unknown as SiteInfo

// The version decides before the release: 2012120299 is one below the minimum, so release 9.0 does
// not help. Release parts are compared as numbers, so `10.0` passes because 10 exceeds 2.
test.each([
  [infos({ version: '2012120300' }), true],
  [infos({ version: '2012120299', release: '9.0' }), false],
  [infos({ release: '2.3.4' }), false],
  [infos({ release: '2.4 (Build: 1)' }), true],
  [infos({ release: '10.0' }), true],
  [infos({ release: 'new' }), false],
  [infos({ functions: [{ name: 'local_mobile_core_get' }] }), true],
  [infos({}), false],
  [undefined, false],
])('%o can be talked to: %s', (site, isValid) => {
  expect(isValidKelvraVersion(site)).toBe(isValid)
})

test('a link belongs to the accounts of its own site alone', () => {
  const account = (id: string, siteurl: string, username: string) => ({
    id,
    siteurl,
    infos: infos({ username }),
  })
  const accounts = [
    account('maya', 'https://school.example', 'maya'),
    account('tom', 'https://school.example', 'tom'),
    account('other', 'https://school.example/second', 'maya'),
  ]
  const owners = (url: string, username?: string) => findOwners(accounts, url, username)

  expect(owners('http://www.school.example/course/view.php?id=2')).toEqual(['maya', 'tom'])
  expect(owners('https://school.example/mod/1', 'tom')).toEqual(['tom'])
  // The address lies below the URLs of both sites, so the accounts of both are returned, in the
  // order of the records.
  expect(owners('https://school.example/second/course')).toEqual(['maya', 'tom', 'other'])
  // The host merely begins with the site's host, so comparing the texts by prefix would wrongly
  // match.
  expect(owners('https://school.example.evil.test/course')).toEqual([])
  expect(owners('https://evil.test/?https://school.example/')).toEqual([])
})
