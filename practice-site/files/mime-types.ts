/*
 * Derives a MIME type from a file name, with a generic binary type as fallback.
 */
import mime from 'mime'

export function mimeType(name: string): string {
  return mime.getType(name) ?? 'application/octet-stream'
}
