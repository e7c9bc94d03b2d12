import { tellAll } from '@/kernel/listeners'
import type { HostChannels, HostFacts, HostOperations } from '../../desktop/host-api.ts'
import { HostLink, type HostCallOptions, type HostIntroduction } from './host-link'

export type { HostCallOptions }

type Operation = keyof HostOperations
type Input<K extends Operation> = Parameters<HostOperations[K]>
type InputAndOptions<K extends Operation> =
  Input<K> extends [] ? [] : [...Input<K>, options?: HostCallOptions]
type Output<K extends Operation> = ReturnType<HostOperations[K]>
/** A page that waits gets bytes as text. */
type SyncOutput<K extends Operation> =
  Output<K> extends { body: ArrayBuffer } ? Omit<Output<K>, 'body'> & { body: string } : Output<K>

type Channel = keyof HostChannels
type Listener = (message: never) => void

/** How long a lost connection to the main process rests before the next attempt. */
const reconnectTime = 1000

/** The desktop program's main process, as the page sees it. In a plain browser there is none. */
export class Host {
  /** What is known of the machine; nothing in a plain browser. */
  readonly facts: HostFacts | undefined
  readonly #link: HostLink | undefined
  readonly #listeners = new Map<Channel, Set<Listener>>()

  constructor() {
    const { qxHost: introduction } = window as { qxHost?: HostIntroduction }
    if (!introduction?.secret) return
    this.#link = new HostLink(introduction.secret)
    this.facts = introduction.facts
    // Scripts of frames that share the page's origin would find it here.
    delete introduction.secret
    void this.#listen(this.#link)
    this.#watchFocus()
  }

  get isAvailable(): boolean {
    return !!this.#link
  }

  /** Has the main process do something; rejects with a `HostError`. */
  async call<K extends Operation>(
    operation: K,
    ...args: InputAndOptions<K>
  ): Promise<Awaited<Output<K>>> {
    const [input, options] = args as [unknown?, HostCallOptions?]
    return this.#require().call(operation, input, options) as Promise<Awaited<Output<K>>>
  }

  /** The same, blocking the page until the answer is there. */
  callSync<K extends Operation>(
    operation: K,
    ...args: [...Input<K>, body?: XMLHttpRequestBodyInit]
  ): SyncOutput<K> {
    const [input, body] = args as unknown[] as [unknown?, XMLHttpRequestBodyInit?]
    return this.#require().callSync(operation, input, body) as SyncOutput<K>
  }

  /** Hears what the main process sends on a channel, until the answered function is called. */
  on<K extends Channel>(channel: K, listener: (message: HostChannels[K]) => void): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  /** A listener that fails must not end the connection, on which later messages arrive. */
  #tell<K extends Channel>(channel: K, message: HostChannels[K]) {
    tellAll(this.#listeners.get(channel) ?? [], message as never)
  }

  async #listen(link: HostLink): Promise<void> {
    const onProgress = (line: unknown) => {
      const { channel, message } = line as { channel: Channel; message: never }
      this.#tell(channel, message)
    }
    for (;;) {
      await link.call('listen', undefined, { onProgress }).catch(() => {})
      await new Promise((resolve) => setTimeout(resolve, reconnectTime))
    }
  }

  /** The page also loses the focus to its own frames, which is no reason to come back from anywhere. */
  #watchFocus() {
    let wasAway = !document.hasFocus()
    addEventListener('blur', () => (wasAway = !document.hasFocus()))
    addEventListener('focus', () => {
      if (wasAway) this.#tell('resume', null)
      wasAway = false
    })
  }

  #require(): HostLink {
    if (!this.#link) throw new Error('There is no main process outside the desktop program.')
    return this.#link
  }
}

declare module '@/kernel/services' {
  interface Services {
    $qxHost: Host
  }
}
