import { Injector } from './injector'
import type { ServiceClass, Services } from './services'

/** A feature's contribution to the application. */
export interface Module {
  /** Such as `qx.addons.mod_forum`. */
  name: string
  services?: Record<string, ServiceClass>
  /** Registers stores, route states, handlers and start-up processes. Starts no work. */
  configure?(qx: Services): void
  /** Registers periodic tasks and observers, after every module has been configured. */
  run?(qx: Services): void
}

/**
 * Assembles the application from modules. `values` are ready-made services, such as the
 * configuration, and override those of the modules.
 */
export function boot(modules: Module[], values: Record<string, unknown> = {}): Services {
  const injector = new Injector()
  addModules(injector, modules, { ...values, $qxInjector: injector })
  return injector.services
}

/** Adds modules at boot or, for remote add-ons, to a running application. */
export function addModules(
  injector: Injector,
  modules: Module[],
  values: Record<string, unknown> = {},
) {
  for (const module of modules) injector.addServices(module.services ?? {})
  injector.addValues(values)
  for (const module of modules) module.configure?.(injector.services)
  for (const module of modules) module.run?.(injector.services)
  for (const { name } of modules) injector.modules.add(name)
}
