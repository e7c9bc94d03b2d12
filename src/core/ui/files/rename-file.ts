import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { concatenatePaths, getFileAndDirectoryFromPath } from '@/core/files/paths'

/** The input pattern for a file name: not blank, no path separators, no "..". */
export const usableName = String.raw`(?!.*\.\.)[^\/\\]*[^\/\\\s][^\/\\]*`

/** Renames a file within its folder. Rejects with a message when the name is taken. */
export async function renameFile(
  { $qxFS: files, $qxLang: language }: Services,
  file: FileEntry,
  name: string,
): Promise<FileEntry> {
  const { directory } = getFileAndDirectoryFromPath(file.fullPath)
  const neighbours = await files.getDirectoryContents(directory)
  // Some file systems are case-insensitive.
  const isTaken = neighbours.some(
    (other) => other.name !== file.name && other.name.toLowerCase() === name.toLowerCase(),
  )
  if (isTaken) return language.translateAndReject('qx.core.errorfileexistssamename')
  return files.moveFile(file.fullPath, concatenatePaths(directory, name))
}
