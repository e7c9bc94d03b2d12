import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import type { PackageSite } from '@/core/ui/frames/package-site'
import { limitTo } from '@/core/util/promises'
import {
  qxaModScormEventLaunchNextSco,
  qxaModScormEventLaunchPrevSco,
  qxaModScormEventUpdateToc,
} from '../constants'
import { PackageFrame } from '../frame/package-frame'
import { ScormRuntime, type RuntimeSetup } from '../runtime/runtime'
import { getScoSrc } from '../toc'
import { TrackSaver, type SaverOptions } from './track-saver'
import type { Mode, Sco } from '../types'
import { startTimeElement, statusElement } from './user-data'
import type { Track } from '../wire'

type PlayEventName =
  | typeof qxaModScormEventLaunchNextSco
  | typeof qxaModScormEventLaunchPrevSco
  | typeof qxaModScormEventUpdateToc

interface PlayOptions extends Omit<SaverOptions, 'onSettled'> {
  mode: Mode
  site: PackageSite
}

/** One attempt being played: it joins the runtime, the package's frame and the saving. */
export class Play {
  readonly saver: TrackSaver
  readonly #setup: RuntimeSetup
  readonly #runtime: ScormRuntime
  readonly #frame: PackageFrame
  readonly #inTurn = limitTo(1)
  /** Whether the player is removing a page, which must not launch another SCO while it unloads. */
  #isLeaving = false
  /** Whether no page is shown. A failed save is then for the caller of `stop` to report. */
  #isStopped = false
  #isClosed = false
  #hasToldOfFailure = false

  constructor(
    private readonly qx: Services,
    private readonly options: PlayOptions,
  ) {
    const { scorm, userData, mode, site } = options
    this.saver = new TrackSaver(qx, {
      ...options,
      onSettled: (hasFailed) => this.#afterSave(hasFailed),
    })
    this.#setup = { userData, mode, auto: Number(scorm.auto) === 1, autocommit: !!scorm.autocommit }
    this.#runtime = new ScormRuntime(this.#setup, {
      save: (scoId, tracks) => this.#save(scoId, tracks),
      launch: (direction) => {
        if (this.#isLeaving) return
        this.#trigger(
          direction === 'next' ? qxaModScormEventLaunchNextSco : qxaModScormEventLaunchPrevSco,
        )
      },
    })
    this.#frame = new PackageFrame(qx, site, this.#runtime)
  }

  start(container: Element): Promise<void> {
    addEventListener('beforeunload', this.#keepBeforeClosing)
    const title = this.qx.$qxText.plain(this.options.scorm.name)
    return this.#frame.start(container, title, this.#setup)
  }

  saveStartTime(scoId: number) {
    this.saver.add(scoId, [{ element: startTimeElement, value: siteTime(this.qx) }])
  }

  /** Ends the page that is shown, so that its last values are stored as its own, and opens the SCO. */
  async loadSco(sco: Sco): Promise<void> {
    const { scorm, site, siteId } = this.options
    await this.#inTurn(async () => {
      await this.#leavePage()
      if (this.#isClosed) return
      this.#isStopped = false
      const title = this.qx.$qxText.plain(sco.title)
      this.#frame.open(sco.id, getScoSrc(sco, site.filesUrl), title)
      if (sco.scormtype === 'asset')
        this.#save(sco.id, [{ element: statusElement, value: 'completed' }])
      this.qx.$qxaModScorm.logLaunchSco(scorm.id, sco.id, siteId).catch(ignore('log the launch'))
    })
  }

  /** Ends the page that is shown. Resolves to whether all of the learner's work is saved. */
  async stop(): Promise<boolean> {
    await this.#inTurn(() => {
      this.#isStopped = true
      return this.#leavePage()
    })
    return this.saver.flush()
  }

  /** Ends the play for good. Resolves when the attempt may be synchronised. */
  async close(): Promise<void> {
    this.#isClosed = true
    // If the screen was closed without asking the user, the page's last calls still have to be saved.
    await this.stop()
    this.#frame.remove()
    removeEventListener('beforeunload', this.#keepBeforeClosing)
  }

  #save(scoId: number, tracks: Track[]): boolean {
    const { mode } = this.options
    const isSaving =
      mode === 'normal'
        ? this.saver.add(scoId, tracks)
        : this.saver.addWithoutCredit(scoId, tracks, mode)
    this.#trigger(qxaModScormEventUpdateToc)
    return isSaving
  }

  async #leavePage() {
    this.#isLeaving = true
    await this.#frame.leave()
    this.#isLeaving = false
  }

  readonly #keepBeforeClosing = () => {
    this.#isLeaving = true
    this.#runtime.LMSCommit('')
  }

  #afterSave(hasFailed: boolean) {
    this.#frame.setSavingFailed(hasFailed)
    if (hasFailed && !this.#hasToldOfFailure && !this.#isStopped) {
      this.qx.$qxUtil.showErrorModal('qxa.mod_scorm.errorsavetracks', true)
    }
    this.#hasToldOfFailure = hasFailed
    this.#trigger(qxaModScormEventUpdateToc)
  }

  #trigger(name: PlayEventName) {
    const { scorm, attempt } = this.options
    const event = { scormid: scorm.id, scoid: this.#runtime.scoId, attempt: attempt.number }
    if (!this.#isClosed) this.qx.$qxEvents.trigger(name, event)
  }
}
