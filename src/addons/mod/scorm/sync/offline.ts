import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import type { RecordPlace } from '@/core/background/record-version'
import type { DBHandle, StoreSchema } from '@/core/database'
import { indexesOn } from '@/core/database/schema'
import { siteTime } from '@/core/sites/time'
import {
  qxaModScormOfflineAttemptsStore as attemptsStore,
  qxaModScormOfflineTracksStore as tracksStore,
} from '../constants'
import type { ScoTrack, UserData } from '../types'
import type { Move } from './collisions'

export const offlineStores: StoreSchema[] = [
  {
    name: attemptsStore,
    keyPath: ['scormid', 'userid', 'attempt'],
    indexes: [
      ...indexesOn('attempt', 'userid', 'scormid', 'courseid', 'timemodified'),
      { name: 'scormAndUser', keyPath: ['scormid', 'userid'] },
    ],
  },
  {
    name: tracksStore,
    keyPath: ['userid', 'scormid', 'scoid', 'attempt', 'element'],
    indexes: [
      ...indexesOn('userid', 'scormid', 'scoid', 'attempt', 'element', 'synced'),
      { name: 'scormUserAttempt', keyPath: ['scormid', 'userid', 'attempt'] },
      { name: 'scormUserAttemptSynced', keyPath: ['scormid', 'userid', 'attempt', 'synced'] },
    ],
  },
]

interface Owner {
  scormid: number
  userid: number
}

/** What the site should have of an attempt. If it has something else, it was continued elsewhere. */
export interface SiteCopy {
  /** The site's data when the attempt was taken offline, or partly sent. */
  snapshot?: UserData
  /** Tracks that were sent since, without an answer. */
  unconfirmed?: ScoTrack[]
}

export interface AttemptRecord extends Owner, SiteCopy {
  attempt: number
  courseid: number
  /** Seconds. */
  timecreated: number
  timemodified: number
}

export interface TrackRecord extends Owner, ScoTrack {
  attempt: number
  timemodified: number
  synced: 0 | 1
}

function keyOfTrack({ userid, scormid, scoid, attempt, element }: TrackRecord) {
  return [userid, scormid, scoid, attempt, element]
}

/** The attempts that were played without a connection. */
export class ScormOffline {
  constructor(private readonly qx: Services) {}

  async open(scormid: number, siteId?: string): Promise<AttemptStore> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const database = await this.qx.$qxSitesManager.getSiteDb(site.getId())
    for (const { name } of offlineStores) database.useStrictDurability(name)
    const owner = { scormid, userid: Number(site.getUserId()) }
    const store = new AttemptStore(database, owner, () => siteTime(this.qx, site))
    // A new attempt must be newer than these.
    await store.getAttempts()
    return store
  }

  async getAllAttempts(siteId: string): Promise<AttemptRecord[]> {
    return (await this.qx.$qxSitesManager.getSiteDb(siteId)).getAll(attemptsStore)
  }
}

/**
 * One user's offline attempts at one package. An attempt's record and its tracks come, move and go in
 * one transaction, so no crash leaves orphans. `createNewAttempt`, `saveTracks` and
 * `deleteWithTracks` open their transaction synchronously: this keeps the order of the calls, and
 * works even in a window that is closing.
 */
export class AttemptStore {
  /** The newest `timecreated`. */
  #latest = 0

  constructor(
    private readonly database: DBHandle,
    private readonly owner: Owner,
    /** Seconds, by the site's clock. */
    private readonly now: () => number,
  ) {}

  async getAttempts(): Promise<AttemptRecord[]> {
    const { scormid, userid } = this.owner
    const records: AttemptRecord[] = await this.database.whereEqual(attemptsStore, 'scormAndUser', [
      scormid,
      userid,
    ])
    this.#latest = Math.max(this.#latest, ...records.map(({ timecreated }) => timecreated))
    return records
  }

