import { ignore } from '@/kernel/log'
import { qxCoreSynchronizationStore as store } from '@/core/background/synchroniser'
import type { DBHandle } from '@/core/database'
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
}

/**
 * The body of `ActivitySync.sendOnce`. An attempt is noted before it starts, and the note stays until
 * the site has said yes or no, so that it outlasts a lost answer and a crash alike.
 */
export async function sendOnce<A>(
  database: DBHandle,
  component: string,
  { key, send, findSent }: OnceOnly<A>,
): Promise<A> {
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
    await forget()
    return answer
  } catch (failure) {
    // A refused edit says nothing about the earlier attempt, whose record may still wait.
    if (isRefusal(failure) && !earlier) await forget()
    throw failure
  }
}
