import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { RecordPlace } from '@/core/background/record-version'
import type { SyncRun } from '@/core/background/sync-run'
import { isRefusal, lookUp, textOfFailure } from '@/core/util/failures'
import { isWithinMaximum } from '../attempts'
import { planCollisions, type Move, type OfflineAttempt } from './collisions'
import type { AttemptRecord, AttemptStore, TrackRecord } from './offline'
import type { Scorm } from '../types'
import { distinctTracks, isLearnerValue, snapshotEquals, withTracks } from '../player/user-data'

const isUnsent = (track: TrackRecord) => !track.synced && isLearnerValue(track)

interface Refusal {
  reason: string
  /** Whether the site has taken the attempt's other values. */
  isPartial: boolean
}

/** Sends the offline attempts at one package, in one synchronisation. */
export class AttemptSender {
  constructor(
    private readonly qx: Services,
    private readonly scorm: Scorm,
    private readonly store: AttemptStore,
    private readonly run: SyncRun,
    /** Tells the user why an attempt keeps waiting. */
    private readonly warnOfWaiting: (reason: string, waiting: RecordPlace) => Promise<void>,
  ) {}

  async sendAll(lastOnline: number, isLastOnlineIncomplete: boolean): Promise<void> {
    await this.#treatCollisions(lastOnline)
    const records = await this.store.getAttempts()
    // While the site's last attempt is incomplete, later ones wait, unless this device continues it.
    const isHeld = isLastOnlineIncomplete && !records.some(({ attempt }) => attempt === lastOnline)
    const due = records.filter(({ attempt }) => !isHeld || attempt <= lastOnline)
    const held = records.find((record) => !due.includes(record))
    if (held) {
      const warning = this.qx.$qxLang.instant('qxa.mod_scorm.warningsynconlineincomplete')
      await this.run.warn(warning, this.store.placeOf(held.attempt))
    }
    const numbers = due.map(({ attempt }) => attempt).sort((a, b) => a - b)
    await this.#sendInOrder(numbers, lastOnline)
  }

