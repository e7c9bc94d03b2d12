import { boot, type Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { remoteStyles } from '@/addons/remotestyles'
import { sitesFile } from '@/core/migration'
import { remoteAddons } from '@/core/remote-addons'
import type { Configuration } from '@/core/configuration'
import configuration from '../../config.json'
import { modules } from '@/modules'

interface TestOptions {
  /** Changes to the build configuration. */
  config?: Partial<Configuration>
  /** Overrides for services. */
  services?: Record<string, unknown>
  /** `usualModules` when absent. */
  modules?: Module[]
  /** The former instance stays open beside this one, like another window. */
  isSecondWindow?: boolean
}

/**
 * Leaves out remote add-ons and styles, which would add requests and files at every login and
 * reload the page at logout.
 */
export const usualModules = modules.filter(
  (module) => module !== remoteAddons && module !== remoteStyles,
)

let former: Services | undefined

/**
 * Boots the services without mounting any UI. An earlier instance hears no more events of other windows, as
 * if it were closed.
 */
export function bootForTest(options: TestOptions = {}): Services {
  if (former && !options.isSecondWindow) former.$qxEvents.receive = () => {}
  const qxCoreConfigConstants: Configuration = { ...configuration, ...options.config }
  // The sites file is written on a timer, which would fire during a later test.
  const booted = (options.modules ?? usualModules).filter((module) => module !== sitesFile)
  const qx = boot(booted, { qxCoreConfigConstants, ...options.services })
  // Periodic tasks run only for a test with a clock of its own: by themselves they could outlast a test, and
  // send work before it does.
  if (!options.services?.$qxClock) qx.$qxCronDelegate.schedule = async () => {}
  qx.$qxCronDelegate.catchUpSoon = () => {}
  former = qx
  return qx
}
