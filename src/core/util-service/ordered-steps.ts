import { ignore } from '@/kernel/log'
import { resolveObject, type Resolvable } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { allPromises } from '@/core/util/promises'

export interface OrderedStep {
  func: Resolvable<(...params: never[]) => unknown>
  params?: unknown[]
  /** Later steps wait until this one has settled. */
  blocking?: boolean
}

/**
 * Runs the steps in order: each starts once the last blocking step before it has settled. Rejects
 * with undefined if any step rejected.
 */
export function executeOrderedPromises(qx: Services, steps: OrderedStep[]): Promise<void> {
  let gate: Promise<unknown> = Promise.resolve()
  const outcomes = steps.map((step) => {
    const outcome = gate.catch(ignore('complete a blocking step')).then(() => runStep(qx, step))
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
