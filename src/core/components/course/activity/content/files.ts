import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { encodePath } from '@/core/files/addresses'
import { concatenatePaths, removeStartingSlash } from '@/core/files/paths'
import { safeDecodeURIComponent } from '@/core/util/decoding'
import type { CourseModule, ModuleContent } from '../../types'

/** The path of a file within its module, such as "images/a.png". */
export function relativePathOf({ filepath, filename }: ModuleContent): string {
  return removeStartingSlash(concatenatePaths(filepath ?? '/', filename))
}

/** The addresses of files by the relative paths under which markup names them. */
export function mapFilePaths(files: ModuleContent[]): Record<string, string> {
  const entries = files.flatMap((file) =>
    file.fileurl ? [[safeDecodeURIComponent(relativePathOf(file)), file.fileurl]] : [],
  )
  return Object.fromEntries(entries)
}

/**
 * The file that a relative reference names, with the reference's query and fragment. "#", "?" and
 * "%" also occur in file names, so the literal reading goes first.
 */
export function resolveReference(
  contents: ModuleContent[],
  reference: string,
): { file: ModuleContent; rest: string } | undefined {
  const literal = removeStartingSlash(reference)
  const rest = literal.match(/[?#][^]*$/)?.[0] ?? ''
  const bare = literal.slice(0, literal.length - rest.length)
  const readings = [
    { path: literal, rest: '' },
    { path: bare, rest },
    { path: safeDecodeURIComponent(bare), rest },
  ]
  for (const { path, rest } of readings) {
    const wanted = path.replace(/^\.\//, '')
    const file = contents.find((each) => each.type === 'file' && relativePathOf(each) === wanted)
    if (file) return { file, rest }
  }
  return undefined
}

/** The URL of a module's file for a frame: in the module's own folder, or else on the site. */
export async function findFrameAddress(
  qx: Services,
  module: CourseModule,
  file: ModuleContent,
  rest = '',
): Promise<string | undefined> {
  const { $qxFilepool: pool, $qxFS: files } = qx
  const site = await qx.$qxSitesManager.getSite()
  const place = [site.getId(), module.url ?? ''] as const
  const path = relativePathOf(file)
  try {
    await files.getFile(concatenatePaths(await pool.getPackageDirPathByUrl(...place), path))
    return concatenatePaths(await pool.getPackageDirUrlByUrl(...place), encodePath(path)) + rest
  } catch (failure) {
    ignore('find the downloaded page')(failure)
    if (!qx.$qxApp.isOnline() || !file.fileurl) return undefined
    const address = site.fixPluginfileURL(file.fileurl)
    return address + (address.includes('?') ? rest.replace(/^\?/, '&') : rest)
  }
}
