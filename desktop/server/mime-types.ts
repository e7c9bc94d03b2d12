import { isUtf8 } from 'node:buffer'
import { readFile } from 'node:fs/promises'
import mime from 'mime'

/** The Content-Type for a file name; text is declared as UTF-8. */
export function mimeType(path: string): string {
  const type = mime.getType(path) ?? 'application/octet-stream'
  return /^text\/|json$/.test(type) ? `${type}; charset=utf-8` : type
}

/** The same for a downloaded file: a page in a legacy encoding declares its own charset. */
export async function contentType(path: string): Promise<string> {
  const type = mimeType(path)
  return type.startsWith('text/html') && !isUtf8(await readFile(path)) ? 'text/html' : type
}
