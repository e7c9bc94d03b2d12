import { md5 } from 'js-md5'
import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreSynchronizationStore as store } from '@/core/background/synchroniser'
import { toPlainText } from '@/core/text/markup'
import { isRefusal } from '@/core/util/failures'
import { copy, isSameJson } from '@/core/util/records'
import type { Save } from './save'

/** Seconds by which the device's clock may be ahead of the site's. */
export const clockTolerance = 600

/** Milliseconds for which a form that has shown a failure may still be sent again. */
const retryTime = 86_400_000

/** How many answers are remembered as belonging to finished work. */
const maxConfirmed = 50

/**
 * A write that must not arrive twice: a post, which would be doubled, or a final answer, which would
 * be refused. `A` is the site's answer, and `V` a version of work that can be edited while it waits.
 */
export interface OnceOnly<A, V = undefined> {
  /** Names the work, and stays the same in the form and in its waiting record. */
  key: string
  /**
   * All that an edit can change, as plain data that is equal in the form and in the waiting record;
   * files go through `identifyFiles`. With a version, answers are compared by identity: `A` is the
   * work's id on the site, or one value for all versions where the site cannot tell them apart.
   */
  version?: V
  /** Uploads and writes. */
  send(): Promise<A>
  /**
   * Looks for a version of the work on the site, created at `since` (seconds) or later, without the
   * cache. It may miss the work, which only repeats it, but must never take other work for it. It
   * need not tell the work's versions apart.
   */
  findSent(since: number, version: V): Promise<A | undefined>
  /** Called in place of `send` when an earlier version has arrived. Without it, both are on the site. */
  amend?(earlier: A): Promise<A>
  /** Whether the work has a waiting record, which would be sent again after a crash. */
  isWaiting?(): Promise<boolean>
}

/** The attempts whose outcome is unknown. */
interface Note<V> {
  /** Of the first, in milliseconds. */
  time: number
  versions?: V[]
  /** Those of `versions` that a form has sent since the waiting record was last written. */
  newer?: V[]
}

/**
 * The body of `ActivitySync.sendOnce`. An attempt is noted before it starts, and the note stays until
 * the site has said no, or has said yes and the waiting record is gone. So it outlasts a lost answer
 * and a crash alike.
 */
export class OnceOnlySender {
  /** For work that is settled while its record still waits: forgets the note once that is gone. */
  readonly #settled = new Map<string, () => Promise<void>>()
  /** The work that a form is saving just now. */
  readonly #saving = new Set<string>()

  constructor(
    private readonly qx: Services,
    private readonly component: string,
  ) {}

  async send<A, V>(write: OnceOnly<A, V>, siteId: string): Promise<A> {
    const { key, version } = write
    const name = `${siteId}#${key}`
    // What was settled under this key says nothing about the new attempt.
    this.#settled.delete(name)
    const earlier = await this.#read<Note<V>>(noteId(key), siteId)
    const isFromForm = this.#saving.has(name)
    const successor =
      earlier && !isFromForm ? await this.#findNewer(write, earlier, siteId) : undefined
    if (successor !== undefined) {
      await this.#settle(write, siteId)
      return successor
    }
    const note: Note<V> = {
      time: earlier?.time ?? Date.now(),
      versions: including(version, earlier?.versions),
      newer: isFromForm ? including(version, earlier?.newer) : earlier?.newer,
    }
    await this.#write(noteId(key), note, siteId)
    try {
      const answer = await (earlier ? this.#resume(write, earlier, siteId) : write.send())
      if (write.amend) await this.#confirm(write, answer, siteId).catch(ignore('note the answer'))
      await this.#settle(write, siteId)
      return answer
    } catch (failure) {
      if (!isRefusal(failure)) throw failure
      if (earlier) await this.#restore(write, earlier, siteId).catch(ignore('restore a note'))
      else await this.#forget(key, siteId)
      throw failure
    }
  }

  /** Tells a form's attempts from those of the waiting record, which is older until it is rewritten. */
  track<R extends object, A>(save: Save<R, A>, siteId: string): Save<R, A> {
    const { key } = save
    if (!key) return save
    const name = `${siteId}#${key}`
    return {
      ...save,
      send: (upload) => {
        this.#saving.add(name)
        return save.send(upload).finally(() => this.#saving.delete(name))
      },
      keep: async (keepFiles) => {
        const record = await save.keep(keepFiles)
        // Before the record is written: a crash in between may repeat work, but cannot drop any.
        const note = await this.#read<Note<unknown>>(noteId(key), siteId)
        if (note?.newer) await this.#write(noteId(key), { ...note, newer: undefined }, siteId)
        return record
      },
    }
  }

  /** Whether an attempt may have reached the site. */
  async isUnconfirmed(key: string, siteId: string): Promise<boolean> {
    return !!(await this.#read(noteId(key), siteId))
  }

  /** Call it after removing waiting records. Never rejects. */
  async forgetSettled(): Promise<void> {
    for (const forgetUnlessWaiting of this.#settled.values()) {
      await forgetUnlessWaiting().catch(ignore('look for the waiting record'))
    }
  }

  /** Forgets the old notes of work that was given up or cut short. Call it only when nothing waits. */
  async forgetAbandoned(siteId: string): Promise<void> {
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const records = await database.getAll<{ component: string; id: unknown; time: number }>(store)
    const oldest = this.qx.$qxClock.now() - retryTime
    for (const { component, id, time } of records) {
      const isOwnNote = component === this.component && String(id).startsWith(noteId(''))
      if (isOwnNote && time < oldest) await database.remove(store, [component, id])
    }
  }

  /** Looks for an edit that has reached the site from its form, and so replaces the waiting record. */
  async #findNewer<A, V>(write: OnceOnly<A, V>, note: Note<V>, siteId: string) {
    const { versions = [], newer = [] } = note
    if (!newer.length) return undefined
    const confirmed = await this.#readConfirmed(siteId)
    const own = confirmed.findLast(({ key }) => key === write.key)
    if (own && newer.map(digestOf).includes(own.digest)) return own.answer as A
    const find = finderOf(write, note, confirmed)
    // What is found may be a version from before the record, which looks the same on the site.
    const older = versions.filter((a) => ![write.version, ...newer].some((b) => isSameJson(a, b)))
    const outdated = await Promise.all(older.map(find))
    const found = await Promise.all(newer.map(find))
    return found.findLast((each) => each !== undefined && !outdated.includes(each))
  }

  /** Sends only what the noted attempts have not brought to the site. */
  async #resume<A, V>(write: OnceOnly<A, V>, note: Note<V>, siteId: string): Promise<A> {
    const version = write.version as V
    const { versions = [version] } = note
    const confirmed = await this.#readConfirmed(siteId)
    // The answer came, but the application ended before the record was removed.
    const own = confirmed.findLast(({ key }) => key === write.key)
    if (own && write.amend) {
      return own.digest === digestOf(version) ? (own.answer as A) : write.amend(own.answer as A)
    }
    const find = finderOf(write, note, confirmed)
    const others = versions.filter((each) => !isSameJson(each, version))
    const found = others.length < versions.length ? await find(version) : undefined
    const earlier = await Promise.all(others.map(find))
    // Versions that differ only in markup or in a file's content look the same on the site.
    if (found !== undefined && !earlier.includes(found)) return found
    const outdated = earlier.findLast((each) => each !== undefined)
    return outdated !== undefined && write.amend ? write.amend(outdated) : write.send()
  }

  /** A refused version says nothing about the earlier attempts, whose record or form is still there. */
  async #restore<A, V>(write: OnceOnly<A, V>, earlier: Note<V>, siteId: string): Promise<void> {
    await this.#write(noteId(write.key), earlier, siteId)
    if (await write.isWaiting?.()) await this.#settle(write, siteId)
  }

