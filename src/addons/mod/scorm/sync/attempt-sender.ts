import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { SyncRun } from '@/core/background/sync-run'
import { allPromises, promiseWorks } from '@/core/util/promises'
import { isWithinMaximum } from '../attempts'
import { planCollisions, type Move, type OfflineAttempt } from './collisions'
import type { AttemptRecord, AttemptStore, TrackRecord } from './offline'
import type { Scorm } from '../types'
import { distinctTracks, isLearnerValue, snapshotEquals, withTracks } from '../player/user-data'

const isUnsent = (track: TrackRecord) => !track.synced && isLearnerValue(track)

/** Sends the offline attempts at one package, in one synchronisation. */
export class AttemptSender {
  constructor(
    private readonly qx: Services,
    private readonly scorm: Scorm,
    private readonly store: AttemptStore,
    private readonly run: SyncRun,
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
    // One after the other: the site numbers attempts in the order of their arrival.
    for (const record of due.sort((a, b) => a.attempt - b.attempt)) {
      if (isWithinMaximum(this.scorm, record.attempt)) await this.#syncAttempt(record)
    }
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
    const isIncomplete = await this.qx.$qxaModScorm.isAttemptIncomplete(this.scorm.id, last, {
      siteId: this.run.siteId,
    })
    const { dropped, moves } = planCollisions(attempts, lastOnline, isIncomplete)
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
    await this.#renumber(moves)
  }

  async #compareWithSite(record: AttemptRecord): Promise<OfflineAttempt['collision']> {
    const { attempt, snapshot, unconfirmed } = record
    const tracks = await this.store.getScormStoredData(attempt)
    const isPartlySent = tracks.some(({ synced }) => synced)
    if (isPartlySent && !tracks.some(isUnsent)) return 'sent'
    if (!isPartlySent && !snapshot && !unconfirmed) return 'created'
    const onSite = await this.#readFresh(attempt)
    const site = await this.qx.$qxSitesManager.getSite(this.run.siteId)
    const known = await site.asSent({ snapshot, unconfirmed })
    return snapshotEquals(known.snapshot ?? {}, onSite, known.unconfirmed) ? 'same' : 'diverged'
  }

  /** Makes the moves in order. If one fails, it undoes those before it. */
  async #renumber([move, ...rest]: Move[]): Promise<void> {
    if (!move) return
    const [from, to] = move
    await this.store.changeAttemptNumber(from, to)
    await this.#renumber(rest).catch(async (error) => {
      await this.store.changeAttemptNumber(to, from)
      throw error
    })
  }

  async #syncAttempt({ attempt, snapshot, unconfirmed = [] }: AttemptRecord) {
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
    const all = allPromises(sends)
    if (await promiseWorks(all)) {
      this.run.changed()
      // Delete the attempt only when the response cache has it too: without either, the player would
      // begin it anew offline.
      const how = { siteId: this.run.siteId, cache: 'never' } as const
      await Promise.all([
        this.#readFresh(attempt),
        this.qx.$qxaModScorm.getOnlineAttemptCount(this.scorm.id, how),
      ])
      return this.store.tryToDelete(attempt)
    }
    if (sent.length) {
      const onSite = await this.#readFresh(attempt).catch(
        ignore('read the sent attempt', () => withTracks(snapshot ?? {}, sent)),
      )
      await this.store.setSiteCopy(attempt, { snapshot: withTracks(onSite) })
    }
    return all
  }

  #readFresh(attempt: number) {
    const how = { siteId: this.run.siteId, cache: 'never' } as const
    return this.qx.$qxaModScorm.getOnlineUserData(this.scorm.id, attempt, how)
  }

  #warn(key: string, params: { number: number }) {
    return this.run.warn(this.qx.$qxLang.instant(`qxa.mod_scorm.${key}`, params))
  }
}
