/*
 * Turns a file, MIME type or group name into text for the user by means of language strings. A key
 * that comes back unchanged counts as untranslated; a description then tries a more general key,
 * and in the end the MIME type or group name itself is returned.
 */
import type { Services } from '@/kernel/services'
import { ucFirst } from '@/core/text/display'
import type { Entry } from './entries'
import { getExtension, getFileExtension, getMimeType, getMimetypeType } from './mime'

/** A file, or its MIME type as a string. */
export type DescribedFile = string | Entry | { filename?: string; mimetype?: string }

/** A localised description of a file's type, or an empty string when the type is unknown. */
export function getMimetypeDescription(
  qx: Services,
  file: DescribedFile,
  capitalise = false,
): string {
  const known = typeof file === 'string' ? { mimetype: file } : file
  const filename = 'file' in known ? known.name : 'filename' in known ? known.filename : ''
  const ownExtension = filename ? getFileExtension(filename) : undefined
  // A MIME type that the file carries wins over one derived from its extension.
  const mimetype = ('mimetype' in known && known.mimetype) || getMimeType(ownExtension)
  if (!mimetype) return ''
  const params = { $a: placeholders(mimetype, ownExtension ?? getExtension(mimetype) ?? '') }
  // For image/svg+xml the first key is qx.core.mimetype-image/svg_xml; then come the key of its
  // type and the default.
  const text = [mimetype, getMimetypeType(mimetype) ?? '', 'default']
    .map((name) => `qx.core.mimetype-${name.replaceAll('+', '_')}`)
    .map((key) => [key, qx.$qxLang.instant(key, params)])
    .find(([key, translated]) => translated !== key)?.[1]
  return capitalise ? ucFirst(text ?? mimetype) : (text ?? mimetype)
}

/** Each value in three forms: unchanged, upper case and capitalised. */
function placeholders(mimetype: string, ext: string): Record<string, string> {
  // For image/png, mimetype1 becomes "image", MIMETYPE1 "IMAGE" and Mimetype1 "Image"; without a
  // slash, mimetype2 is empty.
  const [mimetype1, mimetype2 = ''] = mimetype.split('/')
  return Object.fromEntries(
    Object.entries({ mimetype, ext, mimetype1, mimetype2 }).flatMap(([name, value]) => [
      [name, value],
      [name.toUpperCase(), value.toUpperCase()],
      [ucFirst(name), ucFirst(value)],
    ]),
  )
}

export function getTranslatedGroupName(qx: Services, name: string): string {
  const key = `qx.core.mimetype-group:${name}`
  const text = qx.$qxLang.instant(key)
  return text === key ? name : text
}
