import { ignore } from '@/kernel/log'
import type { Services } from '@/kernel/services'
import { handleFrameRequest } from '@/core/ui/frames/frame-requests'
import { within } from '@/core/util/promises'
import { apiFunctions, type RuntimeSetup, type ScormRuntime } from '../runtime/runtime'
import type { Call, FromWrapper, Greeting, ToWrapper } from './messages'
import { listDataFiles, readPackageFile, type PackageSite } from './package-site'

/** Milliseconds. A package that hangs must not hold the learner. */
const leaveTimeout = 5000
const startTimeout = 30000

/** The application's end of the wrapper page: it shows SCOs there, and replays their calls. */
export class PackageFrame {
  readonly #element = document.createElement('iframe')
  readonly #channel = new MessageChannel()
  readonly #started = Promise.withResolvers<'ready' | 'refused'>()
  #left = Promise.withResolvers<void>()
  /** The number of the page that is shown; 0 for none. */
  #page = 0
  #pageCount = 0

  constructor(
    private readonly qx: Services,
    private readonly site: PackageSite,
    private readonly runtime: ScormRuntime,
  ) {}

  async start(container: Element, title: string, setup: RuntimeSetup): Promise<void> {
    const { wrapperUrl, sandbox, needsWorker } = this.site
    const { port1, port2 } = this.#channel
    const frame = this.#element
    const allow = 'autoplay; encrypted-media; fullscreen; picture-in-picture'
    Object.assign(frame, { sandbox, allow, title, src: wrapperUrl })
    const files = needsWorker ? await listDataFiles(this.qx, this.site.folder) : undefined
    const greeting: Greeting = { setup, needsWorker, files }
    const greet = () =>
      frame.contentWindow?.postMessage(greeting, new URL(wrapperUrl).origin, [port2])
    frame.addEventListener('load', greet, { once: true })
    port1.onmessage = (event) => this.#receive(event)
    addEventListener('message', this.#followLink)
    container.append(frame)
    const outcome = await within(startTimeout, this.#started.promise)
    if (outcome === 'ready') return
    const key = outcome ? 'qxa.mod_scorm.errorworkerrefused' : 'qx.core.errorloadingcontent'
    return this.qx.$qxLang.translateAndReject(key)
  }

  /** Shows a page of a SCO. Call `leave` before, for the page that is shown. */
  open(scoId: number, address: string, title: string) {
    this.#page = ++this.#pageCount
    this.#left = Promise.withResolvers()
    this.runtime.loadSco(scoId)
    this.#post({ type: 'open', page: this.#page, scoId, address, title })
  }

  /** Unloads the page that is shown, and resolves once its last calls have been replayed. */
  async leave(): Promise<void> {
    if (!this.#page) return
    this.#post({ type: 'leave' })
    await within(leaveTimeout, this.#left.promise)
    this.#endPage()
  }

  /** Tells the wrapper whether saving fails: it then answers the package's commits with "false". */
  setSavingFailed(hasFailed: boolean) {
    this.#post({ type: 'saving', hasFailed })
  }

  remove() {
    this.#endPage()
    this.#channel.port1.close()
    this.#element.remove()
    removeEventListener('message', this.#followLink)
  }

  #endPage() {
    this.#page = 0
    this.runtime.endPage()
    this.#left.resolve()
  }

  #post(message: ToWrapper) {
    this.#channel.port1.postMessage(message)
  }

  #receive({ data, ports }: MessageEvent<FromWrapper | undefined>) {
    if (data?.type === 'ready' || data?.type === 'refused') this.#started.resolve(data.type)
    else if (data?.type === 'file') void this.#sendFile(String(data.path), ports[0])
    else if (!this.#page || data?.page !== this.#page) return
    else if (data.type === 'call') this.#replay(data)
    else if (data.type === 'left') {
      if (Array.isArray(data.calls)) data.calls.forEach((call) => this.#replay(call))
      this.#endPage()
    }
  }

  #replay({ name, args }: Partial<Call>) {
    if (name && apiFunctions.includes(name)) {
      this.runtime[name](String(args?.[0]), String(args?.[1]))
    }
  }

  async #sendFile(path: string, port?: MessagePort) {
    const reading = readPackageFile(this.qx, this.site.folder, path)
    port?.postMessage(await reading.catch(ignore('read a file of a package')))
  }

  readonly #followLink = async (message: MessageEvent) => {
    const wrapper = this.#element.contentWindow
    if (!wrapper) return
    try {
      await handleFrameRequest(this.qx, this.site.folder, wrapper, message)
    } catch (error) {
      this.qx.$qxUtil.showErrorModalDefault(error, 'qx.core.errorloadingcontent')
    }
  }
}
