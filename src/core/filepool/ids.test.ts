/*
 * Pins down which URLs count as the same file and which do not. Ids must merge the spellings of
 * one address, yet stay distinct where decoding would make two addresses look alike, and the
 * hashed text itself must not change. The remaining tests cover token removal, component ids and
 * revisions. All inputs are plain strings, so nothing is fetched or stored.
 */
import { md5 } from 'js-md5'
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

/**
 * The revision pattern wants `content` right after the component. Here `attachment/7` comes
 * between, so the folder number stays part of the id.
 */
const inAttachment = (folder: string) =>
  `https://school.org/webservice/pluginfile.php/9/mod_forum/attachment/7/content/${folder}/a.png`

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
  expect(getFileId(`${file}?x=1&amp;y=2`)).toBe(getFileId(`${file}?x=1&y=2`))
  expect(getFileId(file)).toMatch(/^Pond_life_[0-9a-f]{32}$/)
  // The legacy id hashes the address without decoding it, so only the first three spellings, which
  // differ in revision or protocol, are compared.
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
  [
    'a number in a foreign path',
    'https://a.org/content/101/a.png',
    'https://a.org/content/202/a.png',
  ],
  ['a folder that is called like a revision', ...['1', '2'].map(inAttachment)],
  ['a path behind an encoded parameter', file, `${file}%3Ftoken%3D/../../../../../9/mine.pdf`],
  ['a path behind an encoded "&"', file, `${file}%26token%3D/mine.pdf`],
  ['a parameter in the path', file, `${file}&token=/mine.pdf`],
  [
    'a user name that looks like a host',
    file,
    `https://${encodeURIComponent(`${file.slice(8)}?token=`)}@a.org/x.png`,
  ],
  ['an encoded slash', 'https://a.org/x/y.png', 'https://a.org/x%2Fy.png'],
  ['an encoded "?"', 'https://a.org/x?y=1', 'https://a.org/x%3Fy=1'],
  ['an encoded "&"', 'https://a.org/?x=1&y=2', 'https://a.org/?x=1%26y=2'],
  ['an encoded "%"', 'https://a.org/a%20b', 'https://a.org/a%2520b'],
  ['an HTML entity', 'https://a.org/?x=1&lt=2', 'https://a.org/?x=1&amp;lt=2'],
])('tells files apart by %s', (_by, a, b) => {
  // For example, `?x=1%26y=2` decodes to the text of `?x=1&y=2`. Only the parsed parts differ, so
  // the encoded one is hashed with the prefix `parsed:` instead of `url:`.
  expect(getFileId(a)).not.toBe(getFileId(b))
  expect(getOldFileId(a)).not.toBe(getOldFileId(b))
})

test.each([
  [file, 'Pond life.pdf'],
  [
    file.replace('Pond', encodeURIComponent('Why? C#, 100% (Übung) Q&A+')),
    'Why? C#, 100% (Übung) Q&A+ life.pdf',
  ],
])('the id of %s stays what earlier versions computed', (url, name) => {
  // The hashed text is the decoded URL with its revision 4 set to 0. Changing this text would
  // change the ids of files that are already recorded.
  const text = `https://school.org/webservice/pluginfile.php/10112/mod_page/content/0/${name}`
  expect(getFileId(url)).toMatch(new RegExp(`_${md5(`url:${text}`)}$`))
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
  // The pattern is anchored to the start of a parameter, so `wstoken` is not mistaken for `token`.
  expect(withoutToken(`${file}?wstoken=a`)).toBe(`${file}?wstoken=a`)
})

test('component ids are normalised', () => {
  const ids = [12, '12', '12abc', ' 12 ', 12.7, 'forum', '', undefined, null]
  // An empty string stays as it is, because only null and undefined fall back to -1.
  expect(ids.map(fixComponentId)).toEqual([12, 12, 12, 12, 12, 'forum', '', -1, -1])
  expect(getPackageId('page', '12abc')).toBe(getPackageId('page', 12))
})

test('finds the newest revision of a list, whichever field holds the addresses', () => {
  expect(
    getRevisionFromFileList([{ fileurl: file }, { url: file.replace('/4/', '/11/') }, {}]),
  ).toBe(11)
  // Without the leading 0 in `Math.max`, an empty list would give -Infinity.
  expect(getRevisionFromFileList([])).toBe(0)
})
