import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { SyncRun } from '@/core/background/sync-run'
import { isRefusal, lookUp, textOfFailure } from '@/core/util/failures'
import { isWithinMaximum } from '../attempts'
import {
  distinctTracks,
  isLearnerValue,
  isWork,
  snapshotEquals,
  withTracks,
} from '../player/user-data'
import type { Scorm, ScoTrack } from '../types'
import { planCollisions, type OfflineAttempt } from './collisions'
import type { AttemptRecord, AttemptStore } from './offline'

/** Sends the attempts at one package to the site: the one that is being played, and those that wait. */
export class AttemptSender {
  constructor(
    private readonly qx: Services,
    private readonly scorm: Pick<Scorm, 'id' | 'maxattempt'>,
    private readonly store: AttemptStore,
    private readonly run: SyncRun,
  ) {}

  /** Sends the attempts in their order, as the site expects them. `warn` tells why one keeps waiting. */
  async sendAll(
    lastOnline: number,
    isLastOnlineIncomplete: boolean,
    warn: (reason: string, attempt: number) => Promise<void>,
  ): Promise<void> {
    await this.#treatCollisions(lastOnline)
    const numbers = (await this.store.getAttempts()).map(({ attempt }) => attempt)
    // While the site's last attempt is incomplete, later ones wait, unless this device continues it.
    const isHeld = isLastOnlineIncomplete && !numbers.includes(lastOnline)
    for (const number of numbers) {
      if (isHeld && number > lastOnline) {
        const warning = this.qx.$qxLang.instant('qxa.mod_scorm.warningsynconlineincomplete')
        return this.run.warn(warning, this.store.placeOf(number))
      }
      if (!isWithinMaximum(this.scorm, number)) return
      const refusal = await this.send(number)
      if (refusal !== undefined) await warn(refusal, number)
      else await this.store.deleteSent().catch(ignore('delete a sent attempt'))
    }
  }

  /**
   * Sends what has been played so far, unless earlier attempts wait, or another device has continued this
   * one. Resolves to whether the user has to be told of the other device.
   */
  async sendPlayed(attempt: number): Promise<boolean> {
    const [first] = await this.store.getAttempts()
    if (first?.attempt !== attempt) return false
    if (!(await this.#isKnownOnSite(first)))
      return (await this.store.getTracks(attempt)).some(isWork)
    await this.send(attempt)
    return false
  }

  /** Sends an attempt. Resolves with the reason if the site refuses any of it; other failures reject. */
  async send(attempt: number): Promise<string | undefined> {
    const { snapshot = {}, unconfirmed = [] } = await this.store.getAttempt(attempt)
    const tracks = (await this.store.getTracks(attempt)).filter(isLearnerValue)
    // Stored before the calls: if an answer is lost, the next run has to recognise these values on
    // the site as its own.
    const sending = distinctTracks([...unconfirmed, ...tracks])
    await this.store.setSiteCopy(attempt, { unconfirmed: sending })
    const { sent, failures } = await this.#post(attempt, tracks)
    if (sent.length) {
      // Caches the attempt before `confirm` deletes what was sent: if the device had neither, the player
      // would begin the attempt anew offline.
      const how = { siteId: this.run.siteId, cache: 'never' } as const
      const [onSite = withTracks(snapshot, sent)] = await Promise.all([
        lookUp(this.#readFresh(attempt)),
        lookUp(this.qx.$qxaModScorm.getOnlineAttemptCount(this.scorm.id, how)),
      ])
      const failed = distinctTracks(tracks.filter((track) => !sent.includes(track)))
      const copy = { snapshot: withTracks(onSite), unconfirmed: failed }
      await this.store.confirm(attempt, sent, copy)
    }
    for (const failure of failures) if (!isRefusal(failure)) return Promise.reject(failure)
    return failures.length ? textOfFailure(failures[0]) : undefined
  }

  /** Sends tracks that the device has no room for, and what it has of the attempt, which it then deletes. */
  async sendUnkept(attempt: number, tracks: ScoTrack[]): Promise<void> {
    const kept = (await this.store.getTracks(attempt)).filter(isLearnerValue)
    const { failures } = await this.#post(attempt, [...kept, ...tracks])
    if (failures.length) return Promise.reject(failures[0])
    await this.store.deleteAttempt(attempt)
  }

  async #post<T extends ScoTrack>(attempt: number, tracks: T[]) {
    const sent: T[] = []
    const failures: unknown[] = []
    const post = async ([scoId, ofSco]: [number, T[]]) => {
      try {
        await this.qx.$qxaModScorm.saveTracksOnline(scoId, attempt, ofSco, this.run.siteId)
        this.run.changed()
        sent.push(...ofSco)
      } catch (failure) {
        failures.push(failure)
      }
    }
    await Promise.all([...Map.groupBy(tracks, ({ scoid }) => scoid)].map(post))
    return { sent, failures }
  }

  async #treatCollisions(lastOnline: number) {
    const records = await this.store.getAttempts()
    if (records.every(({ attempt }) => attempt > lastOnline)) return
    const judge = async (record: AttemptRecord): Promise<OfflineAttempt[]> => {
      if (record.attempt > lastOnline) return [record]
      if (!record.snapshot && !record.unconfirmed) return [{ ...record, collision: 'created' }]
      if (await this.#isKnownOnSite(record)) return [{ ...record, collision: 'same' }]
      // Without any work done here, as by a player that was only left open, there is no attempt to keep.
      if ((await this.store.getTracks(record.attempt)).some(isWork))
        return [{ ...record, collision: 'diverged' }]
      await this.store.deleteAttempt(record.attempt)
      return []
    }
    const attempts = (await Promise.all(records.map(judge))).flat()
    if (!attempts.length) return this.run.changed()
    const last = { number: attempts[attempts.length - 1].attempt, offline: true }
    const how = { siteId: this.run.siteId }
    const isIncomplete = await lookUp(
      this.qx.$qxaModScorm.isAttemptIncomplete(this.scorm.id, last, how),
    )
    const { dropped, moves } = planCollisions(attempts, lastOnline, !!isIncomplete)
    this.run.changed()
    for (const number of dropped) {
      await this.#warn('warningofflinedatadeleted', number)
      await this.store.deleteAttempt(number)
    }
    for (const [from, to] of moves) {
      const isLeftOver = isWithinMaximum(this.scorm, from) && !isWithinMaximum(this.scorm, to)
      if (isLeftOver) await this.#warn('warningattemptovermax', from)
    }
    await this.store.renumber(moves)
  }

  /** Whether the site has what this device knows of. Otherwise the attempt was continued elsewhere. */
  async #isKnownOnSite({ attempt, snapshot = {}, unconfirmed }: AttemptRecord): Promise<boolean> {
    const onSite = await lookUp(this.#readFresh(attempt))
    if (!onSite) return true
    const site = await this.qx.$qxSitesManager.getSite(this.run.siteId)
    const known = await site.asSent({ snapshot, unconfirmed })
    return snapshotEquals(known.snapshot, onSite, known.unconfirmed)
  }

  #readFresh(attempt: number) {
    const how = { siteId: this.run.siteId, cache: 'never' } as const
    return this.qx.$qxaModScorm.getOnlineUserData(this.scorm.id, attempt, how)
  }

  #warn(key: string, number: number) {
    return this.run.warn(this.qx.$qxLang.instant(`qxa.mod_scorm.${key}`, { number }))
  }
}
