/*
 * Checks the lookups between file names, addresses, MIME types, icons and descriptions, and the
 * two JSON tables behind them. Most tests call the pure functions directly; only the descriptions
 * need a booted application, and the icon test loads the real images.
 */
import { expect, test, vi } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { isLocalFile, isOnlineAddress } from './addresses'
import mimetypeTable from './mimetoext.json'
import extensionTable from './mimetypes.json'
import * as types from './mime'

/**
 * Has 32 characters, the exact length that `cleanExtension` strips after an underscore.
 */
const digest = 'd41d8cd98f00b204e9800998ecf8427e'

// The text after the last dot is lower-cased and cleaned, so "docx_" plus the digest becomes
// "docx". It counts only if the table knows it.
test.each([
  ['Report.PDF', 'pdf'],
  ['archive.tar.gz', 'gz'],
  [`essay.docx_${digest}`, 'docx'],
  ['photo.png?1234', 'png'],
  ['no extension', undefined],
  ['letter.unknown', undefined],
])('the extension of %s is %s', (name, extension) => {
  expect(types.getFileExtension(name)).toBe(extension)
})

// Unlike `getFileExtension`, this does not lower-case before the lookup, so "PDF" is unknown and
// the name stays whole.
test('removes only known extensions, case-sensitively', () => {
  expect(types.removeExtension('a/b.c/essay.pdf')).toBe('a/b.c/essay')
  expect(types.removeExtension('Report.PDF')).toBe('Report.PDF')
  expect(types.removeExtension('letter.unknown')).toBe('letter.unknown')
})

// Only a query string is cut off. With a fragment the candidate is "pdf#page=2", and without an
// extension it is "example/file"; the table has neither.
test.each([
  ['https://site.example/file.pdf?token=x', 'pdf'],
  ['https://site.example/file.pdf#page=2', undefined],
  ['https://site.example/file', undefined],
])('the extension of the address %s is %s', (url, extension) => {
  expect(types.guessExtensionFromUrl(url)).toBe(extension)
})

// A forced download says nothing about the type, so the address decides. Otherwise the address
// only chooses among the type's own extensions: "jpeg" is accepted, "png" is not, and the first
// one, "jpg", is used.
test.each([
  ['application/x-forcedownload', 'https://site.example/a.docx', 'docx'],
  ['image/jpeg', undefined, 'jpg'],
  ['image/jpeg', 'https://site.example/a.jpeg', 'jpeg'],
  ['image/jpeg', 'https://site.example/a.png', 'jpg'],
  ['text/html; charset=utf-8', undefined, 'html'],
  ['video/webm;codecs=vp9', undefined, 'webm'],
  ['text/plain', undefined, 'txt'],
  [undefined, undefined, undefined],
])('the extension for %s at %s is %s', (mimetype, url, extension) => {
  expect(types.getExtension(mimetype, url)).toBe(extension)
})

test('the two tables know the same types and extensions', () => {
  for (const extensions of Object.values(mimetypeTable)) {
    // The array makes the name a single key; in a plain string, `toHaveProperty` would take dots
    // as steps into nested objects.
    for (const extension of extensions) expect(extensionTable).toHaveProperty([extension])
  }
  for (const [extension, { type }] of Object.entries(extensionTable)) {
    expect(mimetypeTable, extension).toHaveProperty([type])
  }
})

test('knows which types can be embedded', () => {
  // The leading dot of ".PNG" is stripped but its case is kept, so it is not found.
  expect(['jpg', 'webm', 'mp3', '.PNG'].map(types.canBeEmbedded)).toEqual([true, true, true, false])
  expect(['psd', 'doc', 'unknown', undefined].some(types.canBeEmbedded)).toBe(false)
})

test('describes types in the user’s language', async () => {
  const { $qxFS: files, $qxLang: language } = bootForTest()
  // The texts must be loaded before any description is asked for.
  await language.start()
  expect(files.getMimetypeDescription('application/pdf')).toBe('PDF document')
  expect(files.getMimetypeDescription('application/epub+zip')).toBe('EPUB ebook')
  expect(files.getMimetypeDescription({ filename: 'photo.jpg' })).toBe('Image (JPEG)')
  expect(files.getMimetypeDescription('audio/ogg')).toBe('Audio file (OGG)')
  // A type without a text of its own falls back to the MIME type itself, here capitalised.
  expect(files.getMimetypeDescription('application/wasm', true)).toBe('Application/wasm')
  expect(files.getMimetypeDescription({ filename: 'unknown' })).toBe('')
  expect(files.getTranslatedGroupName('web_image')).toBe('Image files used on the web')
  expect(files.getTranslatedGroupName('none')).toBe('none')
})

test('every icon is there', async () => {
  const names = Object.keys(extensionTable).map((extension) => types.getFileIcon(`a.${extension}`))
  // Many extensions can share an icon, so the set loads each image once. It also includes the
  // icons for unknown files and folders.
  const icons = new Set([...names, types.getFileIcon('a'), types.getFolderIcon()])
  for (const icon of icons) {
    const image = new Image()
    image.src = `/${icon}`
    await expect(image.decode(), icon).resolves.toBeUndefined()
  }
})

test('distinguishes local from remote URLs, in the browser and on the desktop', () => {
  const desktopFile = `${location.origin}/files/sites/a.pdf`
  expect(isLocalFile(`filesystem:${location.origin}/persistent/a.pdf`)).toBe(true)
  expect(isOnlineAddress('HTTPS://site.example/a.pdf')).toBe(true)
  expect(isOnlineAddress('img/files/pdf-64.png')).toBe(false)
  expect(isOnlineAddress(desktopFile)).toBe(true)
  // The `qxHost` global marks the desktop; with it, the same address turns from online to local.
  vi.stubGlobal('qxHost', {})
  expect(isLocalFile(desktopFile)).toBe(true)
  expect(isOnlineAddress(desktopFile)).toBe(false)
  // The local address must stand at the start; inside a query string it does not count.
  expect(isOnlineAddress(`https://site.example/?file=${desktopFile}`)).toBe(true)
  vi.unstubAllGlobals()
})
