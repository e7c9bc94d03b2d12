/*
 * Checks that password parameters are cut from a URL, both directly and within the address that
 * the navigation states build for a screen.
 */
import { expect, test } from 'vitest'
import { States } from './navigation/states'
import { withoutPasswords } from './passwords'

test.each([
  ['/view.php?id=1&userpassword=a%26b', '/view.php?id=1'],
  ['/view.php?userpassword=a&id=1', '/view.php?id=1'],
  ['/view.php?id=1&password=a&page=2#top', '/view.php?id=1&page=2#top'],
  ['/forgot_password.php?q=password', '/forgot_password.php?q=password'],
])('%s is kept as %s', (url, expected) => {
  expect(withoutPasswords(url)).toBe(expected)
})

test("a screen's address holds no password of a link", () => {
  const states = new States()
  states.add({ name: 'login', path: '/login' })
  // The link is itself a parameter, so what remains of it is encoded: "a?id=1" becomes
  // "a%3Fid%3D1".
  expect(states.address('login', { url: 'a?id=1&userpassword=b' })).toBe('#/login?url=a%3Fid%3D1')
})
