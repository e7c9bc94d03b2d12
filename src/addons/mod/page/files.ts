import type { ModuleContent } from '@/core/components/course/types'
import { safeDecodeURIComponent } from '@/core/util/decoding'

const mainPath = '/mod_page/content/index.html'

/** A page may have a file "index.html" of its own, whose address has a revision in it. */
export function isMainPage({ filename, fileurl = '' }: ModuleContent): boolean {
  const paths = [mainPath, encodeURIComponent(mainPath)]
  return filename === 'index.html' && paths.some((path) => fileurl.indexOf(path) > 0)
}

/** The addresses of a page's files by the relative paths under which its markup names them. */
export function mapPaths(contents: ModuleContent[]): Record<string, string> {
  const entries = contents
    .filter((file) => !isMainPage(file))
    .flatMap(({ filepath = '/', filename, fileurl }) =>
      fileurl ? [[safeDecodeURIComponent(filepath.slice(1) + filename), fileurl]] : [],
    )
  return Object.fromEntries(entries)
}
