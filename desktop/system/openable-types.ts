import { extname } from 'node:path'

/**
 * Documents and media, which the system opens in a viewer or editor. An allowlist, because the types
 * that run, install or mount something when opened cannot all be known.
 */
const extensions = new Set(
  [
    'pdf epub txt md rtf tex csv tsv htm html xhtml ics vcf vtt srt zip',
    'doc docx xls xlsx ppt pptx pps ppsx odt ods odp odg odf pages numbers key',
    'avif bmp gif heic jpe jpeg jpg png svg tif tiff webp',
    'aac aif aiff amr flac m4a mid midi mp3 oga ogg opus wav weba wma',
    '3gp avi flv m4v mkv mov mp4 mpeg mpg ogv webm wmv',
  ].flatMap((line) => line.split(' ')),
)

export function isDocumentOrMedia(path: string): boolean {
  return extensions.has(extname(path).slice(1).toLowerCase())
}
