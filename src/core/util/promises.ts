import { resolveObject, type Resolvable } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'

/**
 * Waits until every promise has settled; rejects, with nothing, when any of them did.
 */
export async function allPromises(promises: Iterable<unknown> = []): Promise<void> {
  const outcomes = await Promise.allSettled(promises)
  if (outcomes.some(({ status }) => status === 'rejected')) return Promise.reject()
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

/** What the promise comes to, or nothing once some milliseconds are over. */
export function within<T>(milliseconds: number, promise: PromiseLike<T>): Promise<T | undefined> {
  const end = new Promise<undefined>((resolve) => setTimeout(resolve, milliseconds))
  return Promise.race([promise, end])
}

/** Lets some works run at a time and has the others wait; `next` tells which of them goes on. */
export function limitTo(most: number, next: 'oldest' | 'latest' = 'oldest') {
  const waiting: (() => void)[] = []
  let free = most
  return async <T>(work: () => Promise<T>): Promise<T> => {
    if (free) free--
    else await new Promise<void>((go) => waiting.push(go))
    try {
      return await work()
    } finally {
      const go = next === 'oldest' ? waiting.shift() : waiting.pop()
      if (go) go()
      else free++
    }
  }
}

export interface OrderedStep {
  func: Resolvable<(...params: never[]) => unknown>
  params?: unknown[]
  /** Later steps wait until this one has settled. */
  blocking?: boolean
}

/**
 * Runs the steps in order: each begins when the latest blocking one before it has settled, whatever
 * came of it. Rejects, with nothing, when any step's promise did.
 */
export function executeOrderedPromises(qx: Services, steps: OrderedStep[]): Promise<void> {
  let gate: Promise<unknown> = Promise.resolve()
  const outcomes = steps.map((step) => {
    const outcome = gate.catch(() => {}).then(() => runStep(qx, step))
    if (step.blocking) gate = outcome
    return outcome
  })
  return allPromises(outcomes)
}

function runStep(qx: Services, { func, params = [] }: OrderedStep): unknown {
  try {
    return (resolveObject(qx, func) as (...params: unknown[]) => unknown)(...params)
  } catch (error) {
    qx.$qxLog.getInstance('$qxUtil').error(error instanceof Error ? error.message : error)
    return undefined
  }
}

/**
 * The sites for which the check says yes. Without `checkAll` the first site speaks for all of them.
 */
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
