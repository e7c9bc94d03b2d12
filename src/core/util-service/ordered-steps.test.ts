/*
 * Checks that a blocking step holds back the later ones and that failures do not stop the run,
 * with a fake log to catch what a step throws.
 */
import { expect, test, vi } from 'vitest'
import type { Services } from '@/kernel/services'
import { executeOrderedPromises } from './ordered-steps'

const error = vi.fn()
const qx = { $qxLog: { getInstance: () => ({ error }) } } as unknown as Services

test('later steps wait for a blocking step, even one that fails', async () => {
  const order: string[] = []
  const first = Promise.withResolvers<void>()
  const done = executeOrderedPromises(qx, [
    { func: () => first.promise.finally(() => order.push('first')), blocking: true },
    { func: (name: string) => order.push(name), params: ['second'] },
    { func: () => order.push('third') },
  ])
  // The rejection opens the gate just as success would, and shows only in the result, after all
  // three steps have run.
  first.reject()
  await expect(done).rejects.toBeUndefined()
  expect(order).toEqual(['first', 'second', 'third'])
})

test('a step that throws is written to the log and counts as done', async () => {
  const next = vi.fn()
  const breaks = () => {
    throw new Error('broken')
  }
  // The throw is caught inside the step, so unlike a rejected promise it leaves the result
  // resolved.
  await executeOrderedPromises(qx, [{ func: breaks, blocking: true }, { func: next }])
  expect(error).toHaveBeenCalledWith('broken')
  expect(next).toHaveBeenCalled()
})