  /**
   * One after the other: the site numbers attempts in the order of their arrival. It also counts them, so
   * there should be no gap: after a refused attempt the next one takes its number.
   */
  async #sendInOrder(numbers: number[], lastOnline: number) {
    let refused: { number: number; reason: string }[] = []
    for (const number of numbers) {
      const places = [...refused.map((each) => each.number), number]
      if (!isWithinMaximum(this.scorm, places[0])) break
      let refusal = await this.#sendAsFirst(places)
      const fillsGap = !refusal || refusal.isPartial
      // The site may have refused the number, and not what was done.
      if (!fillsGap && refused.length && isWithinMaximum(this.scorm, number)) {
        refusal = await this.#sendAsFirst([number])
      }
      if (fillsGap) refused = refused.map(({ reason }, at) => ({ reason, number: places[at + 1] }))

      if (refusal && !refusal.isPartial && number > lastOnline) {
        refused.push({ number, reason: refusal.reason })
      } else if (refusal) {
        await this.#warnOfWaiting(refusal.reason, fillsGap ? places[0] : number)
      }
    }
    for (const { number, reason } of refused) await this.#warnOfWaiting(reason, number)
  }

  /** Sends the last of these attempts with the first number, and moves the others up, unless it is refused. */
  async #sendAsFirst(places: number[]): Promise<Refusal | undefined> {
    const [first] = places
    const before = (await this.store.getAttempts()).filter(({ attempt }) =>
      places.includes(attempt),
    )
    const moves = places.map((from, at): Move => [from, places[at + 1] ?? first])
    if (moves.length > 1) await this.store.renumber(moves)
    const refusal = await this.#syncAttempt(first)
    if (refusal && !refusal.isPartial) {
      if (moves.length > 1) await this.store.renumber(moves.map(([from, to]) => [to, from]))
      // A warning about an attempt ends when its record changes.
      await this.store.restore(before)
    }
    return refusal
  }

  async #treatCollisions(lastOnline: number) {
    const records = await this.store.getAttempts()
    if (records.every(({ attempt }) => attempt > lastOnline)) return
    const judge = async (record: AttemptRecord) => ({
      ...record,
      collision: record.attempt > lastOnline ? undefined : await this.#compareWithSite(record),
    })
    const attempts = await Promise.all(records.map(judge))
    const last = { number: Math.max(...records.map(({ attempt }) => attempt)), offline: true }
    const how = { siteId: this.run.siteId }
    const isIncomplete = await lookUp(
      this.qx.$qxaModScorm.isAttemptIncomplete(this.scorm.id, last, how),
    )
    const { dropped, moves } = planCollisions(attempts, lastOnline, !!isIncomplete)
    this.run.changed()
    for (const { attempt, collision } of attempts) {
      if (collision === 'sent') await this.store.tryToDelete(attempt)
    }
    for (const number of dropped) {
      await this.#warn('warningofflinedatadeleted', { number })
      await this.store.deleteAttempt(number)
    }
    for (const [from, to] of moves) {
      const isLeftOver = isWithinMaximum(this.scorm, from) && !isWithinMaximum(this.scorm, to)
      if (isLeftOver) await this.#warn('warningattemptovermax', { number: from })
    }
    await this.store.renumber(moves)
  }

  async #compareWithSite(record: AttemptRecord): Promise<OfflineAttempt['collision']> {
    const { attempt, snapshot, unconfirmed } = record
    const tracks = await this.store.getScormStoredData(attempt)
    const isPartlySent = tracks.some(({ synced }) => synced)
    if (isPartlySent && !tracks.some(isUnsent)) return 'sent'
    if (!isPartlySent && !snapshot && !unconfirmed) return 'created'
    const onSite = await lookUp(this.#readFresh(attempt))
    if (!onSite) return 'same'
    const site = await this.qx.$qxSitesManager.getSite(this.run.siteId)
    const known = await site.asSent({ snapshot, unconfirmed })
    return snapshotEquals(known.snapshot ?? {}, onSite, known.unconfirmed) ? 'same' : 'diverged'
  }

  /** Resolves with the site's refusal, if there is one. Any other failure ends the synchronisation. */
  async #syncAttempt(attempt: number): Promise<Refusal | undefined> {
    const { snapshot, unconfirmed = [] } = await this.store.getAttempt(attempt)
    const unsent = (await this.store.getScormStoredData(attempt)).filter(isUnsent)
    // Stored before the calls: if an answer is lost, the next run has to recognise these values on
    // the site as its own.
    const sending = unsent.map(({ scoid, element, value }) => ({ scoid, element, value }))
    await this.store.setSiteCopy(attempt, {
      unconfirmed: distinctTracks([...unconfirmed, ...sending]),
    })
    const sent: TrackRecord[] = []
    const sends = [...Map.groupBy(unsent, ({ scoid }) => scoid)].map(async ([scoId, tracks]) => {
      await this.qx.$qxaModScorm.saveTracksOnline(scoId, attempt, tracks, this.run.siteId)
      sent.push(...tracks)
      this.run.changed()
      await this.store.markAsSynced(tracks).catch(ignore('mark tracks as sent'))
    })
    const failures = (await Promise.allSettled(sends)).flatMap((outcome) =>
      outcome.status === 'rejected' ? [outcome.reason] : [],
    )
    if (!failures.length) {
      this.run.changed()
      // Delete the attempt only when the response cache has it too: without either, the player would
      // begin it anew offline.
      const how = { siteId: this.run.siteId, cache: 'never' } as const
      await Promise.all([
        lookUp(this.#readFresh(attempt)),
        lookUp(this.qx.$qxaModScorm.getOnlineAttemptCount(this.scorm.id, how)),
      ])
      return void (await this.store.tryToDelete(attempt))
    }
    if (sent.length) {
      const onSite = await this.#readFresh(attempt).catch(
        ignore('read the sent attempt', () => withTracks(snapshot ?? {}, sent)),
      )
      await this.store.setSiteCopy(attempt, { snapshot: withTracks(onSite) })
    }
    for (const failure of failures) if (!isRefusal(failure)) return Promise.reject(failure)
    return { reason: textOfFailure(failures[0]), isPartial: sent.length > 0 }
  }

  #readFresh(attempt: number) {
    const how = { siteId: this.run.siteId, cache: 'never' } as const
    return this.qx.$qxaModScorm.getOnlineUserData(this.scorm.id, attempt, how)
  }

  #warnOfWaiting(reason: string, attempt: number): Promise<void> {
    return this.warnOfWaiting(reason, this.store.placeOf(attempt))
  }

  #warn(key: string, params: { number: number }) {
    return this.run.warn(this.qx.$qxLang.instant(`qxa.mod_scorm.${key}`, params))
  }
}
