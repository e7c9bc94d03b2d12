import type { Services } from '@/kernel/services'
import { ignoreMissing } from '@/core/files/errors'
import { getFileExtension, getMimeType } from '@/core/files/mime'
import { getFileAndDirectoryFromPath } from '@/core/files/paths'

/** The last segment of a path, without the query that photo libraries append ("photo.png?1234"). */
export function nameOfPath(path: string): string {
  return getFileAndDirectoryFromPath(path).name.replace(/(\.[^.?]+)\?[^.]*$/, '$1')
}

/** A library picture keeps its name if the extension is known; any other gets a generated one. */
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
 * Returns a function that hands out names which are free in a folder, numbered "(1)", "(2)" where
 * needed. Unlike `$qxFS.getUniqueNameInFolder` it keeps "#" and "%": the site will show these names.
 */
export async function freeNamesIn(qx: Services, folder: string) {
  const entries = (await qx.$qxFS.getDirectoryContents(folder).catch(ignoreMissing)) ?? []
  // Lower case, because the file systems of Windows and macOS ignore case.
  const taken = new Set(entries.map(({ name }) => name.toLowerCase()))
  return (wanted: string): string => {
    const safe = wanted.replace(/[/\\]/g, '_')
    const [, stem, extension] = safe.match(/^(.+)(\.[^.]+)$/) ?? [safe, safe, '']
    let name = safe
    for (let count = 1; taken.has(name.toLowerCase()); count++) {
      name = `${stem}(${count})${extension}`
    }
    taken.add(name.toLowerCase())
    return name
  }
}
