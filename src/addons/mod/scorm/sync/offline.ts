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
import { isLearnerValue, toTracks } from '../player/user-data'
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
      ...indexesOn('userid', 'scormid', 'scoid', 'attempt', 'element'),
      { name: 'scormUserAttempt', keyPath: ['scormid', 'userid', 'attempt'] },
    ],
  },
]

interface Owner {
  scormid: number
  userid: number
}

/** What the site should have of an attempt. If it has something else, it was continued elsewhere. */
export interface SiteCopy {
  /** The site's data when the play began, or when tracks were last sent. */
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

/** A value that the site does not have yet. */
export interface TrackRecord extends Owner, ScoTrack {
  attempt: number
  timemodified: number
}

function keyOfTrack({ userid, scormid, scoid, attempt, element }: TrackRecord) {
  return [userid, scormid, scoid, attempt, element]
}

/** The attempts that the site does not have whole. */
export class ScormOffline {
  constructor(private readonly qx: Services) {}

  async open(scormid: number, siteId?: string): Promise<AttemptStore> {
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const database = await this.qx.$qxSitesManager.getSiteDb(site.getId())
    for (const { name } of offlineStores) database.useStrictDurability(name)
    const owner = { scormid, userid: Number(site.getUserId()) }
    return new AttemptStore(database, owner, () => siteTime(this.qx, site))
  }

  async getAllAttempts(siteId: string): Promise<AttemptRecord[]> {
    return (await this.qx.$qxSitesManager.getSiteDb(siteId)).getAll(attemptsStore)
  }
}

/**
 * One user's attempts at one package. An attempt's record and its tracks come, move and go in one
 * transaction, so no crash leaves orphans. `createNewAttempt` and `saveTracks` open the transaction
 * synchronously: this keeps the order of the calls, and works even in a window that is closing.
 */
export class AttemptStore {
  constructor(
    private readonly database: DBHandle,
    private readonly owner: Owner,
    /** Seconds, by the site's clock. */
    private readonly now: () => number,
  ) {}

  /** Sorted by number. */
  getAttempts(): Promise<AttemptRecord[]> {
    const { scormid, userid } = this.owner
    return this.database.whereEqual(attemptsStore, 'scormAndUser', [scormid, userid])
  }

  getAttempt(attempt: number): Promise<AttemptRecord> {
    return this.database.get(attemptsStore, this.#key(attempt))
  }

  placeOf(attempt: number): RecordPlace {
    return { store: attemptsStore, key: this.#key(attempt) }
  }

  getTracks(attempt: number): Promise<TrackRecord[]> {
    return this.database.whereEqual(tracksStore, 'scormUserAttempt', this.#key(attempt))
  }

  /** All values of an attempt: the site's, and those that it does not have yet. */
  async getValues(attempt: number): Promise<ScoTrack[]> {
    // Read before the snapshot, into which the tracks move once they are sent.
    const tracks = await this.getTracks(attempt)
    const { snapshot = {} } = await this.getAttempt(attempt)
    return [...toTracks(snapshot), ...tracks]
  }

  async createNewAttempt(courseid: number, attempt: number, tracks: ScoTrack[], copy?: SiteCopy) {
    const times = { timecreated: this.now(), timemodified: this.now() }
    const record = { ...this.owner, attempt, courseid, ...times, ...copy }
    await this.database.transact([
      { store: attemptsStore, put: [record] },
      { store: tracksStore, put: this.#toRecords(attempt, tracks) },
    ])
  }

  saveTracks(attempt: number, tracks: ScoTrack[]): Promise<void> {
    return this.database.insertEach(tracksStore, this.#toRecords(attempt, tracks))
  }

  /** Removes what the site has taken, unless it was changed meanwhile. */
  async confirm(attempt: number, sent: TrackRecord[], copy: SiteCopy): Promise<void> {
    await this.setSiteCopy(attempt, copy)
    const remove = (track: TrackRecord) =>
      this.database.modify<TrackRecord>(tracksStore, keyOfTrack(track), (stored) =>
        stored?.value === track.value ? undefined : stored,
      )
    await Promise.all(sent.map(remove))
  }

  async setSiteCopy(attempt: number, copy: SiteCopy): Promise<void> {
    const change = (record: AttemptRecord) => ({ ...record, ...copy })
    await this.database.change(attemptsStore, this.#key(attempt), change)
  }

  /**
   * Gives attempts other numbers, all in one transaction. A new number has to be free, or become free by
   * another move. The site copy is dropped, since the site has nothing under the new number.
   */
  async renumber(moves: Move[]): Promise<void> {
    const move = async ([from, attempt]: Move) => {
      const { courseid, timecreated } = await this.getAttempt(from)
      const record = { ...this.owner, attempt, courseid, timecreated, timemodified: this.now() }
      const old = (await this.getTracks(from)).map(keyOfTrack)
      return { record, old, tracks: this.#toRecords(attempt, await this.getValues(from)) }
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

  async deleteAttempt(attempt: number): Promise<void> {
    const tracks = await this.getTracks(attempt)
    await this.database.transact([
      { store: attemptsStore, remove: [this.#key(attempt)] },
      { store: tracksStore, remove: tracks.map(keyOfTrack) },
    ])
  }

  /** Deletes the attempts of which the site has everything; tells whether there were any. */
  async deleteSent(): Promise<boolean> {
    const isSent = async ({ attempt }: AttemptRecord) =>
      !(await this.getTracks(attempt)).some(isLearnerValue)
    const attempts = await this.getAttempts()
    const areSent = await Promise.all(attempts.map(isSent))
    const sent = attempts.filter((_, index) => areSent[index])
    for (const { attempt } of sent) await this.deleteAttempt(attempt)
    return sent.length > 0
  }

  #toRecords(attempt: number, tracks: ScoTrack[]): TrackRecord[] {
    const fields = { ...this.owner, attempt, timemodified: this.now() }
    return tracks.map(({ scoid, element, value }) => ({ scoid, element, value, ...fields }))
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
