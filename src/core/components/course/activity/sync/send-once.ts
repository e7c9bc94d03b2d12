import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { siteTime } from '@/core/sites/time'
import { isRefusal, isSiteFault, lookUp } from '@/core/util/failures'
import { isSameJson } from '@/core/util/records'
import { deviceTime } from '@/core/util/times'
import { decide, type SendAttempt, type Step } from './attempts'
import { Journal, type Note } from './journal'
import { markAt, type Mark } from './look-alikes'

type Answer = NonNullable<unknown>

/** One version of a piece of work. */
interface Work<V> {
  /** Names the work, and stays the same in the editor and in its waiting record. */
  key: string
  /**
   * All that an edit can change, as plain data that is equal in the editor and in the waiting record;
   * files go through `identifyFiles`.
   */
  version: V
  /** Whether the work has a waiting record, which would be sent again after a crash. */
  isWaiting(): Promise<boolean>
}

/**
 * A write that must not arrive twice: a post, which would be doubled, or a final answer, which would
 * be refused. `A` is the site's answer. If that is a number, it is the id of what the write created,
 * and belongs to no other work.
 */
export interface OnceOnly<A extends Answer, V, P = void, M = unknown> extends Work<V> {
  /**
   * Reads what the site has before the first attempt, for `findSent` to tell what is new. If the site fails to
   * tell by a fault of its own, a `Mark` of its time stands in.
   */
  readMark?(): Promise<M>
  /** Uploads the files. An attempt that ends here cannot have arrived. */
  prepare?(): Promise<P>
  send(prepared: P): Promise<A>
  /**
   * Looks for a version of the work on the site, without the cache, and resolves with everything that may be
   * it. The mark is missing if the site has refused to show what it has: then leave out what cannot be
   * recognised without it. Times of the device are of no use here, as its clock may be wrong.
   */
  findSent(version: V, mark?: M | Mark): Promise<A[]>
  /** Called in place of `send` when an earlier version has arrived. Without `amend`, the site gets both. */
  amend?(earlier: A, prepared: P): Promise<A>
}

interface Search<A, V> {
  attempt: SendAttempt<A, V>
  /** Absent when the site has refused the search. */
  found?: A[]
}

/** What the earlier attempts have left to do, and their note as it is after the search. */
interface Look<A, V, M> {
  step: Step<A>
  earlier?: Note<A, V, M>
}

/**
 * The body of `ActivitySync.sendOnce`. An attempt is noted before it starts, and the note stays while
 * its outcome is unknown or the work has a waiting record. So it outlasts a lost answer and a crash
 * alike.
 */
export class OnceOnlySender {
  /** The site ids and keys of saves that are under way, and would leave a waiting record if the application ended. */
  readonly logged = new Set<string>()

  constructor(
    private readonly qx: Services,
    private readonly component: string,
  ) {}

