/*
 * Translates between two ways of writing a download handler: the class, whose operations take a
 * Place, and plain objects, whose operations take a module and a course ID. adaptHandler turns a
 * plain object into a class instance. PrefetchFactory goes the other way: it makes plain objects
 * whose inherited operations run the class's code on the adapted instance, so that a replacement
 * set on the object is reached from inside. The weak map ties such an object to its one instance,
 * and both directions rely on it.
 */
import type { Services } from '@/kernel/services'
import type { PackageStatus } from '@/core/constants'
import type { CourseModule, Place } from '../types'
import { ModulePrefetchHandler, versionOfFiles, type PackageVersion } from './handler'

/**
 * The list drives both the types below and the conversion at run time. A name missing here is
 * neither adapted nor offered by the factory, unless it is written out by hand as
 * invalidateContent is.
 */
const operations = [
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
type Operation = (typeof operations)[number]

/**
 * Swaps the leading Place for a module and a course ID and keeps further parameters. An add-on may
 * answer with or without a promise: Promise<number> becomes Promise<number> | number.
 */
type Plain<Method> = Method extends (at: Place, ...more: infer More) => infer Answer
  ? (module: CourseModule, courseId: number, ...more: More) => Answer | Awaited<Answer>
  : never
type PlainOperations = { [Name in Operation]: Plain<ModulePrefetchHandler[Name]> }

/** Operations that take no `Place`, and so are the same in an add-on. */
const sharedOperations = [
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

/** An activity's own download, as `prefetchPackage` of an add-on's handler runs it. */
type PlainDownload<More extends unknown[]> = (
  module: CourseModule,
  courseId: number,
  single: boolean,
  siteId: string,
  ...more: More
) => PackageVersion | Promise<PackageVersion>

/** The handlers behind the objects that `createPrefetchHandler` has made. */
const inherited = new WeakMap<object, ModulePrefetchHandler>()

/**
 * A hand-written object gets a new instance at each call. One from the factory gets its single
 * instance, updated in place with the replacements that the object has by now.
 */
export function adaptHandler(
  qx: Services,
  plain: ModulePrefetchHandler | PlainPrefetchHandler,
): ModulePrefetchHandler {
  if (plain instanceof ModulePrefetchHandler) return plain
  const base = inherited.get(plain)
  const handler = base ?? new ModulePrefetchHandler(qx)
  // Without what it inherits: the base does that itself, for the site in `Place`.
  const own: PlainPrefetchHandler = base ? { ...plain } : plain
  // Calls the operation on the plain object, so that its own fields are found through this. Being
  // async, it turns a plain answer into a promise and a throw into a rejection.
  const adapt =
    (name: Operation) =>
    async ({ module, courseId }: Place, ...more: unknown[]) => {
      module.contents ??= []
      return (plain[name] as (...about: unknown[]) => unknown)(module, courseId, ...more)
    }
  // Names that the object lacks are left out, so the class's method stays in force for them.
  const adapted = operations.filter((name) => own[name]).map((name) => [name, adapt(name)])
  const shared = sharedOperations.filter((name) => own[name]).map((name) => [name, own[name]])
  const defaults = {
    getIntroFiles: async () => [],
    getRevisionAndTimemodified: async (at: Place) => versionOfFiles(await handler.getFiles(at)),
  }
  // Later sources win, so an operation of the object replaces a default of the same name. For an
  // object from the factory the defaults are false, which Object.assign skips.
  return Object.assign(handler, !base && defaults, {
    component: plain.component,
    // Without a pattern any update counts.
    updatesNames: plain.updatesNames ?? /(?:)/,
    isEnabled: () => plain.isEnabled?.(),
    determineStatus: (status: PackageStatus, canCheck: boolean, module: CourseModule) =>
      plain.determineStatus?.(status, canCheck, module) ?? status,
    invalidateContent: async ({ module, courseId }: Place) =>
      plain.invalidateContent?.(module.id, courseId),
    ...Object.fromEntries([...adapted, ...shared]),
  })
}

/** Makes handlers for add-ons that a site brings, which cannot import the class. */
export class PrefetchFactory {
  constructor(private readonly qx: Services) {}

  /** The operations call one another in the form that add-ons know, so that these can replace any of them. */
  createPrefetchHandler(component: string, likeResource: unknown = false) {
    const { $qxSite, $qxSitesManager: sites } = this.qx
    const { prototype } = ModulePrefetchHandler
    const isResource = !!likeResource
    const handler = Object.assign(new ModulePrefetchHandler(this.qx), { component, isResource })
    // The class's code runs with the adapted handler as this. Adapting again at each call picks up
    // replacements made since: once getFiles is replaced, the inherited getDownloadSize uses the
    // new one.
    const offer = (name: Operation): unknown => {
      const operation = prototype[name] as (at: Place, ...more: unknown[]) => unknown
      return (module: CourseModule, courseId: number, ...more: unknown[]) => {
        const at = { module, courseId, site: sites.getCurrentSite()! }
        return operation.call(adaptHandler(this.qx, plain), at, ...more)
      }
    }
    // Holds just the two IDs in spite of the cast, so it suits only methods that read nothing else
    // of a Place.
    const packageOf = (id: number, siteId = $qxSite.getId()) =>
      ({ module: { id }, site: { getId: () => siteId } }) as Place
    const base = {
      component,
      isResource,
      updatesNames: handler.updatesNames,
      ...(Object.fromEntries(operations.map((name) => [name, offer(name)])) as PlainOperations),
      ...Object.fromEntries(sharedOperations.map((name) => [name, prototype[name].bind(handler)])),
      // Goes to the prototype because adaptHandler overwrites isEnabled on this very instance with
      // a call back to the plain object, which would recurse without end.
      isEnabled: () => prototype.isEnabled.call(handler),
      invalidateContent: (id: number) => prototype.invalidateContent.call(handler, packageOf(id)),
      getUniqueId: (id: number) => `${component}#${id}`,
      isDownloading: (id: number, siteId?: string) => handler.isDownloading(packageOf(id, siteId)),
      getOngoingDownload: async (id: number, siteId?: string) =>
        handler.getOngoingDownload(packageOf(id, siteId)),
      // The download is running already; the function merely hands over its promise.
      addOngoingDownload: (id: number, download: Promise<void>, siteId?: string) =>
        handler.addOngoingDownload(packageOf(id, siteId), () => download),
      setDownloading: (id: number, siteId?: string) =>
        handler.setDownloading(packageOf(id, siteId)),
      setDownloaded: (id: number, siteId?: string, revision?: number | string, timemod?: number) =>
        handler.setDownloaded(packageOf(id, siteId), { revision, timemod }),
      setPreviousStatusAndReject: (id: number, error: unknown, siteId?: string) =>
        handler.setPreviousStatusAndReject(packageOf(id, siteId), error),
      prefetchPackage: async <More extends unknown[]>(
        module: CourseModule,
        courseId: number,
        single: boolean,
        download: PlainDownload<More>,
        siteId?: string,
        ...more: More
      ) => {
        const site = await sites.getSite(siteId)
        const run = () => download.call(plain, module, courseId, single, site.getId(), ...more)
        return handler.prefetchPackage({ module, courseId, site }, run)
      },
    }
    // The defaults sit on the prototype, so the object's own properties are just what the add-on
    // has set. The spread in adaptHandler depends on that to tell the two apart.
    const plain: typeof base & PlainPrefetchHandler = Object.create(base)
    inherited.set(plain, handler)
    return plain
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxPrefetchFactory: PrefetchFactory
  }
}
