import { computed, reactive, shallowRef } from 'vue'
import { ignore } from '@/kernel/log'
import { useView } from '@/kernel/navigation/view'
import { useServices } from '@/kernel/vue'
import { qxCoreNotDownloaded } from '@/core/constants'
import { qxCoreEventOnlineStatusChanged, qxCoreEventSiteBack } from '@/core/events'
import { ignoreMissing } from '@/core/files/errors'
import { useEvent } from '@/core/ui/events'
import { openPackageSite } from '@/core/ui/frames/package-site'
import { findNeighbours } from '@/core/ui/navigation/toc'
import {
  qxaModScormComponent,
  qxaModScormEventLaunchNextSco,
  qxaModScormEventLaunchPrevSco,
  qxaModScormEventUpdateToc,
  type PlayEvent,
} from '../constants'
import { Play } from '../player/play'
import { formatTocToArray, getAttemptState, isLaunchable, withUserData } from '../toc'
import type { Mode, Sco, Scorm, TocEntry, UserData } from '../types'
import { withStatuses } from '../player/user-data'
import type { ScoRecord } from '../wire'

interface Asked {
  mode?: Mode
  newAttempt?: boolean
}

export interface PlayerParams extends Asked {
  scorm: Scorm
  organizationId?: string
  scoId?: number
}

/** The state of the player screen. `container` gives the element that takes the package's frame. */
export function usePlayer(container: () => Element | null) {
  const qx = useServices()
  const { $qxaModScorm: scorms, $qxUtil: util, $qxLang: language } = qx
  const view = useView<PlayerParams>()
  const { scorm, organizationId = '', scoId } = view.params
  const siteId = qx.$qxSite.getId() ?? ''
  const block = [qxaModScormComponent, scorm.id, `playerCtrl ${view.visit.id}`, siteId] as const
  const toc = shallowRef<{ entries: TocEntry[]; incomplete: boolean }>()
  const current = shallowRef<Sco>()
  const shown = computed(() => {
    const [sco, entries] = [current.value, toc.value?.entries ?? []]
    const entry = entries.find(({ id }) => id === sco?.id)
    return sco && { sco, ...findNeighbours(entries, entry, isLaunchable) }
  })
  const launch = shallowRef<{ mode: Mode; attemptToContinue?: number; mayStartAnew: boolean }>()
  const isLoaded = shallowRef(false)
  /** Why nothing is played. */
  const problem = shallowRef<string>()
  let scos: ScoRecord[] = []
  let play: Play | undefined
  let isDestroyed = false

  async function open({ mode = 'normal', newAttempt = false }: Asked) {
    // Two plays of one attempt would overwrite each other's values, on the site and on the device. Even a
    // preview writes: it marks parts as previewed if they were new when it began.
    if (await qx.$qxSyncBlock.isBlockedElsewhere(qxaModScormComponent, scorm.id, siteId)) {
      qx.$qxSyncBlock.unblockOperation(...block)
      problem.value = language.instant('qxa.mod_scorm.errorplayedelsewhere')
      return
    }
    await qx.$qxaModScormSync.waitForSync(scorm.id, siteId)
    const site = await findPackage()
    const prepared = await qx.$qxaModScormHelper.prepareAttempt(scorm, { mode, newAttempt }, siteId)
    const { attempt, userData } = prepared
    launch.value = prepared
    const [store, records] = await Promise.all([
      qx.$qxaModScormOffline.open(scorm.id, siteId),
      scorms.getScos(scorm.id, { siteId }),
    ])
    scos = records
    const entries = updateToc(userData)
    const first =
      entries.find((sco) => sco.id === Number(scoId) && isLaunchable(sco)) ??
      entries.find(isLaunchable)
    const element = container()
    if (!first) problem.value = language.instant('qxa.mod_scorm.errornovalidsco')
    if (!first || !element || isDestroyed) return
    play = new Play(qx, { scorm, siteId, store, attempt, userData, site, mode: prepared.mode })
    await play.start(element)
    if (prepared.isNew && !isDestroyed) play.saveStartTime(first.id)
    await loadSco(first)
  }

  function start(asked: Asked) {
    isLoaded.value = false
    return open(asked)
      .catch(showError)
      .finally(() => (isLoaded.value = true))
  }

  /** Starts a new attempt in place of a preview or a review, which save nothing. */
  async function startAnew() {
    if (!play) return
    const ended = play.close()
    play = undefined
    await ended
    await start({ newAttempt: true })
  }

  async function findPackage() {
    const folder = await scorms.getScormFolder(scorm, siteId)
    if (await qx.$qxFS.getDir(folder).catch(ignoreMissing)) return openPackageSite(qx, folder)
    // The disk has lost the package, so it has to be downloaded again.
    const owner = [siteId, qxaModScormComponent, scorm.coursemodule] as const
    await qx.$qxFilepool.storePackageStatus(...owner, qxCoreNotDownloaded)
    return language.translateAndReject('qxa.mod_scorm.errordownloadscorm', { name: scorm.name })
  }

  /** Updates the contents from the player's own values: a slow site must not keep the next part locked. */
  function updateToc(data: UserData): TocEntry[] {
    const entries = formatTocToArray(withUserData(scos, data, organizationId))
    toc.value = { entries, incomplete: getAttemptState(withUserData(scos, data)).incomplete }
    return entries
  }

  async function loadSco(sco?: Sco) {
    if (!sco || !play) return
    current.value = sco
    await play.loadSco(sco)
  }

  function showError(error: unknown) {
    if (isDestroyed) return
    problem.value = language.instant('qxa.mod_scorm.errorgetscorm')
    util.showErrorModalDefault(error, 'qxa.mod_scorm.errorgetscorm')
  }

  /** Saves before the screen is left. Only the learner may give up work that could be saved nowhere. */
  async function saveBeforeLeaving() {
    let isSaved = true
    const stop = async () => (isSaved = (await play?.stop()) ?? true)
    await util.perform(stop, 'qxa.mod_scorm.errorsavetracks', 'qx.core.sending')
    if (isSaved) return
    await util.showConfirm(language.instant('qxa.mod_scorm.confirmleaveunsaved')).catch((error) => {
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
  useEvent(
    qxaModScormEventUpdateToc,
    ifOurs(() => play && updateToc(withStatuses(play.saver.userData))),
  )
  // Values are sent after each save, and a package that was finished offline makes no further one.
  for (const event of [qxCoreEventOnlineStatusChanged, qxCoreEventSiteBack] as const)
    useEvent(event, () => void play?.saver.sendSoon())

  qx.$qxSyncBlock.blockOperation(...block)
  util.blockLeaveView(view, saveBeforeLeaving)
  view.visit.savesOnUnload = true
  // A covered player must not go on playing; it starts its SCO again when it is uncovered.
  view.onLeaving(() => void play?.stop())
  view.onEntered(({ back }) => void (back && loadSco(shown.value?.sco)))
  view.onDestroyed(async () => {
    isDestroyed = true
    await play?.close().catch(ignore('close the player'))
    qx.$qxSyncBlock.unblockOperation(...block)
  })
  void start(view.params)

  return reactive({ toc, shown, launch, isLoaded, problem, loadSco, startAnew })
}