  async send<A extends Answer, V, P, M>(saved: OnceOnly<A, V, P, M>, siteId: string): Promise<A> {
    const { key, version } = saved
    const isLogged = () => this.logged.has(`${siteId}#${key}`)
    const isWaiting = async () => isLogged() || saved.isWaiting()
    const write = { ...saved, isWaiting }
    const site = await this.qx.$qxSitesManager.getSite(siteId)
    const journal = new Journal(site, this.component)
    const noted = await findNote<A, V, M | Mark>(journal, write)
    const { step, earlier }: Look<A, V, M | Mark> = noted
      ? await this.#look(write, noted, siteId)
      : { step: { do: 'send' } }
    if (step.do === 'done') return step.answer

    const readMark = async () => {
      if (!write.readMark) return undefined
      const reading = lookUp(write.readMark()).catch((failure) =>
        isSiteFault(failure) ? markAt(siteTime(this.qx, site), []) : Promise.reject(failure),
      )
      // Only a form gives up on a silent site. A synchronisation waits, since the site may just be slow.
      return isLogged() ? site.inTime(reading) : reading
    }
    const { time, mark, attempts } = earlier ?? {
      time: deviceTime(),
      mark: await readMark(),
      attempts: [],
    }
    const prepared = (await write.prepare?.()) as P
    const others = attempts.filter((attempt) => !isSameJson(attempt.version, version))
    const sent = await site.asSent(version)
    const attempt = { version, ...(!isSameJson(sent, version) && { sent }) }
    const note = { time, mark, attempts: [...others, attempt] }
    await journal.saveAttempts(key, note)

    const send = async () => {
      const answer =
        step.do === 'amend' && write.amend
          ? await write.amend(step.earlier, prepared)
          : await write.send(prepared)
      await settle(journal, write, note, answer)
      return answer
    }
    return this.#lock(siteId, 'shared', send).catch(async (failure) => {
      // After a refusal, restores the note of the earlier versions, of which the refusal says nothing.
      const undo = () =>
        earlier ? journal.saveAttempts(key, earlier) : journal.removeAttempts(key)
      if (isRefusal(failure)) await undo().catch(ignore('take back the note of an attempt'))
      throw failure
    })
  }

  /** Whether the work may have reached the site, although no answer said so. */
  async isUnconfirmed(key: string, siteId: string): Promise<boolean> {
    const note = await (await this.#journal(siteId)).findAttempts(key)
    return !!note && !isDone(note) && !note.attempts.every(({ isMissing }) => isMissing)
  }

  /** Forgets finished work under this key. Call it before new work is stored under the same key. */
  async forgetFinished(key: string, siteId: string): Promise<void> {
    const journal = await this.#journal(siteId)
    const note = await journal.findAttempts(key)
    if (note && isDone(note)) await journal.removeAttempts(key)
  }

  /**
   * Finds out what the noted attempts have left to do. No write may be under way meanwhile: what it
   * creates is on the site before its id is known here, and could be taken for this work.
   */
  #look<A extends Answer, V, P, M>(
    write: OnceOnly<A, V, P, M>,
    note: Note<A, V, M | Mark>,
    siteId: string,
  ): Promise<Look<A, V, M | Mark>> {
    return this.#lock(siteId, 'exclusive', async () => {
      const journal = await this.#journal(siteId)
      const claimed = await journal.listClaimedByOthers(write.key)
      const search = async (attempt: SendAttempt<A, V>): Promise<Search<A, V>> => ({
        attempt,
        found:
          attempt.answer === undefined
            ? await lookUp(write.findSent(attempt.sent ?? attempt.version, note.mark))
            : [attempt.answer],
      })
      const searches = await Promise.all(note.attempts.map(search))
      const step = decide({ ...write, canAmend: !!write.amend }, withAnswers(searches, claimed))
      const attempts = searches.map(({ attempt, found }) => ({
        ...attempt,
        isMissing: found ? !found.length : attempt.isMissing,
      }))
      const earlier = { ...note, attempts }
      if (step.do === 'amend') await journal.claim(write.key, step.earlier)
      if (step.do === 'done') await settle(journal, write, note, step.answer)
      else await journal.saveAttempts(write.key, earlier)
      return { step, earlier }
    })
  }

  /** Does work under a lock of this account, by Web Locks, which also reach the other windows. */
  #lock<T>(siteId: string, mode: LockMode, work: () => Promise<T>): Promise<T> {
    return navigator.locks.request(`attempts ${siteId}#${this.component}`, { mode }, work)
  }

  async #journal(siteId: string): Promise<Journal> {
    return new Journal(await this.qx.$qxSitesManager.getSite(siteId), this.component)
  }
}

/**
 * The attempts with their answers. If versions look the same on the site, each gets a record of its own, in
 * the order of sending. Attempts that an earlier search has missed come last.
 */
function withAnswers<A extends Answer, V>(
  searches: Search<A, V>[],
  claimed: unknown[],
): SendAttempt<A, V>[] {
  const taken = [...claimed, ...searches.map(({ attempt }) => attempt.answer)]
  const isFree = (answer: A) => typeof answer !== 'number' || !taken.includes(answer)
  const answers = new Map<SendAttempt<A, V>, A | undefined>()
  const wasMissing = ({ attempt }: Search<A, V>) => Number(!!attempt.isMissing)
  for (const { attempt, found = [] } of searches.toSorted(
    (a, b) => wasMissing(a) - wasMissing(b),
  )) {
    const [oldest] = found.filter(isFree).sort((a, b) => Number(a) - Number(b))
    answers.set(attempt, attempt.answer ?? oldest)
    taken.push(oldest)
  }
  return searches.map(({ attempt }) => ({ ...attempt, answer: answers.get(attempt) }))
}

const isDone = ({ attempts }: Note<unknown, unknown, unknown>) =>
  attempts.some(({ answer }) => answer !== undefined)

/** The note about this work, and not about finished work whose key is used again. */
async function findNote<A, V, M>(
  journal: Journal,
  { key, version, isWaiting }: Work<V>,
): Promise<Note<A, V, M> | undefined> {
  const note = await journal.findAttempts<A, V, M>(key, version)
  return note && isDone(note) && !(await isWaiting()) ? undefined : note
}

/** Notes an answer. Never rejects: the work has arrived, and a missing note only costs a search. */
async function settle<A, V, M>(
  journal: Journal,
  { key, version, isWaiting }: Work<V>,
  note: Note<A, V, M>,
  answer: A,
): Promise<void> {
  const update = async () => {
    await journal.claim(key, answer)
    if (!(await isWaiting())) return journal.removeAttempts(key)
    const others = note.attempts.filter((attempt) => !isSameJson(attempt.version, version))
    await journal.saveAttempts(key, { ...note, attempts: [...others, { version, answer }] })
  }
  await update().catch(ignore('note that the work has arrived'))
}
