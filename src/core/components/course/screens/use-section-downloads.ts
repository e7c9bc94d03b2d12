/*
 * Recomputes the section statuses when the list or the mode changes, when an event reports a
 * changed section, and when a download has ended. Each path goes through `calculate`, which has
 * the helper write the results into the entries of `sections` themselves. Downloads found still
 * running are followed to their end, and sections left marked as downloading without one are
 * started again. Once the view is destroyed, `calculate` and `showFailure` do nothing.
 */
import { watch, type Ref } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { qxCoreEventSectionStatusChanged } from '@/core/events'
import { useEvent } from '@/core/ui/events'
import { promiseWorks } from '@/core/util/promises'
import { completeDownloads, IncompleteDownload, showMissing } from '../prefetch/incomplete-download'
import { getSectionDownloadId, type SectionEntry } from '../section-row'

/** Keeps the download fields of the course screen's sections up to date while the mode is on. */
export function useSectionDownloads(courseId: number, sections: Ref<SectionEntry[] | undefined>) {
  const qx = useServices()
  const { $qxCourseHelper: helper, $qxCoursePrefetchDelegate: registry } = qx
  const { visit, onDestroyed } = useView()
  const list = () => sections.value ?? []
  const isRunning = (id: number) => registry.isBeingDownloaded(getSectionDownloadId({ id }))
  let isDestroyed = false
  onDestroyed(() => (isDestroyed = true))

  async function calculate(restoreDownloads = false, refresh = false) {
    if (isDestroyed) return undefined
    return helper
      .calculateSectionsStatus(list(), courseId, restoreDownloads, refresh)
      .catch(ignore('compute the section statuses'))
  }

  function showFailure(failure: unknown) {
    if (isDestroyed) return
    const { $qxApp: app, $qxUtil: util } = qx
    // Offline, all modules are missing for the same reason, which is told once.
    if (!app.isOnline()) util.showErrorModal('qx.core.networkerrormsg', true)
    else if (failure instanceof IncompleteDownload) showMissing(qx, failure)
    else util.showErrorModalDefault(failure, 'qx.course.errordownloadingsection')
  }

  watch([sections, () => helper.isDownloadSectionsEnabled()], async ([now, isOn], [before]) => {
    if (!isOn || !now) return
    // Refreshes only when one list replaces another: for the first list `before` is undefined, and
    // when just the mode changes it equals `now`.
    const restored = await calculate(true, !!before && before !== now)
    if (!restored?.length) return
    await completeDownloads(restored).catch(showFailure)
    await calculate()
  })

  /** Downloads a section. If the user did not start it, they hear of a failure only on this screen. */
  async function start(section: SectionEntry, isManual: boolean) {
    // The failure is caught here, so the statuses are computed again whether or not the download
    // worked.
    await helper.prefetch(section, courseId, list()).catch((error) => {
      if (isManual || qx.$qxNavigation.visits.at(-1) === visit) showFailure(error)
    })
    await calculate()
  }

  async function download(section: SectionEntry) {
    section.isCalculating = true
    const confirmation = helper.confirmDownloadSize(courseId, section, list())
    const isConfirmed = await promiseWorks(confirmation)
    section.isCalculating = false
    if (isConfirmed) await start(section, true)
  }

  // Changes come in bursts, as when all downloads are deleted: one computation serves all that wait.
  const changedIds = new Set<number>()
  let isCatchingUp = false

  async function catchUp() {
    isCatchingUp = true
    while (changedIds.size) {
      const changed = list().filter(({ id }) => changedIds.has(id))
      // Cleared before the wait, so that ids arriving during it are kept for another round: if 5
      // and 7 come while 4 is being served, one more round serves both.
      changedIds.clear()
      // An empty array passes this test. Only undefined, from a failure or a destroyed view, skips
      // the restarts.
      if (!(await calculate())) continue
      // Tested after `calculate` has renewed `isDownloading` in these same entries: a section is
      // an orphan if it shows as downloading while no download runs under its id.
      const orphans = changed.filter(({ id, isDownloading }) => isDownloading && !isRunning(id))
      for (const section of orphans) void start(section, false)
    }
    isCatchingUp = false
  }

  useEvent(qxCoreEventSectionStatusChanged, ({ sectionid, siteid }) => {
    if (!helper.isDownloadSectionsEnabled() || siteid !== qx.$qxSite.getId()) return
    if (!sectionid || isRunning(sectionid) || !list().some(({ id }) => id === sectionid)) return
    changedIds.add(sectionid)
    if (!isCatchingUp) void catchUp()
  })

  return { download }
}
