import { ignore } from '@/kernel/log'
import { notifyAll } from '@/kernel/listeners'
import type { HostChannels, HostFacts, HostOperations } from '../../desktop/host-api.ts'
import { HostLink, type HostCallOptions, type HostIntroduction } from './host-link'

export type { HostCallOptions }

type Operation = keyof HostOperations
type Input<K extends Operation> = Parameters<HostOperations[K]>
type InputAndOptions<K extends Operation> =
  Input<K> extends [] ? [] : [...Input<K>, options?: HostCallOptions]
type Output<K extends Operation> = ReturnType<HostOperations[K]>
/** Synchronous XHR cannot return an ArrayBuffer, so the body is a string. */
type SyncOutput<K extends Operation> =
  Output<K> extends { body: ArrayBuffer } ? Omit<Output<K>, 'body'> & { body: string } : Output<K>

type Channel = keyof HostChannels
type Listener = (message: never) => void

/** Milliseconds before reconnecting to the main process. */
const reconnectTime = 1000

/** The client of the desktop main process. Unavailable in a plain browser. */
export class Host {
  /** Information about the machine; undefined in a plain browser. */
  readonly facts: HostFacts | undefined
  readonly #link: HostLink | undefined
  readonly #listeners = new Map<Channel, Set<Listener>>()

  constructor() {
    const { qxHost: introduction } = window as { qxHost?: HostIntroduction }
    if (!introduction?.secret) return
    this.#link = new HostLink(introduction.secret)
    this.facts = introduction.facts
    // Otherwise scripts in same-origin iframes could read the secret.
    delete introduction.secret
    void this.#listen(this.#link)
    this.#watchFocus()
  }

  get isAvailable(): boolean {
    return !!this.#link
  }

  /** Calls an operation of the main process. Rejects with a `HostError`. */
  async call<K extends Operation>(
    operation: K,
    ...args: InputAndOptions<K>
  ): Promise<Awaited<Output<K>>> {
    const [input, options] = args as [unknown?, HostCallOptions?]
    return this.#require().call(operation, input, options) as Promise<Awaited<Output<K>>>
  }

  /** Like `call`, but synchronous. */
  callSync<K extends Operation>(
    operation: K,
    ...args: [...Input<K>, body?: XMLHttpRequestBodyInit]
  ): SyncOutput<K> {
    const [input, body] = args as unknown[] as [unknown?, XMLHttpRequestBodyInit?]
    return this.#require().callSync(operation, input, body) as SyncOutput<K>
  }

  /** Subscribes to a channel of the main process. Returns a function that unsubscribes. */
  on<K extends Channel>(channel: K, listener: (message: HostChannels[K]) => void): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  /** A listener that throws must not close the stream that carries later messages. */
  #emit<K extends Channel>(channel: K, message: HostChannels[K]) {
    notifyAll(this.#listeners.get(channel) ?? [], message as never)
  }

  async #listen(link: HostLink): Promise<void> {
    const onProgress = (line: unknown) => {
      const { channel, message } = line as { channel: Channel; message: never }
      this.#emit(channel, message)
    }
    for (;;) {
      await link
        .call('listen', undefined, { onProgress })
        .catch(ignore('keep listening to the main process'))
      await new Promise((resolve) => setTimeout(resolve, reconnectTime))
    }
  }

  /** Emits "resume" when the window regains the focus, but not when one of its iframes gives it back. */
  #watchFocus() {
    let wasAway = !document.hasFocus()
    addEventListener('blur', () => (wasAway = !document.hasFocus()))
    addEventListener('focus', () => {
      if (wasAway) this.#emit('resume', null)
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
