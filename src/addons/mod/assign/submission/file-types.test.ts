/*
 * Checks parseFileTypes together with the upload helper's isInvalidMimetype, by passing sample
 * files through several lists of types. It also checks that the accepted types name extensions
 * beside the MIME types.
 */
import { expect, test } from 'vitest'
import { bootForTest } from '@/testing/boot'
import { parseFileTypes } from './file-types'

const qx = bootForTest()
await qx.$qxLang.start()

// "oak.kra" has a MIME type that only the computer knows, "game.sb3" and "leaf.ggb" have none there.
const files = [
  ['game.sb3', ''],
  ['oak.kra', 'application/x-krita'],
  ['leaf.ggb', ''],
  ['Photo.JPG', 'image/jpeg'],
  ['essay.pdf', 'application/pdf'],
]

// Pieces may be parted by commas or semicolons, in either case, with or without the dot. The empty
// list leaves `accepted` undefined, so all five files pass.
test.each([
  ['.sb3, .kra; .pdf', 'game.sb3 oak.kra essay.pdf'],
  ['.KRA,.GGB,.Jpg', 'game.sb3 oak.kra leaf.ggb Photo.JPG'],
  ['kra,pdf', 'game.sb3 oak.kra essay.pdf'],
  ['image,.kra', 'game.sb3 oak.kra Photo.JPG'],
  ['document,application/x-krita', 'game.sb3 oak.kra essay.pdf'],
  ['', 'game.sb3 oak.kra leaf.ggb Photo.JPG essay.pdf'],
])('the types "%s" let through: %s', (list, expected) => {
  const { accepted } = parseFileTypes(qx, list)
  const { $qxFileUploaderHelper: helper } = qx
  const taken = files.filter(([name, type]) => !helper.isInvalidMimetype(accepted, name, type))
  expect(taken.map(([name]) => name).join(' ')).toBe(expected)
})

test('the file chooser gets every listed extension, since the computer may lack the MIME type', () => {
  const { accepted } = parseFileTypes(qx, '.SB3, .ggb, video/webm')
  expect(accepted).toEqual(expect.arrayContaining(['.sb3', '.ggb', '.webm', 'video/webm']))
})
