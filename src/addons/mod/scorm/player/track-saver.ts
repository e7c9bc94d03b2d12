import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { limitTo, promiseWorks } from '@/core/util/promises'
import type { AttemptStore } from '../sync/offline'
import type { Attempt, Mode, Scorm, ScoTrack, UserData } from '../types'
import {
  applyStoringRules,
  distinctTracks,
  startTimeElement,
  statusElement,
  statusOf,
  toTracks,
  withTracks,
} from './user-data'
import type { Track } from '../wire'

/** Milliseconds for which a learner who leaves waits for the site. */
const leavingTimeout = 3000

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
 * A track stays here until one of them has it. While the site is asked, the attempt is also stored as
 * an offline one (a write-ahead copy), which a restart finds and sends.
 */
export class TrackSaver {
  /** Replaced when the attempt goes offline. */
  attempt: Attempt
  hasFailed = false
  /** What is known to be stored; while the attempt is online, on the site. */
  #stored: UserData
  #pending: ScoTrack[] = []
  /** What a play without credit has written. It counts only until that ends. */
  readonly #uncredited: ScoTrack[] = []
  /** Every track that was written into the write-ahead copy. */
  #copied: ScoTrack[] = []
  /** The last request that carried tracks. */
  #request: Promise<unknown> = Promise.resolve()
  /** Gives up waiting for the site, so that the running save goes to the device. */
  #abandonOnlineSave = () => {}
  #isClosing = false
  readonly #inTurn = limitTo(1)

  constructor(
    private readonly qx: Services,
    private readonly options: SaverOptions,
  ) {
    this.attempt = options.attempt
    this.#stored = withTracks(options.userData)
  }

  /** The attempt's values as the learner has left them, saved or not. */
  get userData(): UserData {
    return withTracks(this.#stored, [...this.#pending, ...this.#uncredited])
  }

  /** Returns at once; false while earlier tracks could not be saved. */
  add(scoid: number, tracks: Track[]): boolean {
    const current = this.userData[scoid]?.userdata ?? {}
    const ruled = applyStoringRules(tracks, current, !!this.options.scorm.forcecompleted)
    this.#pending.push(...ruled.map((track) => ({ scoid, ...track })))
    if (this.#isClosing) {
      this.keepNow()
    } else {
      if (!this.attempt.offline && ruled.length) this.#copy().catch(ignore('copy the attempt'))
      void this.flush()
    }
    return !this.hasFailed
  }

  /** A preview or a review changes nothing of the attempt. Only a new part is marked as previewed. */
  addWithoutCredit(scoid: number, tracks: Track[], mode: Mode): boolean {
    const saved = withTracks(this.#stored, this.#pending)[scoid]?.userdata ?? {}
    const isNew = ['', 'notattempted'].includes(String(statusOf(saved)))
    this.#uncredited.push(...tracks.map((track) => ({ scoid, ...track })))
    const isPreviewed = mode === 'browse' && isNew && tracks.length > 0
    return this.add(scoid, isPreviewed ? [{ element: statusElement, value: 'browsed' }] : [])
  }

  /** Resolves to whether everything is saved. */
  flush(): Promise<boolean> {
    return this.#inTurn(async () => {
      if (!this.#pending.length) return true
      const isSent = !this.attempt.offline && (await this.#tryOnline())
      const isKept = isSent || (await promiseWorks(this.#saveOffline()))
      this.hasFailed = !isKept && this.#pending.length > 0
      this.options.onSettled(this.hasFailed)
      return !this.hasFailed
    })
  }

  /** Like `flush`, but a site that does not answer soon counts as unreachable. */
  flushSoon(): Promise<boolean> {
    const timer = setInterval(() => this.#abandonOnlineSave(), leavingTimeout)
    return this.flush().finally(() => clearInterval(timer))
  }

  /** Resolves once no abandoned request is under way, which could overwrite what is sent after it. */
  async whenRequestSettled(): Promise<void> {
    await promiseWorks(this.#request)
  }

  /** For a closing window: what waits, and all that still comes, goes to the device without a turn. */
  keepNow() {
    this.#isClosing = true
    this.#abandonOnlineSave()
    if (this.#pending.length) this.#saveOffline().catch(ignore('keep the tracks'))
  }

  #tryOnline(): Promise<boolean> {
    const controller = new AbortController()
    return new Promise((resolve) => {
      this.#abandonOnlineSave = () => {
        controller.abort()
        resolve(false)
      }
      void promiseWorks(this.#saveOnline(controller.signal)).then(resolve)
    })
  }

  async #saveOnline(signal: AbortSignal) {
    const { scorm, siteId, store } = this.options
    const { $qxaModScorm: scorms } = this.qx
    const { number } = this.attempt
    for (const [scoid, tracks] of Map.groupBy(this.#pending, (track) => track.scoid)) {
      this.#request = scorms.saveTracksOnline(scoid, number, tracks, siteId)
      await this.#request
      signal.throwIfAborted()
      this.#confirm(tracks)
    }
    // Part of the save: a later play offline starts from the cache, and a stale one would split the
    // attempt. The site may also have added values.
    const how = { siteId, cache: 'never' } as const
    const [fresh] = await Promise.all([
      scorms.getOnlineUserData(scorm.id, number, how),
      scorms.getOnlineAttemptCount(scorm.id, how),
    ])
    signal.throwIfAborted()
    this.#stored = withTracks(fresh)
    if (this.#pending.length) return
    await store.deleteWithTracks(number, this.#copied.splice(0))
  }

  async #saveOffline() {
    const tracks = [...this.#pending]
    if (this.attempt.offline) await this.options.store.saveTracks(this.attempt.number, tracks)
    else await this.#convertAttemptToOffline()
    this.#confirm(tracks)
  }

  async #convertAttemptToOffline() {
    await this.#copy()
    this.attempt = { number: this.attempt.number, offline: true }
    this.options.onOffline()
  }

  /** Stores the attempt as an offline one. The site may come to have any of the pending tracks. */
  #copy(): Promise<void> {
    const { store, scorm } = this.options
    const stored = toTracks(this.#stored).filter(({ element }) => element !== startTimeElement)
    const tracks = [...stored, ...this.#pending]
    const siteCopy = { snapshot: this.#stored, unconfirmed: this.#pending }
    this.#copied = distinctTracks([...this.#copied, ...tracks])
    return store.createNewAttempt(scorm.course, this.attempt.number, tracks, siteCopy)
  }

  #confirm(tracks: ScoTrack[]) {
    const saved = new Set(tracks)
    this.#stored = withTracks(this.#stored, tracks)
    this.#pending = this.#pending.filter((track) => !saved.has(track))
  }
}
