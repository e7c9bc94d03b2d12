/*
 * Checks that `InitDelegate` runs processes by priority, holds later ones back behind a blocking
 * one, and becomes ready despite failures.
 */
import { expect, test, vi } from 'vitest'
import { boot } from '@/kernel/module'
import { Log } from '@/kernel/log'
import { InitDelegate } from './start'

function makeDelegate() {
  const qx = boot([{ name: 'test', services: { $qxLog: Log, $qxInitDelegate: InitDelegate } }])
  return qx.$qxInitDelegate
}

test('later processes wait until a blocking one has settled, even with a failure', async () => {
  const delegate = makeDelegate()
  const order: string[] = []
  const gate = Promise.withResolvers<void>()
  // Registered from lowest to highest priority, the reverse of the expected order, so that
  // registration order alone cannot pass.
  delegate.registerProcess('late', () => order.push('late'), 1)
  delegate.registerProcess('beside', () => order.push('beside'), 2)
  delegate.registerProcess('throws', () => Promise.reject(new Error()), 3, true)
  delegate.registerProcess('first', () => (order.push('first'), gate.promise), 4, true)
  delegate.executeInitProcesses()
  // No process may run synchronously within the call.
  expect(order).toEqual([])
  await vi.waitFor(() => expect(order).toEqual(['first']))
  // Rejecting settles 'first' too, which lets the rest run.
  gate.reject()
  await delegate.ready()
  expect(order).toEqual(['first', 'beside', 'late'])
})

test('a process that cannot be found or that throws does not keep the application from being ready', async () => {
  const delegate = makeDelegate()
  // Runs after 'throwing', which has the default priority of 100; `#execute` catches both errors.
  delegate.registerProcess('unknown', '$qxMissing.run', 5, true)
  delegate.registerProcess('throwing', () => {
    throw new Error('no')
  })
  delegate.executeInitProcesses()
  await delegate.ready()
})
