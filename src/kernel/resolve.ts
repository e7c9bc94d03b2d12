import type { Services } from './services'

/** A value, or a string that names a service or one of its members ("$qxApp.initProcess"). */
export type Resolvable<T> = T | string

/** A handler, a factory for it, or a string that names either. */
export type HandlerSource<H> = Resolvable<H | (() => H)>

/**
 * Resolves a `Resolvable`, binding a method to its service. With `instantiate`, a function is
 * treated as a factory and called.
 */
export function resolveObject(qx: Services, input: unknown, instantiate = false): unknown {
  let found = typeof input === 'string' ? lookUp(qx, input) : input
  if (instantiate && typeof found === 'function') found = found()
  if (found === null || (typeof found !== 'object' && typeof found !== 'function')) {
    throw new Error('Unexpected argument object passed')
  }
  return found
}

function lookUp(qx: Services, path: string): unknown {
  const [service, member] = path.split('.')
  const instance = qx.$qxInjector.get(service) as Record<string, unknown>
  if (!member) return instance
  const value = instance[member]
  return typeof value === 'function' ? value.bind(instance) : value
}
