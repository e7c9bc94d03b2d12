import type { Services } from '@/kernel/services'
import type { FileEntry } from '@/core/files/entries'
import { concatenatePaths, getFileAndDirectoryFromPath } from '@/core/files/paths'

/** The pattern of a field for names: something to read, and nothing that leads to another folder. */
export const usableName = String.raw`(?!.*\.\.)[^\/\\]*[^\/\\\s][^\/\\]*`

/** Gives a file another name in its folder. Fails with a text when another file has the name. */
export async function renameFile(
  { $qxFS: files, $qxLang: language }: Services,
  file: FileEntry,
  name: string,
): Promise<FileEntry> {
  const { directory } = getFileAndDirectoryFromPath(file.fullPath)
  const neighbours = await files.getDirectoryContents(directory)
  // To some systems, names that differ only in case are the same.
  const isTaken = neighbours.some(
    (other) => other.name !== file.name && other.name.toLowerCase() === name.toLowerCase(),
  )
  if (isTaken) return language.translateAndReject('qx.core.errorfileexistssamename')
  return files.moveFile(file.fullPath, concatenatePaths(directory, name))
}