  getAttempt(attempt: number): Promise<AttemptRecord> {
    return this.database.get(attemptsStore, this.#key(attempt))
  }

  placeOf(attempt: number): RecordPlace {
    return { store: attemptsStore, key: this.#key(attempt) }
  }

  getScormStoredData(attempt: number): Promise<TrackRecord[]> {
    return this.database.whereEqual(tracksStore, 'scormUserAttempt', this.#key(attempt))
  }

  async createNewAttempt(courseid: number, attempt: number, tracks: ScoTrack[], copy?: SiteCopy) {
    // A clock that was set back between two attempts must not change their order.
    this.#latest = Math.max(this.now(), this.#latest)
    const record = {
      ...this.owner,
      attempt,
      courseid,
      timecreated: this.#latest,
      timemodified: this.now(),
      ...copy,
    }
    await this.database.transact([
      { store: attemptsStore, put: [record] },
      { store: tracksStore, put: this.#toUnsent(attempt, tracks) },
    ])
  }

  saveTracks(attempt: number, tracks: ScoTrack[]): Promise<void> {
    return this.database.insertEach(tracksStore, this.#toUnsent(attempt, tracks))
  }

  markAsSynced(tracks: TrackRecord[]): Promise<void> {
    return this.database.insertEach(
      tracksStore,
      tracks.map((track) => ({ ...track, synced: 1 })),
    )
  }

  async setSiteCopy(attempt: number, copy: SiteCopy): Promise<void> {
    const change = (record: AttemptRecord) => ({ ...record, ...copy, timemodified: this.now() })
    await this.database.change(attemptsStore, this.#key(attempt), change)
  }

  /**
   * Gives attempts other numbers, all in one transaction: they may change places. A number that nobody
   * leaves must be free. All tracks count as unsent again.
   */
  async renumber(moves: Move[]): Promise<void> {
    const move = async ([from, attempt]: Move) => {
      const { courseid, timecreated } = await this.getAttempt(from)
      const record = { ...this.owner, attempt, courseid, timecreated, timemodified: this.now() }
      const tracks = await this.getScormStoredData(from)
      return { record, old: tracks.map(keyOfTrack), tracks: this.#toUnsent(attempt, tracks) }
    }
    const moved = await Promise.all(moves.map(move))
    await this.database.transact([
      {
        store: attemptsStore,
        remove: moves.map(([from]) => this.#key(from)),
        put: moved.map(({ record }) => record),
      },
      {
        store: tracksStore,
        remove: moved.flatMap(({ old }) => old),
        put: moved.flatMap(({ tracks }) => tracks),
      },
    ])
  }

  /** Puts records back as they were read. */
  restore(records: AttemptRecord[]): Promise<void> {
    return this.database.insertEach(attemptsStore, records)
  }

  async deleteAttempt(attempt: number): Promise<void> {
    await this.deleteWithTracks(attempt, await this.getScormStoredData(attempt))
  }

  /** For a caller who knows all of the attempt's tracks. */
  deleteWithTracks(attempt: number, tracks: ScoTrack[]): Promise<void> {
    return this.database.transact([
      { store: attemptsStore, remove: [this.#key(attempt)] },
      { store: tracksStore, remove: this.#toUnsent(attempt, tracks).map(keyOfTrack) },
    ])
  }

  /** For an attempt whose data is safe elsewhere: tries twice and never fails. */
  tryToDelete(attempt: number): Promise<void> {
    return this.deleteAttempt(attempt)
      .catch(ignore('delete an attempt at once', () => this.deleteAttempt(attempt)))
      .catch(ignore(`delete attempt ${attempt} in SCORM ${this.owner.scormid}`))
  }

  #toUnsent(attempt: number, tracks: ScoTrack[]): TrackRecord[] {
    const fields = { ...this.owner, attempt, timemodified: this.now(), synced: 0 } as const
    return tracks.map((track) => ({ ...track, ...fields }))
  }

  #key(attempt: number) {
    return [this.owner.scormid, this.owner.userid, attempt]
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxaModScormOffline: ScormOffline
  }
}
