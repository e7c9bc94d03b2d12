/**
 * Finds the MIME type of a file by its extension, with a generic binary type for unknown ones.
 */
const types: Record<string, string> = {
  css: 'text/css',
  csv: 'text/csv',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  gif: 'image/gif',
  html: 'text/html',
  jpg: 'image/jpeg',
  js: 'text/javascript',
  json: 'application/json',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  pdf: 'application/pdf',
  png: 'image/png',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  vtt: 'text/vtt',
  webm: 'video/webm',
  xml: 'application/xml',
  zip: 'application/zip',
}

export function mimeType(name: string): string {
  // The last part counts, in any case: `Cell.PNG` is `image/png`, and `a.tar.gz` is looked up as
  // `gz`.
  return types[name.split('.').at(-1)?.toLowerCase() ?? ''] ?? 'application/octet-stream'
}
