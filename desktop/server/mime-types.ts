import { isUtf8 } from 'node:buffer'
import { readFile } from 'node:fs/promises'
import mime from 'mime'

/** The Content-Type for a file name; text is declared as UTF-8. */
export function mimeType(path: string): string {
  const type = mime.getType(path) ?? 'application/octet-stream'
  return /^text\/|json$/.test(type) ? `${type}; charset=utf-8` : type
}

/**
 * The same for a downloaded file. A page in a legacy encoding declares its own charset, which also
 * holds for its scripts and styles.
 */
export async function contentType(path: string): Promise<string> {
  const [type, charset] = mimeType(path).split('; ')
  return charset && isUtf8(await readFile(path)) ? `${type}; ${charset}` : type
}
