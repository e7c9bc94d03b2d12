/*
 * Checks how HTML and style sheets are searched for file addresses and rewritten. The HTML tests
 * compare whole serialised markup, so an unwanted change elsewhere in it also fails them. The CSS
 * tests cover reading and replacing, which share one pattern and one way of unescaping.
 */
import { expect, test, vi } from 'vitest'
import {
  extractDownloadableFilesFromHtml,
  extractUrlsFromCSS,
  removeElementFromHtml,
  replaceUrlsInCSS,
  restoreSourcesInHtml,
} from './html'

/**
 * The space is deliberate: keys of `paths` are decoded, while addresses in markup may be encoded
 * or not.
 */
const file = 'https://school.org/pluginfile.php/5/a b.png'

test('removes the first matching element, or all of them', () => {
  const html = '<i>1</i><b>2</b><i>3</i>'
  expect(removeElementFromHtml(html, 'i')).toBe('<b>2</b><i>3</i>')
  expect(removeElementFromHtml(html, 'i', true)).toBe('<b>2</b>')
})

test('rewrites media and link URLs', () => {
  const onLink = vi.fn()
  // "toString" must not match a member that `paths` inherits, and "other%", which cannot be
  // decoded, must stay as it is.
  const html =
    `<img src="${encodeURI(file)}"><a href="${file}">1</a><a href="toString">2</a>` +
    `<video poster="${file}"><source src="other%"></video>` +
    `<object data="${file}"></object><area href="${file}">`
  expect(restoreSourcesInHtml(html, { [file]: 'file:a.png' }, onLink)).toBe(
    '<img src="file:a.png"><a href="file:a.png">1</a><a href="toString">2</a>' +
      '<video poster="file:a.png"><source src="other%"></video>' +
      '<object data="file:a.png"></object><area href="file:a.png">',
  )
  // Only `a` elements are reported, not the `area`, and the address passed is the decoded key.
  expect(onLink).toHaveBeenCalledExactlyOnceWith(expect.any(HTMLAnchorElement), file)
})

// The whole address is tried first, so "C#.html" matches as a name. Otherwise it is cut at the
// first "?" or "#" before decoding, which keeps %3F and %23 within the name. Only a fragment is
// put back: "#page=3" survives, "?time=…" does not.
test.each([
  ['a.png?time=1549012345678', 'file:a.png'],
  ['sheet%201.pdf#page=3', 'file:sheet.pdf#page=3'],
  ['Why%3F C%23.html#top', 'file:why.html#top'],
  ['C#.html', 'file:c.html'],
  ['b.png?time=1', 'b.png?time=1'],
])('%s stands for %s', (address, expected) => {
  const paths = {
    'a.png': 'file:a.png',
    'sheet 1.pdf': 'file:sheet.pdf',
    'Why? C#.html': 'file:why.html',
    'C#.html': 'file:c.html',
  }
  const html = restoreSourcesInHtml(`<a href="${address}">File</a>`, paths)
  expect(html).toBe(`<a href="${expected}">File</a>`)
})

test('lists the files of a text that can be downloaded, without loading any', async () => {
  const html =
    `<a href="${file}">1</a><img src="${file}"><img src="data:," onerror="document.title = 'run'">` +
    '<img src="https://elsewhere.org/b.png">' +
    '<video src="https://school.org/pluginfile.php/v.mp4" poster="https://school.org/theme/image.php/p"></video>' +
    '<iframe src="https://school.org/pluginfile.php/reading.pdf"></iframe>' +
    '<object data="https://school.org/pluginfile.php/plan.pdf"></object>'
  // The link and the first image give one entry, because both properties resolve to the same
  // encoded URL. The order is that of the elements, with a video's source before its poster.
  expect(extractDownloadableFilesFromHtml(html)).toEqual([
    encodeURI(file),
    'https://school.org/pluginfile.php/v.mp4',
    'https://school.org/theme/image.php/p',
    'https://school.org/pluginfile.php/reading.pdf',
    'https://school.org/pluginfile.php/plan.pdf',
  ])
  // A handler of the parsed image would have run before this image fails.
  await expect(Object.assign(new Image(), { src: 'data:,' }).decode()).rejects.toThrow()
  expect(document.title).not.toBe('run')
})

// Quotes allow spaces and parentheses inside an address, as in "d (1).png". The data: scheme is
// recognised in either case.
test('extracts the URLs of a style sheet, except data: URLs', () => {
  const css = `a { background: url("a.png") } b { background: URL(data:image/png;base64,AA) }
    c { background: url('DATA:image/png,AA') } d { background: url( 'b.png' ) } e { src: url(c.woff) }
    f { background: url("d (1).png") }`
  expect(extractUrlsFromCSS(css)).toEqual(['a.png', 'b.png', 'c.woff', 'd (1).png'])
})

test('handles CSS escapes in URLs', () => {
  // The space after `\2e` ends the escape and belongs to it, so the host reads "a.org.b.org". When
  // written back, only the quote needs an escape again.
  const css = String.raw`a { background: url("https://a.org\2e b.org/c\"d") }`
  expect(extractUrlsFromCSS(css)).toEqual(['https://a.org.b.org/c"d'])
  expect(replaceUrlsInCSS(css, (address) => address)).toBe(
    String.raw`a { background: url("https://a.org.b.org/c\"d") }`,
  )
})

test('replaces the addresses of a style sheet as a whole', () => {
  // "font.woff" is also the start of "font.woff2" and part of the data: URL, so replacing it as
  // plain text would damage both.
  const css = `src: url(font.woff2), URL('font.woff') format("woff"), url(data:a/b,font.woff)`
  expect(replaceUrlsInCSS(css, (address) => `/new/${address}`)).toBe(
    `src: url("/new/font.woff2"), url("/new/font.woff") format("woff"), url(data:a/b,font.woff)`,
  )
})
