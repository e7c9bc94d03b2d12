/*
 * Keeps the state of the player screen and ties one Play to the life of its view. Opening waits
 * for a running sync, finds the package, prepares the attempt and loads its data before a SCO is
 * started. From then on, events move between SCOs or reload the table of contents, both of which
 * work on the shared play and refs. Leaving stops the play and saves; destroying the view closes
 * it and lets synchronisation go on.
 */
import { reactive, shallowRef } from 'vue'
import { Latest } from '@/kernel/latest'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { useEvent } from '@/core/ui/events'
import {
  qxaModScormComponent,
  qxaModScormEventLaunchNextSco,
  qxaModScormEventLaunchPrevSco,
  qxaModScormEventUpdateToc,
  type PlayEvent,
} from './constants'
import { openPackageSite } from './frame/package-site'
import { Play } from './play'
import { getNeighbours, isLaunchable } from './toc'
import type { Attempt, Mode, Sco, Scorm, TocEntry } from './types'

export interface PlayerParams {
  scorm: Scorm
  mode?: Mode
  newAttempt?: boolean
  organizationId?: string
  scoId?: number
}

/** The state of the player screen. `container` gives the element that takes the package's frame. */
export function usePlayer(container: () => Element | null) {
  const qx = useServices()
  const { $qxaModScorm: scorms, $qxUtil: util, $qxLang: language } = qx
  const view = useView<PlayerParams>()
  const { scorm, mode = 'normal', newAttempt = false, organizationId = '', scoId } = view.params
  const siteId = qx.$qxSite.getId() ?? ''
  // The visit's id sets this block apart from that of another player of the same package. Blocking
  // and unblocking must use the same values, hence the one constant.
  const block = [qxaModScormComponent, scorm.id, `playerCtrl ${view.visit.id}`, siteId] as const
  const toc = shallowRef<{ entries: TocEntry[]; incomplete: boolean }>()
  const shown = shallowRef<{ sco: Sco; previous?: Sco; next?: Sco }>()
  const launch = shallowRef<{ mode: Mode; attemptToContinue?: number }>()
  const isLoaded = shallowRef(false)
  const latestToc = new Latest()
  let play: Play | undefined
  let isDestroyed = false

  async function open() {
    await qx.$qxaModScormSync.waitForSync(scorm.id, siteId)
    const site = await findPackage()
    const prepared = await qx.$qxaModScormHelper.prepareAttempt(scorm, { mode, newAttempt }, siteId)
    const { attempt } = prepared
    launch.value = prepared
    const [userData, store, entries] = await Promise.all([
      scorms.getScormUserData(scorm.id, attempt, { siteId }),
      qx.$qxaModScormOffline.open(scorm.id, siteId),
      loadToc(attempt),
    ])
    // Without a scoId, Number gives NaN, which equals no id, so the first launchable SCO is taken.
    // The same happens if the requested one cannot be launched.
    const first =
      entries.find((sco) => sco.id === Number(scoId) && isLaunchable(sco)) ??
      entries.find(isLaunchable)
    const element = container()
    // The view may have been destroyed during the waits above. Without a play, loadSco does
    // nothing, and the screen still counts as loaded.
    if (!first || !element || isDestroyed) return
    play = new Play(qx, { scorm, siteId, store, attempt, userData, site, mode: prepared.mode })
    await play.start(element)
    if (prepared.isNew && !isDestroyed) play.saveStartTime(first.id)
    await loadSco(first)
  }

  async function findPackage() {
    const folder = await scorms.getScormFolder(scorm, siteId)
    await qx.$qxFS
      .getDir(folder)
      .catch(() =>
        language.translateAndReject('qxa.mod_scorm.errordownloadscorm', { name: scorm.name }),
      )
    return openPackageSite(qx, folder)
  }

  async function loadToc(attempt: Attempt): Promise<TocEntry[]> {
    // Taken before waiting, so that a slow older load does not overwrite a newer table. The
    // entries are returned even then, because open needs those of its own attempt.
    const isLatest = latestToc.begin()
    const [incomplete, entries] = await Promise.all([
      scorms.isAttemptIncomplete(scorm.id, attempt, { siteId }),
      scorms.getOrganizationToc(scorm.id, organizationId, attempt, { siteId }),
    ])
    if (isLatest()) toc.value = { entries, incomplete }
    return entries
  }

  async function loadSco(sco?: Sco) {
    if (!sco || !play) return
    shown.value = { sco, ...getNeighbours(toc.value?.entries ?? [], sco.id) }
    await play.loadSco(sco)
  }

  function showError(error: unknown) {
    if (!isDestroyed) util.showErrorModalDefault(error, 'qxa.mod_scorm.errorgetscorm')
  }

  /** Waits for the last save. Work that could be saved nowhere is given up only by the learner. */
  async function saveBeforeLeaving() {
    let isSaved = true
    // If there is no play yet, there is nothing to lose and it counts as saved.
    const stop = async () => (isSaved = (await play?.stop()) ?? true)
    await util.perform(stop, 'qxa.mod_scorm.errorsavetracks', 'qx.core.sending')
    if (isSaved) return
    await util.showConfirm(language.instant('qxa.mod_scorm.confirmleaveunsaved')).catch((error) => {
      // The play has been stopped by now, so staying means starting the SCO again. Throwing the
      // error on is what keeps the view from being left.
      void loadSco(shown.value?.sco)
      throw error
    })
  }

  const ifOurs = (react: () => unknown) => (event: PlayEvent) =>
    event.scormid === scorm.id && react()
  useEvent(
    qxaModScormEventLaunchNextSco,
    ifOurs(() => loadSco(shown.value?.next)),
  )
  useEvent(
    qxaModScormEventLaunchPrevSco,
    ifOurs(() => loadSco(shown.value?.previous)),
  )
  // Asks the saver for the attempt, because the saver replaces it when the play goes offline; the
  // one prepared in open would then be out of date.
  useEvent(
    qxaModScormEventUpdateToc,
    ifOurs(() => play && loadToc(play.saver.attempt).catch(showError)),
  )

  // Set before open begins, so that a scheduled sync passes over this package from the start.
  qx.$qxSyncBlock.blockOperation(...block)
  util.blockLeaveView(view, saveBeforeLeaving)
  view.visit.savesOnUnload = true
  // A covered player must not go on playing; it starts its SCO again when it is uncovered.
  view.onLeaving(() => void play?.stop())
  // Only on coming back: at the first entry, open loads the SCO itself.
  view.onEntered(({ back }) => void (back && loadSco(shown.value?.sco)))
  view.onDestroyed(async () => {
    isDestroyed = true
    // The block is lifted only after closing has ended, and a failure is caught so that it is
    // lifted in that case too.
    await play?.close().catch(ignore('close the player'))
    qx.$qxSyncBlock.unblockOperation(...block)
  })
  void open()
    .catch(showError)
    .finally(() => (isLoaded.value = true))

  return reactive({ toc, shown, launch, isLoaded, loadSco })
}
