import { computed, reactive, ref } from 'vue'
import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDontShowError,
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloadable,
  qxCoreNotDownloaded,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import { qxCoreEventPackageStatusChanged } from '@/core/events'
import { promiseWorks } from '@/core/util/promises'
import type { DownloadSize } from '@/core/util/sizes'
import { useModuleScreen } from '../module-downloads'
import type { ModulePrefetchHandler } from '../prefetch/handler'
import type { CourseModule, Place } from '../types'
import { componentOf } from './names'

export interface DownloadOptions {
  /** The size in the question before the download, if not the handler's. `false` asks nothing. */
  size?: false | ((qx: Services, at: Place, isOutdated: boolean) => Promise<DownloadSize>)
  /** Downloads at once instead of through the queue, for a user who waits to open it. */
  immediate?: boolean
  /** The player can also load its files from the site, so it opens even if the download fails. */
  playsOnline?: boolean
  /** Loads the module's contents before the first status, for a handler whose status depends on them. */
  needsContents?: boolean
}

export type ModuleDownload = ReturnType<typeof useModuleDownload>

type Fetch = (at: Place, handler: ModulePrefetchHandler) => Promise<void>

/** Follows and starts the download of one module, for as long as the calling row or screen lives. */
export function useModuleDownload(
  qx: Services,
  module: CourseModule,
  courseId: number,
  options: DownloadOptions = {},
) {
  const { size, immediate } = options
  const { $qxCoursePrefetchDelegate: registry, $qxApp: app, $qxSitesManager: sites } = qx
  const screen = useModuleScreen()
  const status = ref<PackageStatus>()
  const pending = ref(0)
  const hasMissedUpdate = ref(false)

  screen.statusObserver = qx.$qxEvents.on(qxCoreEventPackageStatusChanged, (change) => {
    if (change.siteid !== qx.$qxSite.getId() || change.componentId !== module.id) return
    if (change.component !== componentOf(module.modname) || !change.status) return
    status.value = registry.determineModuleStatus(module, change.status)
  })
  // An event may bring a newer status while this one is read. Then the event's stays.
  const firstStatus = whileBusy(readStatus()).then(
    (found) => (status.value ??= found),
    ignore('read the status of a download'),
  )

  /** Reads the status again after a load of the activity, which may have been updated on the site. */
  async function refresh() {
    await firstStatus
    registry.invalidateModuleStatusCache(module)
    const before = status.value
    const reading = registry.getModuleStatus(module, courseId)
    const found = await reading.catch(ignore('read the status of a download'))
    // If an event has brought another status meanwhile, that one is newer.
    if (found && status.value === before) status.value = found
  }

  async function readStatus() {
    if (options.needsContents) {
      await qx.$qxCourse.loadListedContents(module, courseId).catch(ignore('load the contents'))
    }
    return registry.getModuleStatus(module, courseId)
  }

  function whileBusy<T>(work: Promise<T>): Promise<T> {
    pending.value++
    return work.finally(() => pending.value--)
  }

  async function locate() {
    const at: Place = { module, courseId, site: await sites.getSite() }
    const handler = registry.getPrefetchHandlerFor(module.modname)
    return handler ? { at, handler } : Promise.reject()
  }

  /** Downloads at the user's request, and resolves to whether that is done. A failure is shown. */
  async function start(fetch: Fetch = (at, handler) => handler.prefetch(at, true)) {
    const isDone = await whileBusy(promiseWorks(confirmAndFetch(fetch)))
    return isDone && !screen.isDestroyed
  }

  async function confirmAndFetch(fetch: Fetch): Promise<void> {
    const { at, handler } = await locate()
    let asked: DownloadSize | number = { size: 0, total: true }
    if (size !== false && !handler.isDownloading(at)) {
      const isOutdated = status.value === qxCoreOutdated
      const measuring = size ? size(qx, at, isOutdated) : handler.getDownloadSize(at)
      asked = await sites.forCurrentUser(measuring).catch((failure) => {
        if (!screen.isDestroyed)
          qx.$qxUtil.showErrorModalDefault(failure, 'qx.core.errordownloading')
        return Promise.reject()
      })
    }
    const fetching = { prefetch: () => fetch(at, handler) }
    await qx.$qxCourseHelper.prefetchModule(screen, fetching, module, asked, false, courseId)
  }

  /** Tells of missing files, unless the earlier download is up to date, or there is no connection. */
  function warnOfMissingFiles(failure: unknown) {
    logFailure('Could not download all files of an activity', failure)
    if (screen.isDestroyed || !app.isOnline() || status.value === qxCoreDownloaded) return
    void qx.$qxUtil.showToast('qx.core.errordownloadingsomefiles', true)
  }

  /** Downloads without asking, and reads the module's contents as soon as they are known; the files follow. */
  async function forReading<T>(read: () => Promise<T>): Promise<T> {
    let downloading: Promise<void> | undefined
    const begin = async () => {
      const { at, handler } = await locate()
      downloading = handler.download(at)
      await handler.untilReadable(at, downloading)
    }
    // If the site is silent, the user reads what is on the device, and the download goes on.
    await qx.$qxSite.unlessSilent(promiseWorks(begin()))
    await qx.$qxCourse.loadModuleContents(module, courseId)
    const content = await read()
    await firstStatus
    downloading?.catch(warnOfMissingFiles)
    return content
  }

  /** Whether an older version is on the device, also while it is being updated. */
  async function hasOldVersion(): Promise<boolean> {
    if (status.value !== qxCoreDownloading) return status.value === qxCoreOutdated
    const { at, handler } = await locate()
    const owner = [at.site.getId(), handler.component, module.id] as const
    return (await qx.$qxFilepool.getPackagePreviousStatus(...owner)) !== qxCoreNotDownloaded
  }

  /**
   * Brings the download up to date, as far as the player needs it to open, and resolves to whether it may. An
   * older version will do while offline, and no failure keeps the user from work that waits on the device.
   * After any other failure the screen can offer that version, by `isUpdateMissed`.
   */
  async function beforePlaying(hasWaiting = false): Promise<boolean> {
    hasMissedUpdate.value = false
    await firstStatus
    // The activity may have opened since this status was read, or the site did not answer then.
    if (status.value === qxCoreNotDownloadable) await whileBusy(refresh())
    if (status.value === qxCoreDownloaded || status.value === qxCoreNotDownloadable) return true
    const hasOld = await hasOldVersion()
    if (!app.isOnline() && (hasWaiting || hasOld)) return true
    const canPlayOnline = options.playsOnline && app.isOnline() && !hasOld
    const isReady = await start((at, handler) => {
      const opening = untilReadable(at, handler, hasWaiting || hasOld)
      if (hasWaiting) return opening.catch(ignore('update the download'))
      return canPlayOnline ? opening.catch(leaveToPlayer) : opening
    })
    hasMissedUpdate.value = !isReady
    return isReady
  }

  /** Downloads until nothing but files is missing. While the site is silent, an older version will do. */
  async function untilReadable(at: Place, handler: ModulePrefetchHandler, hasOld: boolean) {
    const downloading = immediate ? handler.download(at) : handler.prefetch(at, 'playing')
    const readable = handler.untilReadable(at, downloading)
    await (hasOld ? qx.$qxSite.unlessSilent(readable) : readable)
    downloading.catch(warnOfMissingFiles)
  }

  /**
   * Lets the player get missing files online. If the user has closed a form, such as the one for a password,
   * the player does not open.
   */
  function leaveToPlayer(failure: unknown) {
    if (failure === qxCoreDontShowError) throw failure
    warnOfMissingFiles(failure)
  }

  return reactive({
    /** Undefined until it is known. */
    status,
    /** Whether the user waits for the download. One that runs in the background does not count. */
    isBusy: computed(() => pending.value > 0),
    /** Whether an outdated download could not be brought up to date before playing. */
    isUpdateMissed: computed(
      () => hasMissedUpdate.value && status.value === qxCoreOutdated && !pending.value,
    ),
    whileBusy,
    refresh,
    start,
    forReading,
    beforePlaying,
  })
}
