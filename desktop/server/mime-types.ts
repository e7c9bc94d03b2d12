import { readFile } from 'node:fs/promises'
import mime from 'mime'
import { withCharset } from '../../src/core/util/charsets.ts'

/** The Content-Type for a file name; text is declared as UTF-8. */
export function mimeType(path: string): string {
  const type = mime.getType(path) ?? 'application/octet-stream'
  return /^text\/|json$/.test(type) ? `${type}; charset=utf-8` : type
}

/** Like `mimeType`, for a downloaded file, whose text may be in a legacy encoding. */
export async function contentType(path: string): Promise<string> {
  const [type, charset] = mimeType(path).split('; ')
  return charset ? withCharset(type, await readFile(path)) : type
}
