import { readStructure } from '@/core/components/course/activity/content/structure'
import type { ModuleContent } from '@/core/components/course/types'
import type { TocEntry } from '@/core/ui/navigation/toc'
import { safeDecodeURIComponent } from '@/core/util/decoding'

export interface Chapter extends TocEntry {
  /** Digits. */
  id: string
}

export interface ChapterFiles {
  /** The address of the chapter's text. */
  indexUrl?: string
  /** Bytes, as the site lists it. */
  indexSize?: number
  /** When the text was changed, in seconds. */
  indexTime?: number
  /** The addresses of its other files, by the relative paths under which the text names them. */
  paths: Record<string, string>
}

/** By chapter id. */
export type ContentsMap = Record<string, ChapterFiles | undefined>

/** Chapters and subchapters in reading order. Throws when the table of contents is not JSON. */
export function getTocList(contents?: ModuleContent[]): Chapter[] {
  return readStructure(contents).map(({ href, title, level }) => ({
    id: href.replace('/index.html', ''),
    title,
    level,
  }))
}

export function getContentsMap(contents: ModuleContent[] = []): ContentsMap {
  const map: ContentsMap = {}
  for (const { type, filepath, filename, fileurl, filesize, timemodified } of contents) {
    const [root, id] = filepath?.match(/\/(\d+)\//) ?? []
    if (type !== 'file' || !filepath || !root || !fileurl) continue
    const chapter = (map[id] ??= { paths: {} })
    if (filepath === root && filename === 'index.html') {
      chapter.indexUrl = fileurl
      chapter.indexSize = filesize
      chapter.indexTime = timemodified
    } else if (filepath === root) {
      // The text names a file as its address does, but without the query.
      const inAddress = fileurl.split(`mod_book/chapter${root}`)[1]?.split('?')[0]
      chapter.paths[safeDecodeURIComponent(inAddress || filename)] = fileurl
    } else {
      chapter.paths[safeDecodeURIComponent(filepath.replace(root, '') + filename)] = fileurl
    }
  }
  return map
}
