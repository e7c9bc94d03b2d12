import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { PackageStatus } from '@/core/constants'
import type { ContentFile } from '@/core/filepool'
import { addressOf } from '@/core/filepool/ids'
import { settleAll } from '@/core/util/promises'
import type { CourseModule, Place } from '../types'
import { ModulePrefetchHandler, versionOfFiles } from './handler'

/** Operations that take a `Place`, for which an add-on's take a module and its course. */
export const placeOperations = [
  'canUseCheckUpdates',
  'download',
  'downloadOrPrefetch',
  'getDownloadedSize',
  'getDownloadingFilesEventNames',
  'getDownloadSize',
  'getFileEventNames',
  'getFiles',
  'getIntroFiles',
  'getRevision',
  'getRevisionAndTimemodified',
  'getTimemodified',
  'hasUpdates',
  'invalidateModule',
  'isDownloadable',
  'loadContents',
  'prefetch',
  'removeFiles',
] as const
export type PlaceOperation = (typeof placeOperations)[number]

type Plain<Method> = Method extends (at: Place, ...more: infer More) => infer Answer
  ? (module: CourseModule, courseId: number, ...more: More) => Answer | Awaited<Answer>
  : never
export type PlainOperations = { [Name in PlaceOperation]: Plain<ModulePrefetchHandler[Name]> }

/** Operations that take no `Place`, and so are the same in an add-on. */
export const sharedOperations = [
  'getContentDownloadableFiles',
  'getIntroFilesFromInstance',
  'isFileDownloadable',
] as const

/**
 * A handler as remote add-ons write it: a plain object, whose operations take a module and its course. A registered
 * one needs `component`, `isEnabled`, `prefetch` and `getDownloadSize`.
 */
export type PlainPrefetchHandler = Partial<
  Pick<
    ModulePrefetchHandler,
    | 'component'
    | 'updatesNames'
    | 'isEnabled'
    | 'determineStatus'
    | (typeof sharedOperations)[number]
  > &
    PlainOperations & { invalidateContent(moduleId: number, courseId?: number): unknown }
>

/** The handlers behind the plain objects that `createPrefetchHandler` has made for add-ons. */
export const handlersBehind = new WeakMap<object, ModulePrefetchHandler>()

/** The application's own form of a handler, which may be `given` as an add-on's plain object. */
export function toPrefetchHandler(
  qx: Services,
  given: ModulePrefetchHandler | PlainPrefetchHandler,
): ModulePrefetchHandler {
  if (given instanceof ModulePrefetchHandler) return given
  const behind = handlersBehind.get(given)
  // The add-on may have replaced operations of the object since the last call. Those that the object inherits are
  // left out: the handler does them itself, for the site in `Place`.
  if (behind) return Object.assign(behind, overridesOf(given, { ...given }))
  const { $qxFilepool: pool, $qxFS: files } = qx
  const { prototype } = ModulePrefetchHandler
  const handler = new ModulePrefetchHandler(qx)
  const isUsed = (at: Place, file: ContentFile) =>
    pool.isFileUsedByUrl(at.site.getId(), addressOf(file))
  const defaults = {
    getIntroFiles: async () => [],
    isFileDownloadable: () => true,
    getRevisionAndTimemodified: async (at: Place) => versionOfFiles(await handler.getFiles(at)),
    // An add-on may have downloaded files without naming its component: those that it lists and nothing uses.
    async getDownloadedSize(at: Place) {
      const measure = async (file: ContentFile) => {
        if (await isUsed(at, file)) return 0
        return files.getFileSize(await pool.getFilePathByUrl(at.site.getId(), addressOf(file)))
      }
      // Some contents have no address.
      const sizes = (await handler.getFiles(at)).map((file) =>
        measure(file).catch(ignore('measure a file', () => 0)),
      )
      const size = (await Promise.all(sizes)).reduce((sum, each) => sum + each, 0)
      return size + (await prototype.getDownloadedSize.call(handler, at))
    },
    async removeFiles(at: Place) {
      await prototype.removeFiles.call(handler, at)
      const remove = async (file: ContentFile) => {
        if (!(await isUsed(at, file))) await pool.removeFileByUrl(at.site.getId(), addressOf(file))
      }
      await settleAll((await handler.getFiles(at)).map(remove))
    },
  }
  return Object.assign(handler, defaults, overridesOf(given, given))
}

/** What an add-on's object puts in place of a handler's members. `own` has the operations that count. */
function overridesOf(plain: PlainPrefetchHandler, own: PlainPrefetchHandler) {
  const adapt =
    (name: PlaceOperation) =>
    async ({ module, courseId }: Place, ...more: unknown[]) => {
      module.contents ??= []
      return (plain[name] as (...about: unknown[]) => unknown)(module, courseId, ...more)
    }
  const adapted = placeOperations.filter((name) => own[name]).map((name) => [name, adapt(name)])
  const shared = sharedOperations.filter((name) => own[name]).map((name) => [name, own[name]])
  return {
    component: plain.component,
    // Without a pattern any update counts.
    updatesNames: plain.updatesNames ?? /(?:)/,
    isEnabled: () => plain.isEnabled?.(),
    determineStatus: (status: PackageStatus, canCheck: boolean, module: CourseModule) =>
      plain.determineStatus?.(status, canCheck, module) ?? status,
    ...(own.invalidateContent && {
      invalidateContent: async ({ module, courseId }: Place) =>
        plain.invalidateContent?.(module.id, courseId),
    }),
    ...Object.fromEntries([...adapted, ...shared]),
  }
}
