import { ignore } from '@/kernel/log'

/**
 * Waits until every promise has settled, then rejects with undefined if any of them rejected. The
 * reasons go to the debug log.
 */
export async function allPromises(promises: Iterable<unknown> = []): Promise<void> {
  const outcomes = await Promise.allSettled(promises)
  const failures = outcomes.filter((outcome) => outcome.status === 'rejected')
  for (const { reason } of failures) ignore('complete one of several operations')(reason)
  if (failures.length) return Promise.reject()
}

export function promiseWorks(promise: PromiseLike<unknown>): Promise<boolean> {
  return Promise.resolve(promise).then(
    () => true,
    () => false,
  )
}

export async function promiseFails(promise: PromiseLike<unknown>): Promise<boolean> {
  return !(await promiseWorks(promise))
}

/** The promise's value, or undefined after a timeout. */
export function within<T>(milliseconds: number, promise: PromiseLike<T>): Promise<T | undefined> {
  const end = new Promise<undefined>((resolve) => setTimeout(resolve, milliseconds))
  return Promise.race([promise, end])
}

/** A concurrency limiter; `next` chooses whether waiting tasks run FIFO or LIFO. */
export function limitTo(concurrency: number, next: 'oldest' | 'latest' = 'oldest') {
  const waiting: (() => void)[] = []
  let free = concurrency
  return async <T>(work: () => Promise<T>): Promise<T> => {
    if (free) free--
    else await new Promise<void>((resume) => waiting.push(resume))
    try {
      return await work()
    } finally {
      const resume = next === 'oldest' ? waiting.shift() : waiting.pop()
      if (resume) resume()
      else free++
    }
  }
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
  await Promise.allSettled((checkAll ? siteIds : siteIds.slice(0, 1)).map(check))
  if (checkAll) return enabled
  return enabled.length ? [...siteIds] : []
}

/** Reads an asynchronous sequence, such as the pages of a list, to its end. */
export async function collect<T>(sequence: AsyncIterable<T>): Promise<T[]> {
  const items: T[] = []
  for await (const item of sequence) items.push(item)
  return items
}
