/** A file or folder. A course or activity is a folder that has a context and nothing else. */
export interface FileListEntry {
  contextid: number | null
  component: string | null
  filearea: string | null
  itemid: number | null
  filepath: string | null
  filename: string
  isdir: boolean
  url?: string
  /** Bytes. */
  filesize?: number
  /** Seconds. */
  timemodified?: number
}

declare module '@/core/sites/wire' {
  interface Answers {
    core_files_get_files: { files: FileListEntry[] }
  }
}
