import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { qxCoreSynchronizationStore as store } from '@/core/background/synchroniser'
import { toPlainText } from '@/core/text/markup'
import { isRefusal } from '@/core/util/failures'

/** Seconds by which the device's clock may be ahead of the site's. */
export const clockTolerance = 600

/**
 * A write that must not arrive twice: a post, which would be doubled, or a final answer, which would
 * be refused. `A` is the site's answer.
 */
export interface OnceOnly<A> {
  /** Names the work, and stays the same in the form and in its waiting record. */
  key: string
  /** Uploads and writes. */
  send(): Promise<A>
  /**
   * Looks for the same work on the site, created at `since` (seconds) or later, without the cache.
   * It may miss the work, which only repeats it, but must never take other work for it.
   */
  findSent(since: number): Promise<A | undefined>
  /** Whether the work has a waiting record, which would be sent again after a crash. */
  isWaiting?(): Promise<boolean>
}

/**
 * The body of `ActivitySync.sendOnce`. An attempt is noted before it starts, and the note stays until
 * the site has said no, or has said yes and the waiting record is gone. So it outlasts a lost answer
 * and a crash alike.
 */
export class OnceOnlySender {
  /** For work that has arrived while its record still waits: forgets the note once that is gone. */
  readonly #arrived = new Map<string, () => Promise<void>>()

  constructor(
    private readonly qx: Services,
    private readonly component: string,
  ) {}

  async send<A>({ key, send, findSent, isWaiting }: OnceOnly<A>, siteId: string): Promise<A> {
    const { component } = this
    const database = await this.qx.$qxSitesManager.getSiteDb(siteId)
    const id = `unconfirmed#${key}`
    const forget = () => database.remove(store, [component, id]).catch(ignore('forget an attempt'))
    const earlier = await database.find<{ time: number }>(store, [component, id])
    if (!earlier) await database.insert(store, { component, id, time: Date.now() })
    // A refused search says nothing about the work: only the write may give it up.
    const found =
      earlier &&
      (await findSent(earlier.time / 1000 - clockTolerance).catch((failure) =>
        isRefusal(failure) ? undefined : Promise.reject(failure),
      ))
    try {
      const answer = found ?? (await send())
      const name = `${siteId}#${key}`
      this.#arrived.set(name, async () => {
        if (await isWaiting?.()) return
        await forget()
        this.#arrived.delete(name)
      })
      await this.forgetArrived()
      return answer
    } catch (failure) {
      // A refused edit says nothing about the earlier attempt, whose record may still wait.
      if (isRefusal(failure) && !earlier) await forget()
      throw failure
    }
  }

  /** Call it after removing waiting records. Never rejects. */
  async forgetArrived(): Promise<void> {
    for (const forgetUnlessWaiting of this.#arrived.values()) {
      await forgetUnlessWaiting().catch(ignore('look for the waiting record'))
    }
  }
}

/** For `findSent`: the site cleans and filters markup, so only the words can be compared. */
export function isSameText(a: string, b: string): boolean {
  const wordsOf = (html: string) => toPlainText(html).replace(/\s+/g, '')
  return wordsOf(a) === wordsOf(b)
}
