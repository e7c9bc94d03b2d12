/*
 * Checks how addresses are normalised, classified and given or stripped of the token.
 * `fixPluginfileURL` and `toBrowserURL` are tested as a pair: the second must undo what the first
 * did to a file's address. The tables share one site address that has a path, so that both host
 * and path have to match.
 */
import { expect, test } from 'vitest'
import * as urls from './urls'

test('site addresses get their canonical form', () => {
  // The host keeps its capitals, and a single trailing slash is removed, so "//" leaves one.
  expect(urls.formatURL('  School.org/Kelvra/ ')).toBe('https://School.org/Kelvra')
  expect(urls.formatURL('HTTP://a.org//')).toBe('http://a.org/')
})

test('addresses are absolute with a scheme', () => {
  const absolute = ['https://a.org', 'variruzududa://link=x', 'mailto:a@b.org', 'geo:1,2']
  // Schemes of one letter or in capitals count as relative here.
  const relative = ['/a', 'a.php', '//a.org', 'a://b', 'MAILTO:a@b.org']
  expect(absolute.filter(urls.isAbsoluteURL)).toEqual(absolute)
  expect(relative.filter(urls.isAbsoluteURL)).toEqual([])
})

const site = 'https://school.org/kelvra'
const file = `${site}/pluginfile.php/12/a.pdf`
const servedFile = `${site}/webservice/pluginfile.php/12/a.pdf`

// The token goes before the fragment, where a "?" does not start a query. An http address is
// raised to the site's https, and one that already has a token stays as it is.
test.each([
  [file, `${servedFile}?token=T&offline=1`],
  [`${file}?forcedownload=1`, `${servedFile}?forcedownload=1&token=T&offline=1`],
  [`${servedFile}?rev=3`, `${servedFile}?rev=3&token=T&offline=1`],
  [`${file}#page=2?`, `${servedFile}?token=T&offline=1#page=2?`],
  [file.replace('https', 'http'), `${servedFile}?token=T&offline=1`],
  [`${file}?token=other`, `${file}?token=other`],
  [`${site}/theme/image.php/a`, `${site}/theme/image.php/a`],
  ['', ''],
])('a file of the site is served with the token: %s', (url, served) => {
  expect(urls.fixPluginfileURL(url, 'T', site)).toBe(served)
})

// The last address is no file, so its own `token` parameter must survive.
test.each([file, `${file}?forcedownload=1`, `${file}#page=2`, `${site}/course/view.php?token=a`])(
  'a browser gets %s without the token',
  (url) => expect(urls.toBrowserURL(urls.fixPluginfileURL(url, 'T', site))).toBe(url),
)

// These resemble the site's address but differ in host, port or path. In the third, "school.org"
// is merely a user name, and in the last, ".." leads out of the site's folder.
test.each([
  'https://evil.org/pluginfile.php/1/a',
  'https://school.org.evil.org/kelvra/pluginfile.php/1/a',
  'https://school.org@evil.org/kelvra/pluginfile.php/1/a',
  'https://school.org:444/kelvra/pluginfile.php/1/a',
  'https://school.org/other/pluginfile.php/1/a',
  'https://school.org/kelvra/../other/pluginfile.php/1/a',
])('the token is not added to %s', (url) => {
  expect(urls.fixPluginfileURL(url, 'T', site)).toBe(url)
})

test('without a token the files of the site have no address', () => {
  // The result is empty, not the plain address.
  expect(urls.fixPluginfileURL(file, undefined, site)).toBe('')
})

test('query parameters are not decoded', () => {
  expect(urls.extractUrlParams('https://a.org/x?a=1&b=%20c&d')).toEqual({
    a: '1',
    b: '%20c',
    d: '',
  })
  expect(urls.extractUrlParams('https://a.org/x')).toEqual({})
  expect(urls.removeUrlParams('a?b?c')).toBe('a')
  // Nothing precedes the "?", which gives undefined and not an empty text.
  expect(urls.removeUrlParams('?b')).toBeUndefined()
})

test('recognises localhost URLs', () => {
  const here = ['127.0.0.1:8100/oakfield', 'http://localhost:8100', 'http://[::1]/', 'a.localhost']
  const elsewhere = ['https://localhost.org', 'https://a.org/localhost', '10.0.0.1', '', 'a b']
  expect([...here, ...elsewhere].filter(urls.isOnThisMachine)).toEqual(here)
})

// An "@" counts only before the path begins, and an empty user name with a password is enough.
test.each([
  ['https://school.org/a@b?c=d:e@f', false],
  ['https://school.org@a.org/x.png', true],
  ['https://:word@a.org/', true],
  ['/pages/x@y', false],
])('finds credentials in %s: %s', (url, expected) => {
  expect(urls.hasCredentials(url)).toBe(expected)
})
