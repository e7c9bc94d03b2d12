import type { Services } from '@/kernel/services'
import type { PackageStatus } from '@/core/constants'
import type { CourseModule, Place } from '../types'
import { ModulePrefetchHandler, versionOfFiles } from './handler'

const operations = [
  'canUseCheckUpdates',
  'getDownloadedSize',
  'getDownloadSize',
  'getFiles',
  'getRevision',
  'getTimemodified',
  'hasUpdates',
  'invalidateModule',
  'isDownloadable',
  'loadContents',
  'prefetch',
  'removeFiles',
] as const
type Operation = (typeof operations)[number]

type Plain<Method> = Method extends (at: Place, ...more: infer More) => infer Answer
  ? (module: CourseModule, courseId: number, ...more: More) => Answer | Awaited<Answer>
  : never

/**
 * A handler as remote add-ons write it: a plain object, whose operations take a module and its course. A registered
 * one needs `component`, `isEnabled`, `prefetch` and `getDownloadSize`.
 */
export type PlainPrefetchHandler = Partial<
  Pick<ModulePrefetchHandler, 'component' | 'updatesNames' | 'isEnabled' | 'determineStatus'> & {
    [Name in Operation]: Plain<ModulePrefetchHandler[Name]>
  } & { invalidateContent(moduleId: number, courseId: number): unknown }
>

export function adaptHandler(
  qx: Services,
  plain: ModulePrefetchHandler | PlainPrefetchHandler,
): ModulePrefetchHandler {
  if (plain instanceof ModulePrefetchHandler) return plain
  const handler = new ModulePrefetchHandler(qx)
  const adapt =
    (name: Operation) =>
    async ({ module, courseId }: Place, ...more: unknown[]) => {
      module.contents ??= []
      return (plain[name] as (...about: unknown[]) => unknown)(module, courseId, ...more)
    }
  const adapted = operations.filter((name) => plain[name]).map((name) => [name, adapt(name)])
  return Object.assign(handler, {
    component: plain.component,
    // Without a pattern any update counts.
    updatesNames: plain.updatesNames ?? /(?:)/,
    isEnabled: () => plain.isEnabled?.(),
    determineStatus: (status: PackageStatus, canCheck: boolean, module: CourseModule) =>
      plain.determineStatus?.(status, canCheck, module) ?? status,
    invalidateContent: async ({ module, courseId }: Place) =>
      plain.invalidateContent?.(module.id, courseId),
    getIntroFiles: async () => [],
    getRevisionAndTimemodified: async (at: Place) => versionOfFiles(await handler.getFiles(at)),
    ...Object.fromEntries(adapted),
  })
}
