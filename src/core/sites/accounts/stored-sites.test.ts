/*
 * Checks which of three stored accounts `findOwners` picks for a URL, where one site lies in a
 * folder of another.
 */
import { expect, test } from 'vitest'
import { isSameSite } from '@/core/util/urls'
import { findOwners } from './stored-sites'
import type { SiteInfo } from '../types'

test('a link belongs to the accounts of its own site alone', () => {
  const account = (id: string, siteurl: string, username: string) => ({
    id,
    siteurl,
    infos: { username } as SiteInfo,
  })
  const accounts = [
    account('maya', 'https://school.example', 'maya'),
    account('tom', 'https://school.example', 'tom'),
    account('other', 'https://school.example/second', 'maya'),
  ]
  const owners = (url: string, username?: string) => findOwners(accounts, url, username)

  expect(owners('http://www.school.example/course/view.php?id=2')).toEqual(['maya', 'tom'])
  expect(owners('https://school.example/mod/1', 'tom')).toEqual(['tom'])
  // The address of the first site is a prefix of the second's, so containment alone yields the
  // accounts of both.
  expect(owners('https://school.example/second/course')).toEqual(['maya', 'tom', 'other'])
  // An empty username filters nothing; `isSameSite` replaces containment, which leaves the exact
  // address.
  expect(findOwners(accounts, 'http://school.example/second/', '', isSameSite)).toEqual(['other'])
  expect(owners('https://school.example.evil.test/course')).toEqual([])
  expect(owners('https://evil.test/?https://school.example/')).toEqual([])
})
