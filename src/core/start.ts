import type { Resolvable } from '@/kernel/resolve'
import { resolveObject } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import { executeOrderedPromises } from './util-service/ordered-steps'

export const qxInitDelegateDefaultPriority = 100
/** The highest priority for add-ons; higher ones are reserved for the core. */
export const qxInitDelegateMaxAddonPriority = 599

type StartProcess = (qx: Services) => unknown

interface Registration {
  process: Resolvable<StartProcess>
  priority: number
  blocking: boolean
}

/** Runs the modules' start-up processes and signals when the application is ready. */
export class InitDelegate {
  readonly #processes = new Map<string, Registration>()
  readonly #ready = Promise.withResolvers<void>()

  constructor(private readonly qx: Services) {}

  /** Higher priorities run earlier. Later processes wait for a blocking one to settle. */
  registerProcess(
    name: string,
    process: Resolvable<StartProcess>,
    priority = qxInitDelegateDefaultPriority,
    blocking = false,
  ) {
    if (this.#processes.has(name)) {
      this.#log.debug(`Process '${name}' already defined.`)
      return
    }
    this.#processes.set(name, { process, priority, blocking })
    this.#log.debug(`Registered process '${name}'.`)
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

  /** Resolves when every process has settled, even if some failed. */
  ready(): Promise<void> {
    return this.#ready.promise
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxInitDelegate')
  }

  #execute(name: string, process: Resolvable<StartProcess>): unknown {
    this.#log.debug(`Executing init process '${name}'`)
    let execute: StartProcess
    try {
      execute = resolveObject(this.qx, process) as StartProcess
    } catch (error) {
      this.#log.error(`Could not resolve object of init process '${name}'. ${error}`)
      return undefined
    }
    try {
      return execute(this.qx)
    } catch (error) {
      this.#log.error(`Error while calling the init process '${name}'. ${error}`)
      return undefined
    }
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxInitDelegate: InitDelegate
  }
}
