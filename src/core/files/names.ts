import { removeSpecialCharactersForFiles } from '@/core/text/addresses'
import { safeDecodeURIComponent } from '@/core/text/decoding'
import { getFileExtension } from './mime'

/** A file name without what file systems refuse or addresses would misread. */
export function cleanFileName(name: string): string {
  return removeSpecialCharactersForFiles(safeDecodeURIComponent(name))
}

/** The cleaned name with a known extension; numbered when the folder has it already. */
export function freeFileName(
  fileName: string,
  defaultExtension: string | undefined,
  isTaken: (name: string) => boolean,
): string {
  const ownExtension = getFileExtension(fileName)
  const base = cleanFileName(ownExtension ? fileName.slice(0, fileName.lastIndexOf('.')) : fileName)
  const extension = ownExtension ?? defaultExtension
  const ending = extension ? `.${extension}` : ''
  let name = base + ending
  for (let number = 1; isTaken(name); number++) name = `${base}(${number})${ending}`
  return name
}