  /** Never rejects. */
  async #forget(key: string, siteId: string): Promise<void> {
    await this.qx.$qxSitesManager
      .getSiteDb(siteId)
      .then((database) => database.remove(store, [this.component, noteId(key)]))
      .catch(ignore('forget an attempt'))
  }

  #settle({ key, isWaiting }: Pick<OnceOnly<unknown>, 'key' | 'isWaiting'>, siteId: string) {
    const name = `${siteId}#${key}`
    this.#settled.set(name, async () => {
      if (await isWaiting?.()) return
      await this.#forget(key, siteId)
      this.#settled.delete(name)
    })
    return this.forgetSettled()
  }

  /** Remembers whose an answer is, so that `amend` never overwrites other work that reads the same. */
  async #confirm<A, V>({ key, version }: OnceOnly<A, V>, answer: A, siteId: string): Promise<void> {
    const { component } = this
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId)
    await database.modify<Confirmed>(store, [component, confirmedId], (stored) => {
      const answers = [
        ...(stored?.answers ?? []),
        { key, answer, digest: digestOf(version) },
      ].slice(-maxConfirmed)
      return { component, id: confirmedId, time: Date.now(), answers }
    })
  }

  async #readConfirmed(siteId: string) {
    return (await this.#read<Confirmed>(confirmedId, siteId))?.answers ?? []
  }

  async #read<T>(id: string, siteId: string): Promise<T | undefined> {
    return (await this.qx.$qxSitesManager.getSiteDb(siteId)).find<T>(store, [this.component, id])
  }

  async #write(id: string, fields: object, siteId: string): Promise<void> {
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId)
    await database.insert(store, { component: this.component, id, ...fields })
  }
}

interface Confirmed {
  answers: { key: string; answer: unknown; digest: string }[]
}

const confirmedId = 'confirmed'
const noteId = (key: string) => `unconfirmed#${key}`
const digestOf = (version: unknown) => md5(JSON.stringify(version ?? null))

/** The versions with this one at their end, once. Work without versions has no list. */
function including<V>(version: V | undefined, versions: V[] = []): V[] | undefined {
  if (version === undefined) return undefined
  return [...versions.filter((each) => !isSameJson(each, version)), copy(version)]
}

/** Searches the site for a version, passing over the answers that belong to finished work. */
function finderOf<A, V>(write: OnceOnly<A, V>, note: Note<V>, confirmed: Confirmed['answers']) {
  return async (version: V) => {
    // A refused search says nothing about the work: only the write may give it up.
    const found = await write
      .findSent(note.time / 1000 - clockTolerance, version)
      .catch((failure) => (isRefusal(failure) ? undefined : Promise.reject(failure)))
    return confirmed.some(({ answer }) => answer === found) ? undefined : found
  }
}

/** For `findSent`: the site cleans and filters markup, so only the words can be compared. */
export function isSameText(a: string, b: string): boolean {
  const wordsOf = (html: string) => toPlainText(html).replace(/\s+/g, '')
  return wordsOf(a) === wordsOf(b)
}
