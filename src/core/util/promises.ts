import { ignore, isProgrammingError } from '@/kernel/log'

const logOneOfSeveral = ignore('complete one of several operations')

/** `Promise.allSettled` for callers that may not look at the outcomes: it logs the failures. */
export async function settleAll<T>(promises: Iterable<T>) {
  const outcomes = await Promise.allSettled(promises)
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected') logOneOfSeveral(outcome.reason)
  }
  return outcomes
}

/**
 * Waits until every promise has settled, then rejects with the reason if any of them rejected. Of
 * several reasons a programming error is passed on first; the others are logged.
 */
export async function completeAll(promises: Iterable<unknown>): Promise<void> {
  const outcomes = await Promise.allSettled(promises)
  const reasons = outcomes.flatMap((end) => (end.status === 'rejected' ? [end.reason] : []))
  if (!reasons.length) return
  const reason = reasons.find(isProgrammingError) ?? reasons[0]
  for (const other of reasons.filter((each) => each !== reason)) logOneOfSeveral(other)
  return Promise.reject(reason)
}

/** Waits until every promise has settled, then rejects with undefined if any of them rejected. */
export function allPromises(promises: Iterable<unknown> = []): Promise<void> {
  return completeAll(promises).catch((reason) => {
    logOneOfSeveral(reason)
    return Promise.reject()
  })
}

export async function promiseWorks(promise: PromiseLike<unknown>): Promise<boolean> {
  try {
    await promise
    return true
  } catch (failure) {
    ignore('complete an operation')(failure)
    return false
  }
}

export async function promiseFails(promise: PromiseLike<unknown>): Promise<boolean> {
  return !(await promiseWorks(promise))
}

/** The promise's value, or undefined after a timeout. */
export function within<T>(milliseconds: number, promise: PromiseLike<T>): Promise<T | undefined> {
  const end = new Promise<undefined>((resolve) => setTimeout(resolve, milliseconds))
  return Promise.race([promise, end])
}

/**
 * A concurrency limiter; `next` chooses whether waiting tasks run FIFO or LIFO. An urgent task
 * overtakes those that wait.
 */
export function limitTo(concurrency: number, next: 'oldest' | 'latest' = 'oldest') {
  const waiting: (() => void)[] = []
  let free = concurrency
  return async <T>(work: () => Promise<T>, isUrgent = false): Promise<T> => {
    const place = isUrgent && next === 'oldest' ? 'unshift' : 'push'
    if (free) free--
    else await new Promise<void>((resume) => waiting[place](resume))
    try {
      return await work()
    } finally {
      const resume = next === 'oldest' ? waiting.shift() : waiting.pop()
      if (resume) resume()
      else free++
    }
  }
}

/** `Promise.all(items.map(work))`, with only some of them at a time. */
export function mapLimited<T, R>(
  items: readonly T[],
  concurrency: number,
  work: (item: T) => Promise<R>,
): Promise<R[]> {
  const limit = limitTo(concurrency)
  return Promise.all(items.map((item) => limit(() => work(item))))
}

/** The sites that pass the check. Without `checkAll`, the first site's result applies to all. */
export async function filterEnabledSites<A extends unknown[]>(
  siteIds: string[],
  isEnabled: (siteId: string, ...params: A) => unknown,
  checkAll: boolean,
  ...params: A
): Promise<string[]> {
  const enabled: string[] = []
  const check = async (siteId: string) => {
    if (await isEnabled(siteId, ...params)) enabled.push(siteId)
  }
  await settleAll((checkAll ? siteIds : siteIds.slice(0, 1)).map(check))
  if (checkAll) return enabled
  return enabled.length ? [...siteIds] : []
}

/** Reads an asynchronous sequence, such as the pages of a list, to its end. */
export async function collect<T>(sequence: AsyncIterable<T>): Promise<T[]> {
  const items: T[] = []
  for await (const item of sequence) items.push(item)
  return items
}
