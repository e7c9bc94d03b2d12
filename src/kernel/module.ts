import { Injector } from './injector'
import type { ServiceClass, Services } from './services'

/** What a feature hands over to become part of the application. */
export interface Module {
  /** Such as `qx.addons.mod_forum`. */
  name: string
  services?: Record<string, ServiceClass>
  /** Declares stores, route states, handlers and start-up processes. Nothing runs yet. */
  configure?(qx: Services): void
  /** Registers periodic tasks and observers. Every module is configured by now. */
  run?(qx: Services): void
}

/**
 * Joins the modules into one application. `values` are ready-made services such as the
 * configuration; they win over those of the modules.
 */
export function boot(modules: Module[], values: Record<string, unknown> = {}): Services {
  const injector = new Injector()
  addModules(injector, modules, { ...values, $qxInjector: injector })
  return injector.services
}

/** Adds modules to an application, also to one that is running already. */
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
