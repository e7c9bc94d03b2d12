/*
 * Brings a SCORM package onto the device, together with the data that playing it needs.
 * downloadOrPrefetch reads the record and then runs three jobs side by side: the package, the
 * attempts' data and the files of the introduction. For the package, it checks that it can be
 * played, stops if the folder is current, and otherwise fetches the zip, unpacks it into a spare
 * folder and swaps that in. While this runs, its progress stands in a reactive map that progressOf
 * reads. Sizes, files and revision are worked out from the record, which #getScorm looks up at
 * each call.
 */
import { shallowReactive } from 'vue'
import { ignore } from '@/kernel/log'
import { ModulePrefetchHandler } from '@/core/components/course/prefetch/handler'
import type { Place } from '@/core/components/course/types'
import { ignoreMissing } from '@/core/files/errors'
import { accountIdOf } from '@/core/sites/fresh-view'
import { installWorker } from '@/core/ui/frames/greet-wrapper'
import { wordsFor } from '@/core/util/failures'
import { completeAll, promiseWorks } from '@/core/util/promises'
import { qxaModScormComponent } from './constants'
import { getPackageUrl, getScormFileList, whyUnsupported } from './package'
import type { Scorm } from './types'

export interface PackageProgress {
  /** A language key. */
  message: string
  percent?: number
}

/** Downloads and unpacks a package, and caches the attempts. */
export class ScormPrefetch extends ModulePrefetchHandler {
  override readonly component = qxaModScormComponent
  /**
   * Matches the whole name, so 'introfiles' and 'files' fit, but 'tracks2' does not.
   */
  override readonly updatesNames = /^(configuration|.*files|tracks)$/
  /**
   * Keyed by account and module, as `account#module`. An entry exists only while a package is
   * being fetched or unpacked.
   */
  readonly #progress = shallowReactive(new Map<string, PackageProgress>())

  override isEnabled() {
    return this.qx.$qxaModScorm.isPluginEnabled()
  }

