import { mapFilePaths } from '@/core/components/course/activity/content/files'
import type { ModuleContent } from '@/core/components/course/types'

const mainPath = '/mod_page/content/index.html'

/** Whether a file is the page itself, and not an attached "index.html", whose URL has a revision in it. */
export function isMainPage({ filename, fileurl = '' }: ModuleContent): boolean {
  const paths = [mainPath, encodeURIComponent(mainPath)]
  return filename === 'index.html' && paths.some((path) => fileurl.indexOf(path) > 0)
}

/** The addresses of a page's files by the relative paths under which its markup names them. */
export function mapPaths(contents: ModuleContent[]): Record<string, string> {
  return mapFilePaths(contents.filter((file) => !isMainPage(file)))
}
