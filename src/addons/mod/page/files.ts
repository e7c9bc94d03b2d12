import { mapFilePaths } from '@/core/components/course/activity/content/files'
import type { ModuleContent } from '@/core/components/course/types'

const mainPath = '/mod_page/content/index.html'

/** A page may have a file "index.html" of its own, whose address has a revision in it. */
export function isMainPage({ filename, fileurl = '' }: ModuleContent): boolean {
  const paths = [mainPath, encodeURIComponent(mainPath)]
  return filename === 'index.html' && paths.some((path) => fileurl.indexOf(path) > 0)
}

/** The addresses of a page's files by the relative paths under which its markup names them. */
export function mapPaths(contents: ModuleContent[]): Record<string, string> {
  return mapFilePaths(contents.filter((file) => !isMainPage(file)))
}
