import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { limitTo, promiseWorks } from '@/core/util/promises'
import type { AttemptStore } from '../sync/offline'
import type { Attempt, Mode, Scorm, ScoTrack, UserData } from '../types'
import { applyStoringRules, statusElement, statusOf, withTracks } from './user-data'
import type { Track } from '../wire'

export interface SaverOptions {
  scorm: Scorm
  siteId: string
  store: AttemptStore
  attempt: Attempt
  userData: UserData
  /** After every save, good or failed. */
  onSettled(hasFailed: boolean): void
}

/**
 * Saves the tracks of one play on the device, from where they are sent soon. A track stays here until the
 * device has it or, if that is full, the site.
 */
export class TrackSaver {
  hasFailed = false
  /** The values of the attempt that the device or the site has. */
  #stored: UserData
  #pending: ScoTrack[] = []
  /** What a preview or a review has written. It is never saved, and counts only until the play ends. */
  readonly #uncredited: ScoTrack[] = []
  /** Whether the device has the attempt. Until then the site has all of it. */
  #isOnDevice: boolean
  readonly #inTurn = limitTo(1)
  readonly #sendInTurn = limitTo(1)
  #isSendDue = false
  /** Whether the user knows that another device has continued the attempt. */
  #isTold = false

  constructor(
    private readonly qx: Services,
    private readonly options: SaverOptions,
  ) {
    this.#isOnDevice = options.attempt.offline
    this.#stored = withTracks(options.userData)
  }

  /** The attempt's values as the learner has left them, saved or not. */
  get userData(): UserData {
    return withTracks(this.#stored, [...this.#pending, ...this.#uncredited])
  }

  /** Takes tracks to be saved, and returns at once: false while earlier ones could not be saved. */
  add(scoid: number, tracks: Track[]): boolean {
    const current = this.userData[scoid]?.userdata ?? {}
    const ruled = applyStoringRules(tracks, current, !!this.options.scorm.forcecompleted)
    this.#pending.push(...ruled.map((track) => ({ scoid, ...track })))
    void this.flush()
    return !this.hasFailed
  }

  /** Takes tracks of a preview or a review, of which nothing is saved but that a new part was previewed. */
  addWithoutCredit(scoid: number, tracks: Track[], mode: Mode): boolean {
    const saved = withTracks(this.#stored, this.#pending)[scoid]?.userdata ?? {}
    const isNew = ['', 'notattempted'].includes(String(statusOf(saved)))
    this.#uncredited.push(...tracks.map((track) => ({ scoid, ...track })))
    const isPreviewed = mode === 'browse' && isNew && tracks.length > 0
    return this.add(scoid, isPreviewed ? [{ element: statusElement, value: 'browsed' }] : [])
  }

  /** Saves the tracks that are not stored yet. Resolves to whether everything is saved. */
  flush(): Promise<boolean> {
    const tracks = [...this.#pending]
    // Starts its transaction at once: a closing window has no time for more.
    const keeping = promiseWorks(this.#keep(tracks))
    return this.#inTurn(async () => {
      const isKept = await keeping
      this.hasFailed = !isKept && !(await promiseWorks(this.#sendUnkept(tracks)))
      if (!this.hasFailed) {
        this.#stored = withTracks(this.#stored, tracks)
        this.#pending = this.#pending.filter((track) => !tracks.includes(track))
      }
      if (tracks.length) {
        if (isKept) void this.sendSoon()
        this.options.onSettled(this.hasFailed)
      }
      return !this.hasFailed
    })
  }

  /** Waits until the site has been offered what the device has. */
  whenOffered(): Promise<void> {
    return this.#sendInTurn(async () => {})
  }

  async #keep(tracks: ScoTrack[]) {
    const { scorm, store, attempt } = this.options
    if (!tracks.length) return
    if (this.#isOnDevice) return store.saveTracks(attempt.number, tracks)
    const siteCopy = { snapshot: this.#stored }
    await store.createNewAttempt(scorm.course, attempt.number, tracks, siteCopy)
    this.#isOnDevice = true
  }

  async #sendUnkept(tracks: ScoTrack[]) {
    await this.#send(tracks)
    this.#isOnDevice = false
  }

  /** Sends what the device has of the attempt, after a call that is under way. */
  async sendSoon() {
    // A call to the site is due already, and will also send these tracks.
    if (this.#isSendDue) return
    this.#isSendDue = true
    await this.#sendInTurn(async () => {
      this.#isSendDue = false
      await this.#send().then(
        (isOvertaken) => isOvertaken && this.#tellOfOther(),
        ignore('send what is played'),
      )
    })
  }

  #tellOfOther() {
    if (this.#isTold) return
    this.#isTold = true
    this.qx.$qxUtil.showModal('qx.core.notice', 'qxa.mod_scorm.continuedelsewhere')
  }

  #send(unkept?: ScoTrack[]) {
    const { scorm, attempt, siteId } = this.options
    return this.qx.$qxaModScormSync.sendPlayed(scorm, attempt.number, siteId, unkept)
  }
}
