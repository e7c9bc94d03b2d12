import { md5 } from 'js-md5'
import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { Site } from '@/core/sites/site'

/** What a worker sends back: progress when `notify` is set, else its answer. */
export interface WorkerMessage extends Record<string, unknown> {
  notify?: unknown
}

interface RunningWorker {
  path: string
  worker: Worker
}

/**
 * Runs scripts in Web Workers. A request and its answers carry the same `workerId`, so
 * that several requests can be under way in one worker.
 */
export class WebWorkers {
  readonly #workers = new Map<string, RunningWorker>()

  constructor(private readonly qx: Services) {}

  isSupportedByDevice(): boolean {
    return 'Worker' in window && 'URL' in window
  }

  isSupportedInSite(site: Pick<Site, 'isVersionGreaterEqualThan'> = this.qx.$qxSite): boolean {
    return !!site.isVersionGreaterEqualThan('2.8')
  }

  /**
   * Sends a request to the worker called `name`. The first request starts it with the script at `path`; later
   * ones ignore `path`. Failures carry no message.
   */
  startWorker(name: string, path: string, params: object): Job<WorkerMessage, WorkerMessage> {
    return new Job((report) => {
      const worker = this.#worker(name, path)
      return worker ? this.#request(name, worker, params, report) : Promise.reject()
    })
  }

  #worker(name: string, path: string): Worker | undefined {
    const known = this.#workers.get(name)
    if (known && known.path !== path) {
      const paths = `'${known.path}', not '${path}'`
      this.#log.warn(`The worker '${name}' runs the script ${paths}.`)
      return undefined
    }
    if (known) return known.worker
    try {
      const worker = new Worker(path, { type: 'module' })
      this.#workers.set(name, { path, worker })
      return worker
    } catch (error) {
      this.#log.warn(`The worker '${name}' could not start.`, error)
      return undefined
    }
  }

  #request(
    name: string,
    worker: Worker,
    params: object,
    report: (message: WorkerMessage) => void,
  ): Promise<WorkerMessage> {
    const workerId = md5(JSON.stringify(params))
    const listening = new AbortController()
    return new Promise<WorkerMessage>((resolve, reject) => {
      const onMessage = (event: MessageEvent<WorkerMessage | undefined>) => {
        if (!event.data) return reject()
        const { workerId: id, ...message } = event.data
        if (id !== workerId) return
        // Identical requests have the same `workerId`, so each message must answer only one of them.
        event.stopImmediatePropagation()
        if (message.notify) report(message)
        else resolve(message)
      }
      const fail = () => {
        if (this.#workers.get(name)?.worker === worker) this.#workers.delete(name)
        worker.terminate()
        reject()
      }
      worker.addEventListener('message', onMessage, { signal: listening.signal })
      worker.addEventListener('error', fail, { signal: listening.signal })
      worker.postMessage({ ...params, workerId })
    }).finally(() => listening.abort())
  }

  get #log() {
    return this.qx.$qxLog.getInstance('$qxWebWorkers')
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxWebWorkers: WebWorkers
  }
}