  override async isDownloadable(at: Place) {
    return getScormFileList(await this.#getScorm(at)).length > 0
  }

  override getFiles(at: Place) {
    // A record that cannot be read gives an empty list here, while isDownloadable lets the same
    // failure through.
    return this.#getScorm(at)
      .then(getScormFileList)
      .catch(ignore('read the SCORM record', () => []))
  }

  override async getDownloadSize(at: Place) {
    const scorm = await this.#getScorm(at).catch(ignore('read the SCORM record'))
    // -1 with `total: false` marks the size as unknown, as opposed to a known size of 0.
    if (!scorm || whyUnsupported(scorm)) return { size: -1, total: false }
    return { size: await this.qx.$qxaModScorm.calculateScormSize(scorm), total: true }
  }

  override async getDownloadedSize(at: Place) {
    const folder = await this.qx.$qxaModScorm.getScormFolder(
      await this.#getScorm(at),
      at.site.getId(),
    )
    // A package that was never unpacked has no folder, and counts as 0 bytes.
    return (await this.qx.$qxFS.getDirectorySize(folder).catch(ignoreMissing)) ?? 0
  }

  override async getRevisionAndTimemodified(at: Place) {
    // The time is 0 here and in what downloadOrPrefetch returns, so only the hash can tell two
    // versions apart. Both places must keep the same form.
    return { revision: (await this.#getScorm(at)).sha1hash ?? '', timemod: 0 }
  }

  override invalidateModule({ courseId, site }: Place) {
    return this.qx.$qxaModScorm.invalidateScormData(courseId, site.getId())
  }

  override async removeFiles(at: Place) {
    const [scorm, siteId] = [await this.#getScorm(at), at.site.getId()]
    const folder = await this.qx.$qxaModScorm.getScormFolder(scorm, siteId)
    // The zip normally goes right after unpacking, but one may be left from a download that was
    // cut off.
    await Promise.all([
      this.qx.$qxFS.removeDir(folder).catch(ignoreMissing),
      this.#removeZip(scorm, siteId),
    ])
  }

  /** How far a running download has come, whoever started it. Reactive. */
  progressOf(moduleId: number, siteId?: string): PackageProgress | undefined {
    return this.#progress.get(`${siteId}#${moduleId}`)
  }

  override downloadOrPrefetch(place: Place, prefetch: boolean): Promise<void> {
    return this.prefetchPackage(place, async (at) => {
      const { module, site } = at
      const [scorm, siteId] = [await this.#getScorm(at), site.getId()]
      const introFiles = this.getIntroFilesFromInstance(module, scorm)
      await completeAll([
        this.#downloadPackage(scorm, prefetch, siteId),
        // The player does not open without this data.
        this.downloadWSData(scorm, siteId),
        this.qx.$qxFilepool.downloadOrPrefetchFiles(
          siteId,
          introFiles,
          prefetch,
          false,
          this.component,
          module.id,
        ),
      ])
      return { revision: scorm.sha1hash, timemod: 0 }
    })
  }

  /** Caches the attempts' data or, without any, attempt 0, from which a first offline attempt is made. */
  async downloadWSData({ id }: Scorm, siteId: string): Promise<void> {
    const { $qxaModScorm: scorms } = this.qx
    const read = (attempt: number) => scorms.getOnlineUserData(id, attempt, { siteId })
    // If the count cannot be read, it is taken as 0, and attempt 0 is read below.
    const count = await scorms
      .getOnlineAttemptCount(id, { siteId })
      .catch(ignore('count the attempts', () => 0))
    const reading = scorms.findOnlineAttempts(id, count, { siteId })
    // Only the search through the attempts may fail without harm. If the data of attempt `count`
    // or the SCOs cannot be read, the whole call rejects, and the download with it.
    await Promise.all([
      reading.catch(ignore('cache the attempts')),
      read(count),
      scorms.getScos(id, { siteId }),
    ])
  }

  async #downloadPackage(scorm: Scorm, prefetch: boolean, siteId: string) {
    const { $qxaModScorm: scorms, $qxFilepool: pool, $qxFS: files, $qxLang: language } = this.qx
    const reason = whyUnsupported(scorm)
    if (reason) return language.translateAndReject(reason)
    const folder = await scorms.getScormFolder(scorm, siteId)
    // Not awaited, so neither a slow nor a failed installation holds up the download.
    if (prefetch) installWorker(this.qx, folder).catch(ignore('install the package’s worker'))
    // Both conditions are needed: the record may call the package current although its folder is
    // gone, and then it is fetched again. Returning here leaves the folder untouched and reports
    // no progress.
    const isCurrent = !(await scorms.shouldDownloadMainFile(scorm, undefined, siteId))
    if (isCurrent && (await promiseWorks(files.getDir(folder)))) return

    const key = `${accountIdOf(siteId)}#${scorm.coursemodule}`
    const report = (message: string, loaded?: number, total?: number) => {
      // Without a total, or before the first byte, there is no percentage, and only the message is
      // shown. With 30 of 120 bytes it is 25.
      const percent = loaded && total ? (loaded / total) * 100 : undefined
      this.#progress.set(key, { message, percent })
    }
    const url = getPackageUrl(scorm)
    try {
      report('qx.core.downloading')
      // An interrupted download may have left the file of an earlier version.
      const left = files.getFileSize(await pool.getFilePathByUrl(siteId, url)).catch(ignoreMissing)
      // Must come before the transfer starts. Only a file of exactly the package's size is kept.
      if ((await left) !== scorm.packagesize) await this.#removeZip(scorm, siteId)
      const transfer = prefetch
        ? pool.addToQueueByUrl(siteId, url, this.component, scorm.coursemodule)
        : pool.downloadUrl(siteId, url, true, this.component, scorm.coursemodule)
      // The percentage is taken from the record's `packagesize`, not from a total of the transfer.
      await transfer.onProgress(({ loaded }) =>
        report('qx.core.downloading', loaded, scorm.packagesize),
      )
      report('qx.core.unzipping')
      const zip = await pool.getFilePathByUrl(siteId, url)
      // The callback ends with the wait for a running play, so unpacking goes on meanwhile and
      // only the swap is held back. If unpacking or the wait fails, the old folder has not been
      // moved yet.
      await this.#replaceFolder(folder, async (target) => {
        await files
          .unzipFile(zip, target)
          .onProgress(({ loaded, total }) => report('qx.core.unzipping', loaded, total))
        // Waits while somebody plays the old package, which can be opened while the site is silent.
        const { $qxSyncBlock: blocks } = this.qx
        await blocks.untilUnblocked(this.component, scorm.id, accountIdOf(siteId))
      })
    } catch (error) {
      // An error that already has words for the user goes on unchanged. Any other is logged and
      // replaced by a message that names the package.
      if (wordsFor(error)) throw error
      ignore('download a SCORM package')(error)
      throw language.instant('qxa.mod_scorm.errordownloadscorm', { name: scorm.name })
    } finally {
      // Removes a damaged file, too, which would fail at every retry.
      await this.#removeZip(scorm, siteId)
      // Runs after success and failure alike, or progressOf would go on reporting a download that
      // has ended.
      this.#progress.delete(key)
    }
  }

  /** Fills a folder beside the old one and swaps them, so that a failure leaves the old package whole. */
  async #replaceFolder(folder: string, fill: (target: string) => PromiseLike<void>) {
    const { $qxFS: files } = this.qx
    // Both lie next to the target: for `a/b` they are `a/b.new` and `a/b.old`.
    const [fresh, old] = [`${folder}.new`, `${folder}.old`]
    const clean = () =>
      Promise.all([fresh, old].map((each) => files.removeDir(each).catch(ignoreMissing)))
    // Clears what an interrupted run has left, so that old files do not mix with the new ones. If
    // this fails, the package in use has not been touched.
    await clean()
    try {
      await fill(fresh)
      // At a first download there is no folder to set aside, and `wasThere` stays empty, so
      // nothing is moved back below.
      const wasThere = await files.moveFile(folder, old).catch(ignoreMissing)
      // If the new folder cannot take its place, the old one returns to it before the error goes
      // on to the caller.
      await files.moveFile(fresh, folder).catch(async (error) => {
        if (wasThere) await files.moveFile(old, folder)
        throw error
      })
    } finally {
      // After a swap this deletes the old package, and after a failed fill the half-filled folder.
      // Its own failure is only logged, so it cannot hide the outcome of the swap.
      await clean().catch(ignore('remove the spare folders'))
    }
  }

  /**
   * Never rejects because of a failed removal, so the `finally` of #downloadPackage keeps the
   * original error.
   */
  #removeZip(scorm: Scorm, siteId: string) {
    return this.qx.$qxFilepool
      .removeFileByUrl(siteId, getPackageUrl(scorm))
      .catch(ignore('remove the zip file'))
  }

  #getScorm({ module, courseId, site }: Place) {
    return this.qx.$qxaModScorm.getScorm(courseId, module.id, module.url, { siteId: site.getId() })
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModScormPrefetchHandler: ScormPrefetch
  }
}
