import { markRaw } from 'vue'
import type { ServiceClass, Services } from './services'

/** Makes each service on first use and keeps it for the rest of the run. */
export class Injector {
  /** The view that every service receives: one getter a service. */
  readonly services = markRaw({}) as Services

  /** The names of the modules that are part of the application by now. */
  readonly modules = new Set<string>()

  addServices(classes: Record<string, ServiceClass>) {
    for (const [name, Service] of Object.entries(classes)) {
      this.#define(name, { get: () => this.#keep(name, new Service(this.services)) })
    }
  }

  addValues(values: Record<string, unknown>) {
    for (const [name, value] of Object.entries(values)) this.#keep(name, value)
  }

  has(name: string): boolean {
    return Object.hasOwn(this.services, name)
  }

  /** Looks a service up by text; a name that no module declared throws. */
  get(name: string): unknown {
    if (!this.has(name)) throw new Error(`There is no service '${name}'.`)
    return this.services[name as keyof Services]
  }

  #keep<T>(name: string, value: T): T {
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
