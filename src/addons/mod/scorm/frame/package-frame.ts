import type { Services } from '@/kernel/services'
import { handleFrameRequest } from '@/core/ui/frames/frame-requests'
import { frameFeatures, ownOriginSandbox, webSandbox } from '@/core/ui/frames/frame-source'
import type { PackageSite } from '@/core/ui/frames/package-site'
import { greetOnLoad } from '@/core/ui/frames/greet-wrapper'
import { within } from '@/core/util/promises'
import { apiFunctions, type RuntimeSetup, type ScormRuntime } from '../runtime/runtime'
import type { Call, FromWrapper, ToWrapper } from './messages'

/** Milliseconds. A package that hangs must not hold the learner. */
const leaveTimeout = 5000

/** The application's end of the wrapper page: it shows SCOs there, and replays their calls. */
export class PackageFrame {
  readonly #element = document.createElement('iframe')
  readonly #channel = new MessageChannel()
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
    const frame = this.#element
    // A sandboxed window shows neither PDFs nor pages with a COOP header. In a browser, those of a package leave the sandbox.
    const sandbox = this.site.needsWorker ? webSandbox : `${ownOriginSandbox} allow-popups`
    const src = `${this.site.wrappersUrl}scorm.html`
    Object.assign(frame, { sandbox, allow: frameFeatures, title, src })
    this.#channel.port1.onmessage = ({ data }) => this.#receive(data)
    addEventListener('message', this.#followLink)
    const greeting = greetOnLoad(this.qx, this.site, frame, { setup }, this.#channel)
    container.append(frame)
    const outcome = await greeting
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

  #receive(data: FromWrapper | undefined) {
    if (!this.#page || !data || !('page' in data) || data.page !== this.#page) return
    if (data.type === 'call') this.#replay(data)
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

  readonly #followLink = async (message: MessageEvent) => {
    const wrapper = this.#element.contentWindow
    if (!wrapper) return
    try {
      await handleFrameRequest(this.qx, this.site, wrapper, message)
    } catch (error) {
      this.qx.$qxUtil.showErrorModalDefault(error, 'qx.core.errorloadingcontent')
    }
  }
}
