import type { ModuleContent } from '@/core/components/course/types'

export interface FolderEntry {
  type: 'folder'
  name: string
  /** From the top down, such as "/a/c". */
  filepath: string
  /** Subfolders and files, in the order of their first appearance. */
  contents: Entry[]
}

export type Entry = FolderEntry | ModuleContent

export function isFolder(entry: Entry): entry is FolderEntry {
  return entry.type === 'folder'
}

/** Builds the tree from the files' paths. The top level has its folders before its files. */
export function formatContents(files: ModuleContent[] = []): Entry[] {
  const top: Entry[] = []
  const folders = new Map<string, FolderEntry>()
  for (const file of files) {
    let level = top
    let filepath = ''
    for (const name of file.filepath?.split('/').filter(Boolean) ?? []) {
      filepath += `/${name}`
      let folder = folders.get(filepath)
      if (!folder) {
        folder = { type: 'folder', name, filepath, contents: [] }
        folders.set(filepath, folder)
        level.push(folder)
      }
      level = folder.contents
    }
    level.push(file)
  }
  return [...top.filter(isFolder), ...top.filter((entry) => !isFolder(entry))]
}
