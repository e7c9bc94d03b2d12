import type { ServerResponse } from 'node:http'
import type { HostChannels } from '../host-api.ts'

/** Tells the page what happens; a page that does not listen misses it. */
export class Channels {
  readonly #listeners = new Set<ServerResponse>()

  /** Keeps an answer open and writes a line into it for every message. */
  connect(answer: ServerResponse) {
    this.#listeners.add(answer)
    answer.on('close', () => this.#listeners.delete(answer))
    answer.flushHeaders()
  }

  send<K extends keyof HostChannels>(channel: K, message: HostChannels[K]) {
    const line = `${JSON.stringify({ progress: { channel, message } })}\n`
    for (const answer of this.#listeners) answer.write(line)
  }
}
