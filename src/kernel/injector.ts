import { markRaw } from 'vue'
import type { ServiceClass, Services } from './services'

/** Creates each service lazily, as a singleton. */
export class Injector {
  /** The typed view that every service receives, with one getter per service. */
  readonly services = markRaw({}) as Services

  /** The names of the modules added so far. */
  readonly modules = new Set<string>()

  addServices(classes: Record<string, ServiceClass>) {
    for (const [name, Service] of Object.entries(classes)) {
      this.#define(name, { get: () => this.#cache(name, new Service(this.services)) })
    }
  }

  addValues(values: Record<string, unknown>) {
    for (const [name, value] of Object.entries(values)) this.#cache(name, value)
  }

  has(name: string): boolean {
    return Object.hasOwn(this.services, name)
  }

  /** Looks a service up by name. Throws when no module declared it. */
  get(name: string): unknown {
    if (!this.has(name)) throw new Error(`There is no service '${name}'.`)
    return this.services[name as keyof Services]
  }

  #cache<T>(name: string, value: T): T {
    this.#define(name, { value })
    return value
  }

  #define(name: string, property: PropertyDescriptor) {
    Object.defineProperty(this.services, name, {
      ...property,
      configurable: true,
      enumerable: true,
    })
  }
}

declare module './services' {
  interface Services {
    $qxInjector: Injector
  }
}
