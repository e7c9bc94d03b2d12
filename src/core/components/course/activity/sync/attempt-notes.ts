import { ignore } from '@/kernel/log'
import type { DBHandle } from '@/core/database'
import { qxCoreSynchronizationStore as store } from '@/core/background/synchroniser'
import { copy } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import type { SendAttempt } from './attempts'

/** How many ids are remembered as belonging to finished work. */
const maxClaims = 50

/** The attempts to send one piece of work. */
export interface Note<A, V, M> {
  /** Of the first, in milliseconds. */
  time: number
  /** What the site had before the first. */
  mark?: M
  attempts: SendAttempt<A, V>[]
}

/** The format before notes had a mark. */
interface OldNote<V> {
  time: number
  /** Absent for work that could not be edited while it waited. */
  versions?: V[]
}

interface Claims {
  answers: { key: string; answer: unknown }[]
}

const claimsId = 'confirmed'
const prefix = 'unconfirmed#'

/** What a full disk has not taken: repeated attempts in this window know of it all the same. */
const unstored = new WeakMap<DBHandle, Map<string, unknown>>()

/** Stores the notes of one component in a site's database. */
export class AttemptNotes {
  readonly #unstored: Map<string, unknown>

  constructor(
    private readonly database: DBHandle,
    private readonly component: string,
  ) {
    this.#unstored = unstored.get(database) ?? new Map()
    unstored.set(database, this.#unstored)
  }

  /** `version` stands in where an old note names none. */
  async find<A, V, M>(key: string, version?: V): Promise<Note<A, V, M> | undefined> {
    const kept = this.#unstored.get(this.component + prefix + key) as Note<A, V, M> | undefined
    const note = kept ?? (await this.#read<Note<A, V, M> | OldNote<V>>(prefix + key))
    return note && ('attempts' in note ? note : upgrade(note, version))
  }

  /** Never rejects: a full disk must not hold up the work. */
  async save<A, V, M>(key: string, note: Note<A, V, M>): Promise<void> {
    const { time, mark, attempts } = note
    const fields = copy({ time, mark, attempts })
    const { component } = this
    try {
      await this.database.insert(store, { component, id: prefix + key, ...fields })
      this.#unstored.delete(component + prefix + key)
    } catch (failure) {
      ignore('store the note of an attempt')(failure)
      this.#unstored.set(component + prefix + key, fields)
    }
  }

  async remove(key: string): Promise<void> {
    this.#unstored.delete(this.component + prefix + key)
    await this.database.remove(store, [this.component, prefix + key])
  }

  /** Removes the notes whose first attempt was before `time`. */
  removeOlderThan(time: number): Promise<void> {
    return removeNotes(this.database, this.component, prefix, time)
  }

  /** Remembers to which work an id on the site belongs, so that other work is never taken for it. */
  async claim(key: string, answer: number): Promise<void> {
    const { component } = this
    await this.database.modify<Claims>(store, [component, claimsId], (stored) => {
      const answers = [...(stored?.answers ?? []), { key, answer }].slice(-maxClaims)
      return { component, id: claimsId, time: deviceTime(), answers }
    })
  }

  /** The ids that belong to other work than that of `key`. */
  async listClaimedByOthers(key: string): Promise<unknown[]> {
    const { answers = [] } = (await this.#read<Claims>(claimsId)) ?? {}
    return answers.filter((claim) => claim.key !== key).map(({ answer }) => answer)
  }

  #read<T>(id: string): Promise<T | undefined> {
    return this.database.find<T>(store, [this.component, id])
  }
}

function upgrade<A, V, M>(note: OldNote<V>, version?: V): Note<A, V, M> {
  const { time, versions = version === undefined ? [] : [version] } = note
  return { time, attempts: versions.map((each) => ({ version: each })) }
}

/** Removes a component's notes from before `time`, of the kind that the prefix of their ids names. */
export async function removeNotes(
  database: DBHandle,
  component: string,
  prefix: string,
  time: number,
): Promise<void> {
  const notes = await database.getAll<{ component: string; id: unknown; time: number }>(store)
  for (const note of notes) {
    const isOwn = note.component === component && String(note.id).startsWith(prefix)
    if (isOwn && note.time < time) await database.remove(store, [note.component, note.id])
  }
}
