import { boot, type Module } from '@/kernel/module'
import type { Services } from '@/kernel/services'
import { AddonManager } from '@/core/addons'
import type { Configuration } from '@/core/configuration'
import configuration from '../../config.json'
import { modules } from '../modules'

// Leaving a site that brought add-ons would load the page anew, and the test with it.
AddonManager.prototype.restart = () => {}

interface TestOptions {
  /** Changes to the build configuration. */
  config?: Partial<Configuration>
  /** Services in place of the application's own. */
  services?: Record<string, unknown>
  modules?: Module[]
}

/** The application's services without a page around them. */
export function bootForTest(options: TestOptions = {}): Services {
  const qxCoreConfigConstants: Configuration = { ...configuration, ...options.config }
  return boot(options.modules ?? modules, { qxCoreConfigConstants, ...options.services })
}
