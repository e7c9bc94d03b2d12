import { removeSpecialCharactersForFiles } from '@/core/text/addresses'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import { getFileExtension } from './mime'

/** URL-decodes a file name and replaces characters that are unsafe in paths or URLs. */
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
