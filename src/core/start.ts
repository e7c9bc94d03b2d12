import type { Resolvable } from '@/kernel/resolve'
import { resolveObject } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { executeOrderedPromises } from './util/promises'

export const qxInitDelegateDefaultPriority = 100
/** The highest priority for ordinary add-ons; what the core needs earlier stands above it. */
export const qxInitDelegateMaxAddonPriority = 599

type StartProcess = (qx: Services) => unknown

interface Registration {
  process: Resolvable<StartProcess>
  priority: number
  blocking: boolean
}

/** Runs what the modules have to do at every start, and tells when the application is ready. */
export class InitDelegate {
  readonly #processes = new Map<string, Registration>()
  readonly #ready = Promise.withResolvers<void>()

  constructor(private readonly qx: Services) {}

  /** Higher priorities run earlier; a blocking process holds back all that come after it. */
  registerProcess(
    name: string,
    process: Resolvable<StartProcess>,
    priority = qxInitDelegateDefaultPriority,
    blocking = false,
  ) {
    if (this.#processes.has(name)) {
      console.log(`$qxInitDelegateProvider: Process '${name}' already defined.`)
      return
    }
    this.#processes.set(name, { process, priority, blocking })
    console.log(`$qxInitDelegateProvider: Registered process '${name}'.`)
  }

  executeInitProcesses() {
    const steps = [...this.#processes]
      .sort(([, a], [, b]) => b.priority - a.priority)
      .map(([name, { process, blocking }]) => ({
        func: () => this.#execute(name, process),
        blocking,
      }))
    executeOrderedPromises(this.qx, steps).then(this.#ready.resolve, () => this.#ready.resolve())
  }

  /** Resolves when every process has settled, whatever came of it. */
  ready(): Promise<void> {
    return this.#ready.promise
  }

  #execute(name: string, process: Resolvable<StartProcess>): unknown {
    const log = this.qx.$qxLog.getInstance('$qxInitDelegate')
    log.debug(`Executing init process '${name}'`)
    let execute: StartProcess
    try {
      execute = resolveObject(this.qx, process) as StartProcess
    } catch (error) {
      log.error(`Could not resolve object of init process '${name}'. ${error}`)
      return undefined
    }
    try {
      return execute(this.qx)
    } catch (error) {
      log.error(`Error while calling the init process '${name}'. ${error}`)
      return undefined
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxInitDelegate: InitDelegate
  }
}
