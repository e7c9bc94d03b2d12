/*
 * Builds a plain object through which an add-on drives a `ModulePrefetchHandler` without the
 * class. Calls with a module and course id are turned into a `Place` and run on the hidden
 * handler. Before each of those, whatever the add-on has assigned to the object is copied onto
 * that handler, so both sides share one set of overrides. Package status and running downloads
 * stay with the handler.
 */
import type { Services } from '@/kernel/services'
import type { CourseModule, Place } from '../types'
import {
  handlersBehind,
  placeOperations,
  sharedOperations,
  toPrefetchHandler,
  type PlaceOperation,
  type PlainOperations,
  type PlainPrefetchHandler,
} from './from-add-on'
import { ModulePrefetchHandler, type PackageVersion } from './handler'

/** An activity's own download, as `prefetchPackage` of an add-on's handler runs it. */
type PlainDownload<More extends unknown[]> = (
  module: CourseModule,
  courseId: number,
  single: boolean,
  siteId: string,
  ...more: More
) => PackageVersion | Promise<PackageVersion>

/** Makes handlers for add-ons that a site brings, which cannot import the class. */
export class PrefetchFactory {
  constructor(private readonly qx: Services) {}

  /** The operations call one another in the form that add-ons know, so that these can replace any of them. */
  createPrefetchHandler(component: string, likeResource: unknown = false) {
    const { $qxSite, $qxSitesManager: sites } = this.qx
    const { prototype } = ModulePrefetchHandler
    const isResource = !!likeResource
    const handler = Object.assign(new ModulePrefetchHandler(this.qx), { component, isResource })
    /** The class's operation, in the form that add-ons call. */
    const offer = (name: PlaceOperation): unknown => {
      // Taken from the prototype, as `handler[name]` may lead back to the add-on's replacement,
      // which would loop if it calls the operation it replaced.
      const operation = prototype[name] as (at: Place, ...more: unknown[]) => unknown
      return (module: CourseModule, courseId: number, ...more: unknown[]) => {
        const at = { module, courseId, site: sites.getCurrentSite()! }
        // Looked up on each call, so that replacements assigned since the last one take effect.
        return operation.call(toPrefetchHandler(this.qx, plain), at, ...more)
      }
    }
    /** All that the package of a module needs of its `Place`. */
    const placeOf = (id: number, siteId = $qxSite.getId()) =>
      ({ module: { id }, site: { getId: () => siteId } }) as Place
    const inherited = {
      component,
      isResource,
      updatesNames: handler.updatesNames,
      ...(Object.fromEntries(
        placeOperations.map((name) => [name, offer(name)]),
      ) as PlainOperations),
      ...Object.fromEntries(sharedOperations.map((name) => [name, prototype[name].bind(handler)])),
      // The handler's own `isEnabled` may by now ask `plain`, which inherits this one: calling it
      // here would never end.
      isEnabled: () => prototype.isEnabled.call(handler),
      invalidateContent: (id: number) => prototype.invalidateContent.call(handler, placeOf(id)),
      // Gives `mod_x#12` for module 12 of `mod_x`; the handler's own key for running downloads
      // also starts with the site's id.
      getUniqueId: (id: number) => `${component}#${id}`,
      isDownloading: (id: number, siteId?: string) => handler.isDownloading(placeOf(id, siteId)),
      // Settles with the running download, or resolves at once if there is none.
      getOngoingDownload: async (id: number, siteId?: string) =>
        handler.getOngoingDownload(placeOf(id, siteId)),
      // The download has already begun, so the handler only records it, unless another is recorded
      // for that module.
      addOngoingDownload: (id: number, download: Promise<void>, siteId?: string) =>
        handler.addOngoingDownload(placeOf(id, siteId), () => download),
      setDownloading: (id: number, siteId?: string) => handler.setDownloading(placeOf(id, siteId)),
      setDownloaded: (id: number, siteId?: string, revision?: number | string, timemod?: number) =>
        handler.setDownloaded(placeOf(id, siteId), { revision, timemod }),
      setPreviousStatusAndReject: (id: number, error: unknown, siteId?: string) =>
        handler.setPreviousStatusAndReject(placeOf(id, siteId), error),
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
    // Starts without own properties: `toPrefetchHandler` takes own ones for the add-on's
    // replacements.
    const plain: typeof inherited & PlainPrefetchHandler = Object.create(inherited)
    // Without this entry `toPrefetchHandler` would build a new handler on each call, with no
    // record of running downloads.
    handlersBehind.set(plain, handler)
    return plain
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxPrefetchFactory: PrefetchFactory
  }
}
