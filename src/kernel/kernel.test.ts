import { expect, test, vi } from 'vitest'
import { HandlerRegistry, type Handler, type RegistrySite } from './handler-registry'
import { Job } from './job'
import { boot } from './module'
import { resolveObject } from './resolve'
import type { Services } from './services'

test('every module is configured before the first one runs', () => {
  const order: string[] = []
  const module = (name: string) => ({
    name,
    configure: () => void order.push(`configure ${name}`),
    run: () => void order.push(`run ${name}`),
  })
  boot([module('a'), module('b')])
  expect(order).toEqual(['configure a', 'configure b', 'run a', 'run b'])
})

test('texts stand for services and their bound members', () => {
  class Counter {
    step = 2
    constructor(_qx: Services) {}
    next() {
      return { value: this.step }
    }
  }
  const qx = boot([{ name: 'test', services: { $counter: Counter } }])
  const next = resolveObject(qx, '$counter.next') as () => unknown
  expect(next()).toEqual({ value: 2 })
  expect(resolveObject(qx, '$counter.next', true)).toEqual({ value: 2 })
  expect(() => resolveObject(qx, '$counter.missing')).toThrow('Unexpected argument object passed')
  expect(() => resolveObject(qx, '$missing')).toThrow()
})

test('a latecomer hears the latest progress of a job and its result', async () => {
  const done = Promise.withResolvers<string>()
  const job = new Job<string, number>((report) => {
    report(1)
    return done.promise
  })
  const heard = vi.fn()
  job.onProgress(heard)
  done.resolve('file')
  expect(await job).toBe('file')
  expect(heard.mock.calls).toEqual([[1]])
})

class Registry extends HandlerRegistry<Handler> {
  current: RegistrySite | undefined = { id: 'one', isFeatureDisabled: (name) => name === 'off' }
  rebuilt = vi.fn()
  protected override site = () => this.current
  protected override featureName = (key: string) => key
  protected override updated = this.rebuilt
  keys = () => this.enabled().map(({ key }) => key)
}

test('a registry keeps what the current site can use, highest priority first', async () => {
  const registry = new Registry(boot([]))
  const asked = vi.fn()
  registry.register('low', { isEnabled: async () => true }, 1)
  registry.register('high', () => ({}), 900)
  registry.register('off', { isEnabled: asked })
  registry.register('failing', { isEnabled: () => Promise.reject() })
  registry.register('unknown', '$missing.handler')
  expect(registry.register('low', {})).toBe(false)
  await registry.update()
  expect(registry.keys()).toEqual(['high', 'low'])
  expect(asked).not.toHaveBeenCalled()
})

test('only the newest update of a registry counts, and only for its own site', async () => {
  const registry = new Registry(boot([]))
  const answers = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()]
  let calls = 0
  registry.register('handler', { isEnabled: () => answers[calls++].promise })
  const updates = [registry.update(), registry.update()]
  answers[1].resolve(false)
  answers[0].resolve(true)
  await Promise.all(updates)
  expect(registry.keys()).toEqual([])
  expect(registry.rebuilt).toHaveBeenCalledTimes(1)
})
