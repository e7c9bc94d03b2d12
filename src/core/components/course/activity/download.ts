import { computed, onScopeDispose, reactive, ref } from 'vue'
import { ignore, logFailure } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import {
  qxCoreDontShowError,
  qxCoreDownloaded,
  qxCoreDownloading,
  qxCoreNotDownloadable,
  qxCoreOutdated,
  type PackageStatus,
} from '@/core/constants'
import { qxCoreEventPackageStatusChanged } from '@/core/events'
import { promiseWorks } from '@/core/util/promises'
import type { CourseModule, Place } from '../types'
import { componentOf } from './names'

export interface DownloadOptions {
  /** When an outdated download is invalidated: before the question (the default), or after it. */
  invalidates?: 'first' | 'confirmed' | 'never'
  /** Replaces the question about the size, and rejects when the user declines. `false` asks nothing. */
  confirm?: false | ((qx: Services, at: Place, isOutdated: boolean) => Promise<unknown>)
  /** Downloads at once instead of through the queue, for a user who waits to open it. */
  immediate?: boolean
  /** The player can also do without a download, so that a file that cannot be had keeps nobody out. */
  playsOnline?: boolean
  /** Loads the module's contents before the first status, for a handler whose status depends on them. */
  needsContents?: boolean
}

export type ModuleDownload = ReturnType<typeof useModuleDownload>

/** Follows and starts the download of one module, for as long as the calling row or screen lives. */
export function useModuleDownload(
  qx: Services,
  module: CourseModule,
  courseId: number,
  options: DownloadOptions = {},
) {
  const { invalidates = 'first', confirm, immediate } = options
  const { $qxCoursePrefetchDelegate: registry, $qxApp: app, $qxUtil: util } = qx
  const status = ref<PackageStatus>()
  const pending = ref(0)
  const hasMissedUpdate = ref(false)
  let isDisposed = false

  const observer = qx.$qxEvents.on(qxCoreEventPackageStatusChanged, (change) => {
    if (change.siteid !== qx.$qxSite.getId() || change.componentId !== module.id) return
    if (change.component !== componentOf(module.modname) || !change.status) return
    status.value = registry.determineModuleStatus(module, change.status)
  })
  onScopeDispose(() => {
    isDisposed = true
    observer.off()
  })
  // An event that arrives meanwhile is newer than this answer.
  const firstStatus = whileBusy(readStatus()).then(
    (found) => (status.value ??= found),
    ignore('read the status of a download'),
  )

  /** For a screen that has loaded its activity again, which may have been updated on the site. */
  async function refresh() {
    await firstStatus
    registry.invalidateModuleStatusCache(module)
    const before = status.value
    const reading = registry.getModuleStatus(module, courseId)
    const found = await reading.catch(ignore('read the status of a download'))
    // Otherwise an event has brought a newer one.
    if (found && status.value === before) status.value = found
  }

  async function readStatus() {
    if (options.needsContents) {
      await qx.$qxCourse.loadModuleContents(module, courseId).catch(ignore('load the contents'))
    }
    return registry.getModuleStatus(module, courseId)
  }

  function whileBusy<T>(work: Promise<T>): Promise<T> {
    pending.value++
    return work.finally(() => pending.value--)
  }

  async function locate() {
    const at: Place = { module, courseId, site: await qx.$qxSitesManager.getSite() }
    const handler = registry.getPrefetchHandlerFor(module.modname)
    return handler ? { at, handler } : Promise.reject()
  }

  /** Resolves to false when the user declines. */
  async function confirmAndDownload(): Promise<boolean> {
    const { at, handler } = await locate()
    const isOutdated = status.value === qxCoreOutdated
    const invalidate = () => handler.invalidateContent(at).catch(ignore('invalidate the module'))
    if (isOutdated && invalidates === 'first') await invalidate()
    if (confirm !== false) {
      const question = confirm
        ? confirm(qx, at, isOutdated)
        : util.confirmDownloadSize(
            await qx.$qxSitesManager.forCurrentUser(handler.getDownloadSize(at)),
          )
      if (!(await promiseWorks(question))) return false
    }
    if (isOutdated && invalidates === 'confirmed') await invalidate()
    await (immediate ? handler.download(at) : handler.prefetch(at, true))
    return true
  }

  /** Downloads at the user's request, shows a failure, and resolves to whether it succeeded. */
  function start(): Promise<boolean> {
    return whileBusy(confirmAndDownload()).catch((error) => {
      if (!isDisposed) util.showErrorModalDefault(error, 'qx.core.errordownloading')
      return false
    })
  }

  /**
   * Downloads, or leaves it to the player to get from the site what cannot be downloaded. Resolves to false
   * when the user has closed a form of the download, such as that for a password.
   */
  async function startOrPlayOnline(): Promise<boolean> {
    try {
      return await whileBusy(confirmAndDownload())
    } catch (error) {
      if (error === qxCoreDontShowError) return false
      logFailure('Could not download before playing', error)
      if (!isDisposed) void util.showToast('qx.core.errordownloadingsomefiles', true)
      return true
    }
  }

  /** Downloads without asking and then reads the module's contents; after a failure, what is there. */
  async function forReading<T>(read: () => Promise<T>): Promise<T> {
    const downloading = promiseWorks(locate().then(({ at, handler }) => handler.download(at)))
    // With a silent site the download goes on while the user reads.
    const isComplete = (await qx.$qxSite.unlessSilent(downloading))?.data ?? true
    await qx.$qxCourse.loadModuleContents(module, courseId)
    const content = await read()
    if (!isComplete && app.isOnline()) void warnOfMissingFiles()
    return content
  }

  /** An earlier download that is still up to date lacks nothing. */
  async function warnOfMissingFiles() {
    await firstStatus
    if (isDisposed || status.value === qxCoreDownloaded) return
    util.showErrorModal('qx.core.errordownloadingsomefiles', true)
  }

  /**
   * Brings the download up to date and resolves to whether the player may open. An outdated download
   * will do while offline, and no failure keeps the user from work that waits on the device. After any
   * other failure the screen can offer it, by `isUpdateMissed`.
   */
  async function beforePlaying(hasWaiting = false): Promise<boolean> {
    hasMissedUpdate.value = false
    await firstStatus
    if (status.value === qxCoreDownloaded || status.value === qxCoreNotDownloadable) return true
    if (!app.isOnline() && (hasWaiting || status.value === qxCoreOutdated)) return true
    if (!hasWaiting) {
      const canPlayOnline = options.playsOnline && app.isOnline()
      if (canPlayOnline && status.value !== qxCoreOutdated) return startOrPlayOnline()
      const isReady = await start()
      hasMissedUpdate.value = !isReady
      return isReady
    }
    return (await whileBusy(confirmAndDownload()).catch(ignore('update the download'))) ?? true
  }

  return reactive({
    /** Undefined until it is known. */
    status,
    /** Whether a spinner is due. */
    isBusy: computed(() => pending.value > 0 || status.value === qxCoreDownloading),
    /** Whether an outdated download could not be brought up to date before playing. */
    isUpdateMissed: computed(
      () => hasMissedUpdate.value && status.value === qxCoreOutdated && !pending.value,
    ),
    refresh,
    start,
    forReading,
    beforePlaying,
  })
}
