import { expect, test } from 'vitest'
import {
  fixComponentId,
  getFileId,
  getOldFileId,
  getPackageId,
  getRevisionFromFileList,
  withoutToken,
} from './ids'

const file = 'https://school.org/webservice/pluginfile.php/10112/mod_page/content/4/Pond%20life.pdf'

test('a file id ignores revision, protocol, encoding and token', () => {
  const spellings = [
    file,
    file.replace('/content/4/', '/content/17/'),
    file.replace('https:', 'http:'),
    file.replace('%20', ' '),
    `${file}?token=abc&offline=1`,
    `${file}?forcedownload=1&token=def&offline=1`,
    `${file}?offline=1&amp;token=abc&amp;forcedownload=1`,
  ]
  expect(new Set(spellings.map(getFileId)).size).toBe(1)
  expect(getFileId(file)).toMatch(/^Pond_life_[0-9a-f]{32}$/)
  expect(new Set(spellings.slice(0, 3).map(getOldFileId)).size).toBe(1)
  expect(getOldFileId(`${file}?token=abc&offline=1`)).toMatch(/^[0-9a-f]{32}\.pdf$/)
})

test.each([
  ['another parameter', `${file}?rev=1`, `${file}?rev=2`],
  ['another file', file, file.replace('Pond', 'Lake')],
  [
    'the database entry',
    'https://a.org/mod_data/content/1/a.jpg',
    'https://a.org/mod_data/content/2/a.jpg',
  ],
  ['a parameter of somebody else', 'https://a.org/x.pdf?token=1', 'https://a.org/x.pdf?token=2'],
])('tells files apart by %s', (_by, a, b) => {
  expect(getFileId(a)).not.toBe(getFileId(b))
})

test.each([
  'https://a.org/webservice/pluginfile.php/1/..%2F..%2Fsecret',
  'https://a.org/files/..',
  'https://a.org/a%5Cb%00c:d*e.pdf?x=/../y',
  `https://a.org/${encodeURIComponent('水'.repeat(300))}.pdf`,
  'https://a.org/',
])('makes a file name of %s', (url) => {
  expect(getFileId(url)).toMatch(/^[\p{L}\p{N}_-]{0,40}_[0-9a-f]{32}$/u)
})

test('strips only the access parameters from a URL', () => {
  expect(withoutToken(`${file}?token=a&offline=1`)).toBe(file)
  expect(withoutToken(`${file}?token=a&rev=2&offline=1`)).toBe(`${file}?rev=2`)
  expect(withoutToken(`${file}?rev=2&token=a&offline=1&x=y`)).toBe(`${file}?rev=2&x=y`)
  expect(withoutToken(`${file}?wstoken=a`)).toBe(`${file}?wstoken=a`)
})

test('component ids are normalised', () => {
  const ids = [12, '12', '12abc', ' 12 ', 12.7, 'forum', '', undefined, null]
  expect(ids.map(fixComponentId)).toEqual([12, 12, 12, 12, 12, 'forum', '', -1, -1])
  expect(getPackageId('page', '12abc')).toBe(getPackageId('page', 12))
})

test('finds the newest revision of a list, whichever field holds the addresses', () => {
  expect(
    getRevisionFromFileList([{ fileurl: file }, { url: file.replace('/4/', '/11/') }, {}]),
  ).toBe(11)
  expect(getRevisionFromFileList([])).toBe(0)
})
