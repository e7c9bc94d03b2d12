/*
 * Plays out file downloads with timers in place of a network. `fakeFiles` lays the fake pool over
 * the given services, so that a component can read a file's state, follow its URL and queue it.
 * States, listeners and event names all go by that URL, which is how a queued download reaches its
 * followers.
 */
import { Job } from '@/kernel/job'
import type { Services } from '@/kernel/services'
import type { PackageStatus } from '@/core/constants'
import type { FileEvent, FileEventName } from '@/core/filepool'
import type { TransferProgress } from '@/core/sites/types'

type Listener = (progress: TransferProgress) => void

const total = 100

/** A fake file pool: downloads progress slowly and succeed, unless the file's name says otherwise. */
class FakePool {
  readonly #listeners = new Map<string, Set<Listener>>()

  constructor(
    private readonly qx: Services,
    private readonly states: Record<string, PackageStatus>,
  ) {}

  getFileStateByUrl = async (_: string, url: string) => this.states[url]
  getFileEventNameByUrl = async (_: string, url: string): Promise<FileEventName> =>
    `qxFilepoolFile:${url}`
  invalidateFileByUrl = async () => {}
  // Nothing opens here.
  shouldDownloadBeforeOpen = async () => {}
  getUrlByUrl = async () => ''
  downloadUrl = async () => ''

  async followDownloadByUrl(_: string, url: string, listener: Listener) {
    this.#listeners.set(url, (this.#listeners.get(url) ?? new Set()).add(listener))
    if (url.includes('half')) listener({ loaded: 45, total, lengthComputable: true })
  }

  addToQueueByUrl(_: string, url: string) {
    // A job starts its work at once, so the state is 'downloading' before this returns. Progress
    // goes to the URL's followers, not through the job.
    return new Job<void, TransferProgress>(async () => {
      const before = this.states[url]
      this.#become(url, 'downloading', { action: 'downloading' })
      // Counts from 0 to 100 in steps of 2: 51 reports, 60 ms apart, take about three seconds.
      for (let loaded = 0; loaded <= total; loaded += 2) {
        await new Promise((resolve) => setTimeout(resolve, 60))
        const progress = { loaded, total, lengthComputable: true }
        this.#listeners.get(url)?.forEach((listener) => listener(progress))
      }
      const success = !url.includes('lost')
      this.#become(url, success ? 'downloaded' : before, { action: 'download', success })
      if (!success) return Promise.reject()
    })
  }

  #become(url: string, state: PackageStatus, event: FileEvent) {
    // Comes before the event, so that a listener that asks for the state gets the new one.
    this.states[url] = state
    this.qx.$qxEvents.trigger(`qxFilepoolFile:${url}`, event)
  }
}

/** The services with a signed-in student whose files are in the given states. */
export function fakeFiles(qx: Services, states: Record<string, PackageStatus>): Services {
  // The other services are inherited from `qx`, which itself stays unchanged.
  return Object.create(qx, {
    $qxFilepool: { value: new FakePool(qx, states) },
    $qxSite: {
      value: { getId: () => 'site', canDownloadFiles: () => true, fixPluginfileURL: () => '' },
    },
  })
}
