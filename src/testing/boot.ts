import { boot, type Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { remoteStyles } from '@/addons/remotestyles'
import { remoteAddons } from '@/core/remote-addons'
import type { Configuration } from '@/core/configuration'
import configuration from '../../config.json'
import { modules } from '@/modules'

interface TestOptions {
  /** Changes to the build configuration. */
  config?: Partial<Configuration>
  /** Services in place of the application's own. */
  services?: Record<string, unknown>
  /** All but `remoteAddons` and `remoteStyles` when absent. */
  modules?: Module[]
}

/**
 * Without what sites bring with every sign-in, so that a test finds no requests and files but its own,
 * and keeps its page when it signs out.
 */
const usualModules = modules.filter((module) => module !== remoteAddons && module !== remoteStyles)

/** The application's services without a page around them. */
export function bootForTest(options: TestOptions = {}): Services {
  const qxCoreConfigConstants: Configuration = { ...configuration, ...options.config }
  return boot(options.modules ?? usualModules, { qxCoreConfigConstants, ...options.services })
}
