import { ignore } from '@/kernel/log'
import { qxCoreSynchronizationStore as store } from '@/core/background/synchroniser'
import type { Site } from '@/core/sites/site'
import { isSameJson } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import type { SendAttempt } from './attempts'

/** How many claims are remembered: ids of posts and the like on the site, each with the work that it belongs to. */
const maxClaims = 50

/** How many sent versions of one entry or page are remembered. */
const maxVersions = 10

/** The attempts to send one piece of work. */
export interface Note<A, V, M> {
  /** The time of the first attempt, in milliseconds. */
  time: number
  /** What the site had before the first attempt. */
  mark?: M
  attempts: SendAttempt<A, V>[]
}

/** A note that an older version of the application has left. It has no mark. */
interface OldNote<V> {
  time: number
  /** Absent for work that could not be edited while it waited. */
  versions?: V[]
}

interface Claims {
  answers: { key: string; answer: unknown }[]
}

const attemptsOf = (key: string) => `unconfirmed#${key}`
const versionsOf = (key: string) => `sent#${key}`
const claimsId = 'confirmed'

/**
 * What this device has sent for one component and account. A write is noted before it is sent, because it may
 * arrive although its answer does not. If the note cannot be stored, the write goes on.
 */
export class Journal {
  constructor(
    private readonly site: Site,
    private readonly component: string,
  ) {}

  /** The noted attempts to send some work. `version` stands in where an `OldNote` has none. */
  async findAttempts<A, V, M>(key: string, version?: V): Promise<Note<A, V, M> | undefined> {
    const note = await this.#find<Note<A, V, M> | OldNote<V>>(attemptsOf(key))
    if (!note || 'attempts' in note) return note
    const { time, versions = version === undefined ? [] : [version] } = note
    return { time, attempts: versions.map((each) => ({ version: each })) }
  }

  saveAttempts<A, V, M>(key: string, { time, mark, attempts }: Note<A, V, M>): Promise<void> {
    return this.#change(attemptsOf(key), () => ({ time, mark, attempts }))
  }

  removeAttempts(key: string): Promise<void> {
    return this.site.getDb().remove(store, [this.component, attemptsOf(key)])
  }

  /** Remembers to which work an id on the site belongs, so that other work is never taken for it. */
  async claim(key: string, answer: unknown): Promise<void> {
    if (typeof answer !== 'number') return
    await this.#change<Claims>(claimsId, (claims) => ({
      answers: [...(claims?.answers ?? []), { key, answer }].slice(-maxClaims),
    }))
  }

  /** The ids that belong to other work than that of `key`. */
  async listClaimedByOthers(key: string): Promise<unknown[]> {
    const { answers = [] } = (await this.#find<Claims>(claimsId)) ?? {}
    return answers.filter((claim) => claim.key !== key).map(({ answer }) => answer)
  }

  /**
   * The latest versions that this device has sent of something that others can edit too, such as an entry of
   * a database. If the site has neither one of these nor what the user started from, somebody else has edited
   * it.
   */
  async listSent<V>(key: string): Promise<V[]> {
    return (await this.#find<{ versions: V[] }>(versionsOf(key)))?.versions ?? []
  }

  /** Notes a version that is about to be sent. Call it before the write. */
  async addSent<V>(key: string, version: V): Promise<void> {
    const sent = await this.site.asSent(version)
    await this.#change<{ versions: V[] }>(versionsOf(key), (note) => {
      const others = (note?.versions ?? []).filter((each) => !isSameJson(each, sent))
      return { versions: [...others, sent].slice(-maxVersions) }
    })
  }

  /**
   * Forgets earlier versions once a write was answered: the site no longer has them. `version` is what was sent or
   * how the site shows it, such as after cleaning its markup.
   */
  async settleSent<V>(key: string, version: V): Promise<void> {
    const versions = [await this.site.asSent(version)]
    await this.#change(versionsOf(key), () => ({ versions }))
  }

  async removeOlderThan(time: number): Promise<void> {
    const database = this.site.getDb()
    const notes = await database.getAll<{ component: string; id: unknown; time: number }>(store)
    const isOld = (note: (typeof notes)[number]) =>
      note.component === this.component &&
      note.time < time &&
      [attemptsOf(''), versionsOf('')].some((prefix) => String(note.id).startsWith(prefix))
    const old = notes.filter(isOld).map(({ component, id }) => [component, id])
    await database.removeEach(store, old)
  }

  #find<T>(id: string): Promise<T | undefined> {
    return this.site.getDb().find<T>(store, [this.component, id])
  }

  async #change<T extends object>(id: string, change: (note?: T) => T): Promise<void> {
    const { component } = this
    const noting = this.site.getDb().note<T>(store, [component, id], (note) => ({
      time: deviceTime(),
      ...change(note),
      component,
      id,
    }))
    await noting.catch(ignore('note what was sent'))
  }
}
