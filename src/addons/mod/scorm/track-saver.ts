import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { limitTo, promiseWorks } from '@/core/util/promises'
import type { AttemptStore } from './offline'
import type { Attempt, Scorm, ScoTrack, UserData } from './types'
import { applyStoringRules, startTimeElement, toTracks, withTracks } from './user-data'
import type { Track } from './wire'

export interface SaverOptions {
  scorm: Scorm
  siteId: string
  store: AttemptStore
  attempt: Attempt
  userData: UserData
  onOffline(): void
  /** After every save, good or failed. */
  onSettled(hasFailed: boolean): void
}

/**
 * Saves the tracks of one play in order: on the site, and from the first failure there on the device.
 * A track stays here until one of them has it.
 */
export class TrackSaver {
  /** Replaced when the attempt goes offline. */
  attempt: Attempt
  hasFailed = false
  /** What is known to be stored; while the attempt is online, on the site. */
  #stored: UserData
  #pending: ScoTrack[] = []
  /** Sent to the site without an answer so far. */
  #unconfirmed: ScoTrack[] = []
  #isClosing = false
  readonly #inTurn = limitTo(1)

  constructor(
    private readonly qx: Services,
    private readonly options: SaverOptions,
  ) {
    this.attempt = options.attempt
    this.#stored = withTracks(options.userData)
  }

  /** Returns at once; false while earlier tracks could not be saved. */
  add(scoid: number, tracks: Track[]): boolean {
    const current = withTracks(this.#stored, this.#pending)[scoid]?.userdata ?? {}
    const ruled = applyStoringRules(tracks, current, !!this.options.scorm.forcecompleted)
    this.#pending.push(...ruled.map((track) => ({ scoid, ...track })))
    if (this.#isClosing) this.keepNow()
    else void this.flush()
    return !this.hasFailed
  }

  /** Resolves to whether everything is saved. */
  flush(): Promise<boolean> {
    return this.#inTurn(async () => {
      if (!this.#pending.length) return true
      const isSent = !this.attempt.offline && (await promiseWorks(this.#saveOnline()))
      this.hasFailed = !isSent && !(await promiseWorks(this.#saveOffline()))
      this.options.onSettled(this.hasFailed)
      return !this.hasFailed
    })
  }

  /** For a closing window: what waits, and all that still comes, goes to the device without a turn. */
  keepNow() {
    this.#isClosing = true
    if (this.#pending.length) this.#saveOffline().catch(ignore('keep the tracks'))
  }

  async #saveOnline() {
    const { scorm, siteId } = this.options
    const { $qxaModScorm: scorms } = this.qx
    const { number } = this.attempt
    for (const [scoid, tracks] of Map.groupBy(this.#pending, (track) => track.scoid)) {
      this.#unconfirmed = tracks
      await scorms.saveTracksOnline(scoid, number, tracks, siteId)
      this.#unconfirmed = []
      this.#confirm(tracks)
    }
    await scorms.invalidateAllScormData(scorm.id, siteId).catch(ignore('invalidate the attempts'))
    // The site may have added values. This also keeps the cache current for a later play offline.
    const before = this.#stored
    scorms.getOnlineUserData(scorm.id, number, { siteId, cache: 'never' }).then((fresh) => {
      const isQuiet = this.#stored === before && !this.#unconfirmed.length && !this.attempt.offline
      if (isQuiet) this.#stored = withTracks(fresh)
    }, ignore('read the attempt again'))
    scorms.getOnlineAttemptCount(scorm.id, { siteId }).catch(ignore('count the attempts'))
  }

  async #saveOffline() {
    const tracks = [...this.#pending]
    if (this.attempt.offline) await this.options.store.saveTracks(this.attempt.number, tracks)
    else await this.#convertAttemptToOffline(tracks)
    this.#confirm(tracks)
  }

  async #convertAttemptToOffline(tracks: ScoTrack[]) {
    const { store, scorm } = this.options
    const { number } = this.attempt
    const copied = toTracks(this.#stored).filter(({ element }) => element !== startTimeElement)
    const copy = { snapshot: this.#stored, unconfirmed: this.#unconfirmed }
    await store.createNewAttempt(scorm.course, number, [...copied, ...tracks], copy)
    this.attempt = { number, offline: true }
    this.options.onOffline()
  }

  #confirm(tracks: ScoTrack[]) {
    const saved = new Set(tracks)
    this.#stored = withTracks(this.#stored, tracks)
    this.#pending = this.#pending.filter((track) => !saved.has(track))
  }
}
