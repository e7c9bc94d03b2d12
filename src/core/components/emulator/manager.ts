import type { Services } from '@/kernel/services'
import { allPromises } from '@/core/util/promises'

/** Loads the emulations of a phone's native plug-ins, before any other start-up process. */
export class EmulatorManager {
  constructor(private readonly qx: Services) {}

  /** Loads all emulations, even if one fails. After a failure it rejects with nothing. */
  loadHTMLAPI(): Promise<void> {
    const { qx } = this
    const log = qx.$qxLog.getInstance('$qxEmulatorManager')
    log.debug('Loading HTML API.')
    const emulations = [
      qx.$qxEmulatorCustomURLScheme,
      qx.$qxEmulatorFile,
      qx.$qxEmulatorLocalNotifications,
    ]
    const report = (error: unknown) => {
      log.warn('Something is missing on this machine.', error)
      throw error
    }
    return allPromises(emulations.map((emulation) => emulation.load().catch(report)))
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxEmulatorManager: EmulatorManager
  }
}
