/*
 * Runs `checkReceivedFile` on small in-memory files and covers its three outcomes: rejection,
 * `false` for an accepted file, and `true` where a login page can't be ruled out. The tables vary
 * content, declared type, URL and listed size, since the verdict depends on how these combine.
 */
import { expect, test } from 'vitest'
import { TransferError } from '@/core/files/errors'
import { checkReceivedFile } from './received-file'

const login = '<!doctype html><title>Hotel Wi-Fi</title><p>Accept our terms'
const refusal = JSON.stringify({ error: 'Invalid token', errorcode: 'invalidtoken' })
/**
 * A fragment: its first element is `p`, so `isDocument` doesn't suspect a login page.
 */
const page = '<p>Grasses have hollow stems.</p>'
/**
 * The first element name found is `svg`, since the pattern skips the declaration and the comment.
 */
const drawing = '<?xml version="1.0"?><!-- Map --><svg xmlns="http://www.w3.org/2000/svg"/>'
const table = '<table><tr><td>Mark</td></tr></table>'

/**
 * `size` is the real byte count, so a `listed` size that equals it gets the content accepted
 * unread.
 */
function receive(content: string, contentType: string, url: string, listed = {}) {
  const file = {
    name: 'a',
    fullPath: 'a',
    toURL: () => 'a',
    isFile: true as const,
    isDirectory: false as const,
    file: async () => new File([content], 'a'),
    size: new Blob([content]).size,
    contentType,
  }
  return checkReceivedFile(file, url, listed)
}

/**
 * Has to count as a PDF despite the script in its path: with the extension `php` and no listed
 * size, the login page would resolve to `true`.
 */
const key = 'https://school.org/webservice/pluginfile.php/1/Key.pdf?forcedownload=1'
const { NO_ANSWER, CONNECTION_ERR } = TransferError

// Site errors are looked for before the format, so the last row gives 403 although `text/plain`
// would otherwise pass. Without a known type the listed size decides: 9 makes `!filesize` false,
// hence `NO_ANSWER`.
test.each([
  ['a login page', login, 'text/html', key, { filesize: 900 }, { code: NO_ANSWER }],
  ['one for a file of no known size', login, 'text/html', key, {}, { code: NO_ANSWER }],
  [
    'one for an unknown type',
    login,
    'text/html',
    'a/plan.drawio',
    { filesize: 9 },
    { code: NO_ANSWER },
  ],
  ['a gateway’s report', '{"message":"Later"}', 'application/json', key, {}, { code: NO_ANSWER }],
  [
    'an error of the site',
    refusal,
    'application/json',
    key,
    {},
    { code: CONNECTION_ERR, http_status: 403 },
  ],
  ['a login page without a type', login, '', key, {}, { code: NO_ANSWER }],
  ['one for a drawing', login, 'text/html', 'a/map.svg', {}, { code: NO_ANSWER }],
  ['one for a page', refusal, 'text/plain', 'a/index.html', {}, { http_status: 403 }],
])('%s is not taken for the file', async (_what, content, type, url, listed, failure) => {
  await expect(receive(content, type, url, listed)).rejects.toMatchObject(failure)
})

// The JSON row passes only because its size matches; the same text would otherwise be rejected as
// a site error.
test.each([
  ['a page without a size', page, 'text/html', 'a/index.html', { filesize: 0 }],
  ['a page of another size', page, 'text/html', 'a/index.html', { filesize: 9 }],
  [
    'data that reads like an error',
    refusal,
    'application/json',
    'a/b.json',
    { filesize: refusal.length },
  ],
  [
    'a table in HTML under the name of a sheet',
    table,
    'application/vnd.ms-excel',
    'a/b.xls',
    { filesize: 1 },
  ],
  ['a document that the site calls HTML', '%PDF-1.4 …', 'text/html', key, { filesize: 1 }],
  ['a drawing that the site calls HTML', drawing, 'text/html', 'a/map.svg', {}],
  ['data that the site calls HTML', '[1, 2]', 'text/html', 'a/b.json', { filesize: 9 }],
  ['a sheet that the site calls HTML', '"Name","Mark"', 'text/html', 'a/b.csv', {}],
  ['a file of no known type and size', page, 'text/html', 'a/file.php?id=5', {}],
])('%s is taken for the file', async (_what, content, type, url, listed) => {
  await expect(receive(content, type, url, listed)).resolves.toBe(false)
})

test.each([
  ['a/index.html', { filesize: 0 }],
  ['a/index.html', { filesize: 900 }],
  ['a/file.php?id=5', {}],
])('a whole page in place of %s with %j may be a login page', async (url, listed) => {
  await expect(receive(login, 'text/html', url, listed)).resolves.toBe(true)
})
