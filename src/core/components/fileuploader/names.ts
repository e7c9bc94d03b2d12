import type { Services } from '@/kernel/services'
import { ignoreMissing } from '@/core/files/errors'
import { freeNames } from '@/core/files/free-names'
import { getFileExtension, getMimeType } from '@/core/files/mime'
import { getFileAndDirectoryFromPath } from '@/core/files/paths'

/** The last segment of a path, without the query that photo libraries append ("photo.png?1234"). */
export function nameOfPath(path: string): string {
  return getFileAndDirectoryFromPath(path).name.replace(/(\.[^.?]+)\?[^.]*$/, '$1')
}

/** A library picture keeps its name if the extension is known; other pictures get a generated one. */
export function describeImage(uri: string, isFromAlbum: boolean, timestamp: string) {
  const name = nameOfPath(uri)
  const extension = getFileExtension(name)
  if (isFromAlbum && extension) return { fileName: name, mimeType: getMimeType(extension) }
  // The camera encodes as PNG when the caller accepts no JPEG.
  const format = extension === 'png' ? 'png' : 'jpg'
  return { fileName: `image_${timestamp}.${format}`, mimeType: getMimeType(format) }
}

/** "audio.wav" becomes "audio_<timestamp>.wav". */
export function stampName(name: string, timestamp: string): string {
  const [stem, ...rest] = name.split('.')
  return [`${stem}_${timestamp}`, ...rest].join('.')
}

/**
 * Returns a function that hands out names which are free in a folder. Unlike
 * `$qxFS.getUniqueNameInFolder` it keeps "#" and "%": the site will show these names.
 */
export async function freeNamesIn(qx: Services, folder: string) {
  const entries = (await qx.$qxFS.getDirectoryContents(folder).catch(ignoreMissing)) ?? []
  const freeName = freeNames(entries.map(({ name }) => name))
  return (wanted: string): string => freeName(wanted.replace(/[/\\]/g, '_'))
}
